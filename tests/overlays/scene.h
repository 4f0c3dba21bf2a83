// A test scene: a white square that moves over a dark picture with a light lower part. The analysis data describes the
// square, and a Stepper plays the scene picture by picture.
#pragma once

#include <algorithm>
#include <functional>
#include <optional>

#include "base/media/private_info.h"
#include "capi/port.h"
#include "support/clip.h"
#include "support/recorder.h"
#include "support/xvfb.h"

namespace tessel::test {

inline constexpr uint32_t kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF, kWhite = 0xFFFFFF, kBlack = 0;
inline constexpr uint32_t kIntervalMs = 40, kTargetId = 7, kRuleId = 3;

struct Scene {
  using Data = std::function<PrivateUnits(uint32_t frame)>;
  static constexpr int kSide = 32;

  int width = 480;
  int height = 272;
  int frames = 30;
  int key_distance = 10;
  int b_pictures = 0;
  bool data_first = true;  // true if the data precedes its picture in the stream
  bool full_range = false;

  static int LeftAt(uint32_t frame) { return 16 + 4 * static_cast<int>(frame); }
  Area SquareAt(uint32_t frame) const {
    return {1.0 * LeftAt(frame) / width, 1.0 * (height / 8 * 2) / height, 1.0 * kSide / width, 1.0 * kSide / height};
  }
  // Returns the data for a picture: the square as a target and, with key frames, a horizontal rule through the middle.
  PrivateUnits Tracking(uint32_t frame) const;

  TestVideo Video() const;
  Clip Make(Container container, const Data& data) const;
  Clip Make(Container container) const {
    return Make(container, [this](uint32_t frame) { return Tracking(frame); });
  }

  // Waits until the window shows this picture, because a busy display server may miss it until it is repainted. Does
  // not wait for overlays, which must be right as soon as the picture appears.
  Screenshot See(uint32_t frame, Xvfb& screen, uintptr_t window) const;
};

// Opens a clip as a file and waits for its index, or opens it as a stream in mode 1 and passes in all of its data.
void OpenClip(int32_t port, const Clip& clip, bool as_file);

class Stepper {
 public:
  Stepper(const Clip& clip, uintptr_t window);  // pauses at the first picture
  operator int32_t() const { return port_; }
  void StepTo(uint32_t frame);

  std::vector<uint8_t> Shown();  // returns the last picture that the display callback has received
  Screenshot Snapshot(bool jpeg = false);

 private:
  static void OnShown(const _KAVRA_DISPLAY_INFO_* info);

  std::mutex mutex_;
  std::vector<uint8_t> shown_;
  std::atomic<bool> paused_ = false;
  const Port port_;
};

struct Bounds {
  int left, top, right, bottom;  // right and bottom are exclusive
};
// Returns the bounds of all pixels that have this colour, or nothing if none has it.
std::optional<Bounds> Find(const Screenshot& shot, uint32_t colour, int tolerance = 12);
int CountIn(const Screenshot& shot, Area area, uint32_t colour, int tolerance = 12);

}  // namespace tessel::test
