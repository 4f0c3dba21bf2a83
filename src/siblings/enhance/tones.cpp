#include "siblings/enhance/tones.h"

#include <cmath>
#include <numeric>

namespace tessel {
namespace {

constexpr int kMiddle = 128;
constexpr double kLargestWhiteShift = 32;

double Mean(const Plane& plane) {
  uint64_t sum = 0;
  for (int y = 0; y < plane.height; ++y) sum += std::accumulate(plane.Row(y), plane.Row(y) + plane.width, 0u);
  return static_cast<double>(sum) / plane.width / plane.height;
}

class Histogram {
 public:
  explicit Histogram(const Plane& plane) : samples_(uint64_t{1} * plane.width * plane.height) {
    for (int y = 0; y < plane.height; ++y) {
      const uint8_t* const row = plane.Row(y);
      int x = 0;
      for (; x + kWays <= plane.width; x += kWays) {
        for (int way = 0; way < kWays; ++way) ++counts_[way][row[x + way]];
      }
      for (; x < plane.width; ++x) ++counts_[0][row[x]];
    }
  }

  int Percentile(int percent) const {
    uint64_t reached = 0;
    for (int value = 0; value < 255; ++value) {
      for (const auto& counts : counts_) reached += counts[value];
      if (reached * 100 >= samples_ * percent) return value;
    }
    return 255;
  }

 private:
  static constexpr int kWays = 4;  // neighbours are often equal, and incrementing the same counter repeatedly is slow

  uint64_t samples_;
  uint32_t counts_[kWays][256] = {};
};

double FactorOf(int value) { return (256 + value) / 256.0; }

}  // namespace

Tones::Curve::Curve(const Plane& of) : plane(of) { std::iota(table.begin(), table.end(), 0); }

template <class Step>
void Tones::Curve::Then(Step step) {
  for (uint8_t& value : table) value = ClampedSample(std::lround(step(value)));
}

void Tones::Curve::Add(double amount) {
  Then([=](int value) { return value + amount; });
}

void Tones::Curve::Stretch(double about, double factor) {
  Then([=](int value) { return about + (value - about) * factor; });
}

void Tones::Curve::Apply() const {
  if (table == Curve(plane).table) return;
  for (int y = 0; y < plane.height; ++y) {
    uint8_t* const row = plane.Row(y);
#pragma GCC unroll 8
    for (int x = 0, width = plane.width; x < width; ++x) row[x] = table[row[x]];
  }
}

Tones::Tones(const Plane& luma, const Plane& cr, const Plane& cb, PictureColours colours)
    : luma_(luma), cr_(cr), cb_(cb), black_(colours.Black()), luma_span_(colours.LumaSpan()) {}

void Tones::BalanceWhite() {
  for (Curve* const chroma : {&cr_, &cb_}) {
    chroma->Add(std::clamp(kMiddle - Mean(chroma->plane), -kLargestWhiteShift, kLargestWhiteShift));
  }
}

// Haze shifts all samples towards its own brightness, which is the highest in the picture. How far it shifts them is
// measured at the darkest samples, which should be black.
void Tones::RemoveHaze(int strength, int restraint) {
  const Histogram histogram(luma_.plane);
  const int dark = histogram.Percentile(1), light = histogram.Percentile(99);
  const double haze = strength / 255.0 * std::max(dark - black_, 0) / std::max(light - black_, 1);
  const double transmission = std::max(1 - haze, 0.25 + 0.75 * restraint / 255);
  luma_.Stretch(light, 1 / transmission);
  for (Curve* const chroma : {&cr_, &cb_}) chroma->Stretch(kMiddle, 1 / transmission);
}

void Tones::LiftShadows(int lift) {
  const double power = 100.0 / (100 + lift);
  luma_.Then([=, this](double y) {
    return y > black_ ? black_ + luma_span_ * std::pow((y - black_) / luma_span_, power) : y;
  });
}

void Tones::Contrast(int value) { luma_.Stretch(kMiddle, FactorOf(value)); }
void Tones::Brightness(int value) { luma_.Add(value); }

void Tones::Saturation(int value) {
  for (Curve* const chroma : {&cr_, &cb_}) chroma->Stretch(kMiddle, FactorOf(value));
}

void Tones::Tint(int blue, int red) {
  cb_.Add(blue / 4.0);
  cr_.Add(red / 4.0);
}

void Tones::Apply() const {
  for (const Curve* const curve : {&luma_, &cr_, &cb_}) curve->Apply();
}

}  // namespace tessel
