#include "source/index/iso_source.h"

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

  constexpr uint32_t kMostFrames = 1u << 26;  // a month of them
  const auto to_ms = [track](uint64_t time) { return track->timescale == 0 ? 0 : time * 1000 / track->timescale; };
  uint64_t first_ms = 0;
  Mp4SampleReader samples(track);
  Mp4Sample sample;
  for (uint32_t i = 0; i < kMostFrames && samples.Read(i, &sample) == TQ_OK; ++i) {
    if (sample.position + sample.size > file_.FileSize()) continue;  // the file was cut off
    const uint64_t shown_ms = to_ms(sample.start + static_cast<uint64_t>(int64_t{sample.show_offset}));
    if (video.last_frame == 0) first_ms = shown_ms;
    video.last_frame = i + 1;
    video.last_time_ms = shown_ms + to_ms(sample.duration) - first_ms;
    if (!sample.key) continue;
    Add({.offset = sample.position, .time_ms = shown_ms - first_ms, .frame_number = i + 1, .size = sample.size});
  }
  if (const uint64_t duration_ms = movie.DurationMs()) video.last_time_ms = duration_ms;
  return TQ_OK;
}

}  // namespace tessel
