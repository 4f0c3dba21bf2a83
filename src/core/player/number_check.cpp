#include "core/player/number_check.h"

#include <algorithm>
#include <cmath>

#include "core/player/file_extent.h"

namespace tessel {
namespace {

constexpr int32_t kMostReordered = 16;  // numbers may step back by this much

// Whether the one of two pictures that comes later in the file has the higher number.
bool Rise(const PicturePlace& one, const PicturePlace& other) {
  const int32_t rise = other.number - one.number;
  return (one.place < other.place ? rise : -rise) >= -kMostReordered;
}

// Reads one more picture, in the middle of the longer part before or after `found`. Returns whether its number fits.
bool FitsAnother(PlaceReader& reader, const PicturePlace& found, double count) {
  const double place = found.place < 0.5 ? (1 + found.place) / 2 : found.place / 2;
  const std::optional<PicturePlace> other = reader.ReadPictureAt(place);
  return !other || (Rise(found, *other) && other->number >= -kMostReordered && other->number <= count + kMostReordered);
}

// Reads pictures from the beginning to the end of the file. Wherever the camera has started again, the numbers of two
// of them fall, unless that was near the beginning, where it matters little.
VideoTrackInfo::Numbers ReadNumbers(PlaceReader& reader, const std::optional<PicturePlace>& found,
                                    const VideoTrackInfo& video) {
  const auto most_back_ms = static_cast<int64_t>(GetFileDuration(video)) / 32;  // clocks may be set back a little
  bool rise = true, stamps_rise = true;
  PicturePlace previous;
  int64_t latest_ms = 0;
  int32_t highest = 0;
  for (const double place : {1. / 16, 1. / 8, 1. / 4, 1. / 2, 255. / 256}) {
    const std::optional<PicturePlace> picture = reader.ReadPictureAt(place, previous);
    if (!picture) continue;
    previous = *picture;
    rise &= picture->number >= highest - kMostReordered && (!found || Rise(*found, *picture));
    stamps_rise &= picture->time_ms >= latest_ms - most_back_ms;
    highest = std::max(highest, picture->number);
    latest_ms = std::max(latest_ms, picture->time_ms);
  }
  // Higher numbers than the last one mean that the file has grown, or that the camera has started again after the last
  // place. In that case, only a few pictures follow.
  if (rise && highest / 64 < static_cast<int64_t>(GetFileFrameCount(video))) return VideoTrackInfo::kRise;
  return stamps_rise ? VideoTrackInfo::kStartOver : VideoTrackInfo::kStartOverWithStamps;
}

}  // namespace

void CheckNumbers(ModuleChain& chain, const std::optional<PicturePlace>& found, VideoTrackInfo* video) {
  const auto count = static_cast<double>(GetFileFrameCount(*video));
  const auto duration_ms = static_cast<double>(std::max<uint64_t>(1, GetFileDuration(*video)));
  constexpr double kMostOff = 1.0 / 32;
  const auto fits = [&](double share) { return std::abs(share - found->number / count) <= kMostOff; };
  if (found && fits(found->place)) return;

  PlaceReader reader(chain);
  // If only the picture's time fits, the bit rate varies, or the stamps have started over together with the numbers.
  const bool rise =
      found && fits(static_cast<double>(found->time_ms) / duration_ms) && FitsAnother(reader, *found, count);
  const VideoTrackInfo::Numbers numbers = rise ? VideoTrackInfo::kRise : ReadNumbers(reader, found, *video);
  *video = chain.MediaInfo().video[0];  // the reader may have found out more about the stamps
  video->numbers = numbers;
  if (video->numbers == VideoTrackInfo::kStartOver) {
    video->last_frame = video->first_frame + static_cast<uint64_t>(duration_ms / 1000 * reader.FrameRate());
  }
  chain.source.SetVideoInfo(*video);
}

}  // namespace tessel
