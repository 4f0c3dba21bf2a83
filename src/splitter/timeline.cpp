#include "splitter/timeline.h"

namespace tessel {
namespace {

constexpr uint32_t kIndexRoundingMs = 10;
constexpr uint32_t kUnheardMs = 100;     // between lips and voice
constexpr uint32_t kFarthestMs = 10000;  // that any multiplex sends sound from its picture

}  // namespace

void Timeline::PlaceVideo(uint32_t absolute_ms, std::optional<uint32_t> own_number, bool starts,
                          ParsedFrameInfo* info) {
  PassOver(absolute_ms);
  if (!video_zero_ms_) {
    video_zero_ms_ = absolute_ms - (jump_ ? jump_->stamp_ms : 0);
    audio_zero_ms_.reset();  // sound that played alone joins the pictures
  }
  info->stamp_ms = picture_ms_ = absolute_ms - *video_zero_ms_;
  info->second_stamp_ms = absolute_ms - *second_zero_ms_;
  info->absolute_stamp_ms = absolute_ms;
  if (info->frame_type == kFrameI) before_zero_ = static_cast<int32_t>(picture_ms_) < 0;

  // Reverse play jumps without a reset: a frame from before the jump may still have been under assembly.
  if (jump_ && info->frame_type == kFrameI && (starts || IsNear(picture_ms_, jump_->stamp_ms, kIndexRoundingMs))) {
    next_number_ = jump_->number;
    jump_.reset();
  }
  if (own_number && !first_number_) first_number_ = *own_number - next_number_;
  info->frame_number = own_number ? *own_number - *first_number_ : next_number_++;
  info->absolute_frame_number = own_number.value_or(info->frame_number);
}

void Timeline::PlaceAudio(uint32_t absolute_ms, AudioFrameInfo* info) {
  if (!audio_zero_ms_) audio_zero_ms_ = AudioZeroMs(absolute_ms);
  const bool before_first_picture = !before_zero_ && *audio_zero_ms_ - absolute_ms <= kFarthestMs;
  info->early_ms = before_first_picture ? *audio_zero_ms_ - absolute_ms : 0;
  info->stamp_ms = before_first_picture ? 0 : absolute_ms - *audio_zero_ms_;
}

// Sound counts from its first frame. The player compares it with the pictures, so when that frame is not at the first
// picture (sound was switched on later, a seek came first, the multiplex lags) it counts from the picture instead.
uint32_t Timeline::AudioZeroMs(uint32_t first_absolute_ms) const {
  if (!video_zero_ms_ || IsNear(first_absolute_ms, *video_zero_ms_, kUnheardMs)) return first_absolute_ms;
  const bool same_clock = IsNear(first_absolute_ms, *video_zero_ms_ + picture_ms_, kFarthestMs);
  return same_clock ? *video_zero_ms_ : first_absolute_ms - picture_ms_;
}

}  // namespace tessel
