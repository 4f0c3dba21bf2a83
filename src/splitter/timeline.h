// Counts stamps and frame numbers from the first picture of a stream. All of them are 32 bits and wrap.
#pragma once

#include <cstdint>
#include <optional>

#include "base/media/frame_info.h"

namespace tessel {

// Whether two stamps are at most `distance_ms` apart, to either side.
constexpr bool IsNear(uint32_t a_ms, uint32_t b_ms, uint32_t distance_ms) {
  return a_ms - b_ms + distance_ms <= 2 * distance_ms;
}

class Timeline {
 public:
  // The key frame that follows has this number and stamp.
  void JumpTo(uint32_t number, uint32_t stamp_ms) { jump_ = {number, stamp_ms}; }
  // For a container that knows when its first picture is, wherever playing begins.
  void BeginAt(uint32_t absolute_ms) { video_zero_ms_ = absolute_ms; }

  // A picture that came before the stream started.
  void PassOver(uint32_t absolute_ms) { second_zero_ms_ = second_zero_ms_.value_or(absolute_ms); }
  // Fills the stamps and numbers of a frame whose type is set. `starts`: the stream starts with it, anew or again.
  void PlaceVideo(uint32_t absolute_ms, std::optional<uint32_t> own_number, bool starts, ParsedFrameInfo* info);
  void PlaceAudio(uint32_t absolute_ms, AudioFrameInfo* info);
  uint32_t PlacePrivate(uint32_t absolute_ms) const { return absolute_ms - video_zero_ms_.value_or(absolute_ms); }

  // Back to the container's time.
  uint32_t AbsoluteVideoMs(uint32_t stamp_ms) const { return stamp_ms + video_zero_ms_.value_or(0); }
  uint32_t AbsoluteAudioMs(uint32_t stamp_ms) const { return stamp_ms + audio_zero_ms_.value_or(AbsoluteVideoMs(0)); }

  // The container's own, of the first picture; empty until one was placed.
  std::optional<uint32_t> first_stamp_ms() const { return video_zero_ms_; }
  std::optional<uint32_t> first_number() const { return first_number_; }

 private:
  struct Jump {
    uint32_t number = 0;
    uint32_t stamp_ms = 0;
  };

  uint32_t AudioZeroMs(uint32_t first_absolute_ms) const;

  std::optional<uint32_t> video_zero_ms_;   // first picture since the start
  std::optional<uint32_t> second_zero_ms_;  // first picture seen at all
  std::optional<uint32_t> audio_zero_ms_;
  std::optional<uint32_t> first_number_;
  uint32_t next_number_ = 0;
  uint32_t picture_ms_ = 0;   // stamp of the last picture
  bool before_zero_ = false;  // the last key frame: stamps are about to wrap, or the camera has begun anew
  std::optional<Jump> jump_;  // until its key frame comes
};

}  // namespace tessel
