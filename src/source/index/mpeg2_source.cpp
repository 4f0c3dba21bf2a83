#include "source/index/mpeg2_source.h"

#include <algorithm>
#include <utility>

#include "core/media/frame_probe.h"
#include "source/index/entry_points.h"
#include "source/stream_types.h"

namespace tessel {
namespace {

constexpr int64_t kTicksPerMs = 45;

}  // namespace

// --- pictures

void Mpeg2Source::TakeMap(const StreamMap& map) {
  behind_map_ = true;
  ReadMakerDescriptors(map.descriptors, &program_, nullptr);
  const auto is_video = [](const StreamEntry& stream) { return VideoCodecOf(stream.type) != kCodecNone; };
  const StreamEntry* const video = std::find_if(map.streams.begin(), map.streams.end(), is_video);
  const uint16_t id = video == map.streams.end() ? 0 : video->id;
  const CodecId codec = id == 0 ? kCodecNone : VideoCodecOf(video->type);
  if (id != video_id_ || codec != codec_) DropPicture();
  video_id_ = id;
  codec_ = codec;
  if (id != 0) ReadMakerDescriptors(video->descriptors, &program_, &track_);
}

void Mpeg2Source::BeginPacket(const PesHeader& header, uint64_t offset) {
  if (open_ && (!header.stamp || header.stamp == picture_.stamp)) return;
  EndPicture();
  if (!header.stamp) return;  // the rest of a picture whose beginning was missed
  open_ = true;
  picture_ = {};
  picture_.offset = offset;
  picture_.stamp = *header.stamp;
  if (program_.has_time) picture_.number = next_number_;
  picture_.time = program_.time;
  picture_.scrambled = program_.maker && header.scrambling != 0;
  picture_.behind_map = std::exchange(behind_map_, false);
  if (next_number_) ++*next_number_;
}

void Mpeg2Source::Append(ByteSpan payload) {
  constexpr size_t kEnough = 64u << 10;  // for parameter sets and whatever else stands in front of a picture
  if (!open_ || beginning_.size() >= kEnough) return;
  beginning_.insert(beginning_.end(), payload.begin(), payload.end());
}

void Mpeg2Source::EndPicture() {
  if (!std::exchange(open_, false)) return;
  const bool is_picture = SetType(&picture_);
  beginning_.clear();
  if (!is_picture) return;
  if (picture_.type == kFrameI) {
    lost_ = false;
    last_key_ = picture_;
  } else if (last_key_.time.year != 0) {
    picture_.time = last_key_.time;
    AdvanceSystemTime(static_cast<int32_t>(picture_.stamp - last_key_.stamp) / kTicksPerMs, &picture_.time);
  }
  if (!lost_) ready_ = picture_;
}

bool Mpeg2Source::SetType(Picture* picture) {
  if (picture->scrambled) {  // recorders put a map in front of every key frame
    picture->type = picture->behind_map ? kFrameI : kFrameP;
    picture->entry = picture->behind_map;
    return true;
  }
  FrameProbeInfo probe;
  if (GetFrameInfo(codec_, beginning_, &probe) != TQ_OK || probe.frame_type == 0) return false;
  picture->type = static_cast<FrameType>(probe.frame_type);
  picture->entry = picture->type == kFrameI ? IsEntryPoint(codec_, beginning_)
                                            : track_.p_seek_points && NeedsOnlyKeyFrame(beginning_);
  if (info_.width == 0) {
    info_.width = probe.width;
    info_.height = probe.height;
  }
  return true;
}

void Mpeg2Source::DropPicture() {
  open_ = false;
  beginning_.clear();
}

void Mpeg2Source::LoseTrack() {
  DropPicture();
  lost_ = true;
}

bool Mpeg2Source::NextPicture(Picture* picture) {
  while (!ready_) {
    if (const size_t size = ReadPacket(file_.Unread())) {
      file_.Skip(size);
    } else if (Stopped()) {
      return false;
    } else if (!file_.ReadMore()) {
      EndPicture();
      if (!ready_) return false;
    }
  }
  *picture = *std::exchange(ready_, std::nullopt);
  return true;
}

// --- the index

ResultCode Mpeg2Source::Describe() {
  if (file_.FileSize() < kSmallestFile) return TQ_ERR_NOT_SUPPORTED;
  file_.Seek(0, kBegin);
  if (!NextPicture(&first_)) return TQ_ERR_DECODE;
  StartAt({});  // pictures may stand in front of the first tables, which the splitter is given too
  if (!NextPicture(&first_)) return TQ_ERR_DECODE;
  if (track_.width != 0 && track_.height != 0) {
    info_.width = track_.width;
    info_.height = track_.height;
  }
  VideoTrackInfo& video = info_.video[0];
  video.codec = codec_;
  video.first_frame = video.last_frame = first_.number ? 0 : 1;
  video.first_time_ms = video.last_time_ms = first_.stamp / kTicksPerMs;
  video.first_time = video.last_time = first_.time;

  const uint64_t end = file_.FileSize() - std::min(file_.FileSize(), kEnd);
  StartAt(first_);
  file_.Seek(std::max(first_.offset, end));
  lost_ = false;  // there may be no key frame
  Picture picture;
  if (!NextPicture(&picture)) return TQ_OK;
  ticks_ = first_.stamp + int64_t{picture.stamp - first_.stamp};  // unsigned: later than the first
  do {
    Count(picture);
  } while (NextPicture(&picture));
  if (!first_.number) video.last_frame = video.first_frame;  // the scan will count them all
  return TQ_OK;
}

void Mpeg2Source::StartAt(const Picture& picture) {
  Reset();
  LoseTrack();
  ready_.reset();
  file_.Seek(picture.offset);
  // The map in front of it is not read again.
  program_.time = picture.time;
  behind_map_ = picture.behind_map;
  next_number_ = picture.number;
  ticks_ = picture.stamp;
}

// Counts the picture in and tells its time since the first one.
uint64_t Mpeg2Source::Count(const Picture& picture) {
  ticks_ += static_cast<int32_t>(picture.stamp - static_cast<uint32_t>(ticks_));
  const int64_t time_ms = std::max<int64_t>(0, ticks_ / kTicksPerMs - first_.stamp / kTicksPerMs);
  VideoTrackInfo& video = info_.video[0];
  video.last_frame = first_.number ? picture.number.value_or(0) - *first_.number : video.last_frame + 1;
  if (video.first_time_ms + time_ms >= video.last_time_ms) {
    video.last_time_ms = video.first_time_ms + time_ms;
    video.last_time = picture.time;
  }
  return static_cast<uint64_t>(time_ms);
}

void Mpeg2Source::ListKeyFrames() {
  StartAt(first_);
  VideoTrackInfo& video = info_.video[0];
  video.last_frame = 0;
  video.last_time_ms = video.first_time_ms;

  KeyFrameEntry entry, key_frame;
  uint32_t stamp = 0;    // of that picture
  bool waiting = false;  // for the next one, which tells how long it is
  const auto finish = [&](uint64_t end) {
    if (!std::exchange(waiting, false)) return;
    entry.size = static_cast<uint32_t>(end - entry.offset);
    if (entry.reference_size == 0) key_frame = entry;
    Add(entry);
  };
  for (Picture picture; NextPicture(&picture);) {
    finish(picture.offset);
    const uint64_t time_ms = Count(picture);
    const bool intra = picture.type == kFrameI;
    if (!intra && static_cast<int32_t>(picture.stamp - stamp) < 0) ++KeyFrames().back().leading;
    if (!(intra ? IsKeyFrame(picture) : picture.entry)) continue;
    waiting = true;
    stamp = picture.stamp;
    entry = {.offset = picture.offset, .time_ms = time_ms, .frame_number = video.last_frame, .time = picture.time};
    if (intra) continue;
    entry.reference_size = key_frame.size;
    entry.reference_distance = static_cast<uint32_t>(picture.offset - key_frame.offset);
  }
  finish(file_.FileSize());
}

// Of an intra picture. Encoders say where decoding can begin. While one has said so only once, all must do.
bool Mpeg2Source::IsKeyFrame(const Picture& picture) {
  if (picture.entry && !trusted_ && !KeyFrames().empty()) {
    trusted_ = true;
    if (guessed_) KeyFrames().resize(1);
  }
  guessed_ = guessed_ || !picture.entry;
  return picture.entry || !trusted_;
}

}  // namespace tessel
