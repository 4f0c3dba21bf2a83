// Enhancement modules that change each sample independently of the others. They only change a table for each plane, so
// a single pass over the picture applies all of them.
#pragma once

#include <array>

#include "base/media/picture_colours.h"
#include "siblings/enhance/plane.h"

namespace tessel {

class Tones {
 public:
  Tones(const Plane& luma, const Plane& cr, const Plane& cb, PictureColours colours);

  // BalanceWhite and RemoveHaze measure the planes, so call them before the steps that change brightness or colour.
  void BalanceWhite();
  void RemoveHaze(int strength, int restraint);

  void LiftShadows(int lift);
  void Contrast(int value);
  void Brightness(int value);
  void Saturation(int value);
  void Tint(int blue, int red);

  void Apply() const;

 private:
  struct Curve {
    explicit Curve(const Plane& of);

    template <class Step>
    void Then(Step step);
    void Add(double amount);
    void Stretch(double about, double factor);
    void Apply() const;

    Plane plane;
    std::array<uint8_t, 256> table;
  };

  Curve luma_, cr_, cb_;
  const int black_, luma_span_;
};

}  // namespace tessel
