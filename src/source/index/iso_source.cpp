#include "source/index/iso_source.h"

#include <algorithm>

#include "format/frame_probe.h"

namespace tessel {
namespace {

// Forged tables may give any time; none of them overflows here.
int64_t ToMs(uint64_t time, uint64_t zero, uint32_t timescale) {
  constexpr int64_t kLongest = int64_t{1} << 52;
  return std::clamp(static_cast<int64_t>(time - zero), -kLongest, kLongest) * 1000 / std::max(1u, timescale);
}

}  // namespace

ResultCode CISOSource::GetFileInfo() {
  Mp4Movie movie;
  if (const ResultCode result = movie.Load(file_.File()); result != TQ_OK) return result;
  const Mp4Track* const track = movie.Video();
  Video().first_frame = Video().last_frame = 1;
  Info().video_tracks = track != nullptr;
  if (track) {
    Video().codec = track->format.codec;  // the probe also names one that is not played
    Info().width = track->format.width;
    Info().height = track->format.height;
  }
  const bool whole = !track || BuildKeyFrameList(*track);
  // An edit list may make the movie shorter than its pictures, but all of them are played.
  if (whole) Video().last_time_ms = std::max<uint64_t>(Video().last_time_ms, movie.DurationMs());
  return TQ_OK;
}

bool CISOSource::BuildKeyFrameList(const Mp4Track& track) {
  constexpr uint64_t kMostFrames = 1u << 26;  // a month of them
  const uint64_t file_size = file_.FileSize();
  // Samples of one size need no table, so their count is whatever the file claims.
  const uint64_t most = std::min(kMostFrames, file_size / std::max(1u, track.fixed_size));

  IndexBuilder index(0);
  Mp4SampleReader samples(&track);
  Mp4Sample sample;
  uint64_t zero = 0;  // as the splitter counts: from the first picture on
  for (uint32_t i = 0; i < most && samples.Read(i, &sample) == TQ_OK; ++i) {
    const uint64_t shown = sample.start + static_cast<uint64_t>(int64_t{sample.show_offset});
    if (i == 0) zero = shown;
    if (sample.size > file_size || sample.position > file_size - sample.size) continue;
    const bool empty = track.format.codec == kCodecMpeg4 && sample.size <= kLongestEmptyMpeg4Picture;
    index.AddPicture({.access = sample.key && !empty ? IndexedPicture::kKeyFrame : IndexedPicture::kNoAccess,
                      .offset = sample.position,
                      .size = sample.size,
                      .frame_number = i + 1,
                      .time_ms = ToMs(shown, zero, track.timescale)});
  }
  *key_frames_ = index.Finish(file_size, &Video());
  return Video().last_frame == track.sample_count;
}

}  // namespace tessel
