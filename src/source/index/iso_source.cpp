#include "source/index/iso_source.h"

#include <algorithm>

#include "core/media/mp4_boxes.h"

namespace tessel {

ResultCode CISOSource::Describe() {
  Mp4Movie movie;
  if (const ResultCode result = movie.Load(file_.File()); result != TQ_OK) return result;
  const Mp4Track* const track = movie.Video();
  if (!track) return TQ_OK;  // sound alone has no frames to find
  info_.width = track->format.width;
  info_.height = track->format.height;
  VideoTrackInfo& video = info_.video[0];
  video.first_frame = 1;

  // As the splitter counts: from the first picture on.
  uint64_t delay = 0, key_shown = 0;
  const auto to_ms = [track, &delay](uint64_t time) {
    const uint64_t units = static_cast<int64_t>(time - delay) < 0 ? 0 : time - delay;
    const uint32_t second = std::max(1u, track->timescale);
    return units / second * 1000 + units % second * 1000 / second;
  };
  constexpr uint32_t kMostFrames = 1u << 26;  // a month of them
  Mp4SampleReader samples(track);
  Mp4Sample sample;
  for (uint32_t i = 0; i < kMostFrames && samples.Read(i, &sample) == TQ_OK; ++i) {
    const uint64_t shown = sample.start + static_cast<uint64_t>(int64_t{sample.show_offset});
    if (i == 0) delay = shown;
    if (sample.size > file_.FileSize() || sample.position > file_.FileSize() - sample.size) continue;  // cut off
    video.last_frame = i + 1;
    video.last_time_ms = to_ms(shown + sample.duration);
    if (!sample.key) {
      if (shown < key_shown) ++KeyFrames().back().leading;
      continue;
    }
    key_shown = shown;
    Add({.offset = sample.position, .time_ms = to_ms(shown), .frame_number = i + 1, .size = sample.size});
  }
  if (const uint64_t duration_ms = movie.DurationMs()) video.last_time_ms = duration_ms;
  return TQ_OK;
}

}  // namespace tessel
