#include "source/index/mpeg2_source.h"

#include <algorithm>
#include <utility>

#include "format/frame_probe.h"
#include "format/stream_types.h"
#include "source/index/entry_points.h"

namespace tessel {
namespace {

constexpr int64_t kTicksPerMs = 45;
constexpr int64_t kLongestStepBack = 60'000 * kTicksPerMs;  // within one recording

// The stamp that follows `last`, counted on where the 32 bits begin anew after 26 hours. What looks like a long step
// back is taken as it stands: a recorder has begun anew, or more than 13 hours have passed.
int64_t Unwrap(uint32_t stamp, int64_t last) {
  const auto step = static_cast<int32_t>(stamp - static_cast<uint32_t>(last));
  return step > -kLongestStepBack ? last + step : (std::max<int64_t>(last, 0) >> 32 << 32) + stamp;
}

}  // namespace

// --- the file

ResultCode Mpeg2Source::GetFileInfo() {
  if (file_.FileSize() < kSmallestFile) return TQ_ERR_NOT_SUPPORTED;
  // Twice, since pictures may stand in front of the first tables, which the splitter is given too.
  if (!FindFirstKeyFrame() || !FindFirstKeyFrame()) return TQ_ERR_DECODE;
  if (video_.track.width != 0 && video_.track.height != 0) {
    Info().width = video_.track.width;
    Info().height = video_.track.height;
  }
  Info().data_start = first_.offset - first_.map_distance;
  VideoTrackInfo& video = Video();
  video.codec = video_.codec;
  video.first_frame = video.last_frame = first_.number ? 0 : 1;
  video.first_time_ms = video.last_time_ms = first_.stamp / kTicksPerMs;
  video.first_time = video.last_time = first_.date;
  description_.seek_points = Info().system_format == kFormatProgramStream && video_.track.p_seek_points;
  FindLastFrame();
  DescribeAudio();
  return TQ_OK;
}

bool Mpeg2Source::FindFirstKeyFrame() {
  Restart();
  file_.Seek(0, kHead);
  return NextPicture(&first_);
}

void Mpeg2Source::FindLastFrame() {
  Restart();
  SeekToTail(Info().data_start);
  counts_all_ = true;
  const CKeyFrameList tail = ReadToEnd();
  counts_all_ = false;
  if (first_.number) return;

  // Only the scan can count the frames of such a file.
  if (!tail.empty()) {
    description_.last_key_offset = tail.back().offset;
    description_.frames_behind_last_key = static_cast<uint32_t>(Video().last_frame) - tail.back().frame_number;
  }
  Video().last_frame = Video().first_frame;
}

void Mpeg2Source::DescribeAudio() {
  AudioTrackInfo& audio = Info().audio[0];
  if (!audio_seen_) {
    audio = {};
    return;
  }
  audio.codec = audio_.codec;
  if (audio_.track.channels == 0) return;  // the header has to do
  audio.channels = audio_.track.channels;
  audio.sample_rate = audio_.track.sample_rate;
  audio.bit_rate = audio_.track.bit_rate;
}

void Mpeg2Source::IndexScan() {
  // The end of the file, which was read last, may have other streams than its beginning.
  for (ByteSpan tables = description_.tables; const size_t size = ParsePacket(tables);) tables = tables.subspan(size);
  Restart();
  file_.Seek(Info().data_start);
  *key_frames_ = ReadToEnd();
}

CKeyFrameList Mpeg2Source::ReadToEnd() {
  const auto first_frame = static_cast<uint32_t>(Video().first_frame);
  RecordingIndex index({first_.stamp, first_.number}, first_.offset, first_frame, kTicksPerMs);
  dated_ = first_;
  for (Picture picture; NextPicture(&picture);) {
    AddPicture({.access = *picture.access,
                .offset = picture.offset,
                .map_distance = picture.map_distance,
                .date = picture.date},
               {picture.stamp, picture.number}, &index);
  }
  return index.Finish(file_.Position(), &Video());
}

void Mpeg2Source::Restart() {
  ResetParser();
  LoseTrack();
  ready_.reset();
}

bool Mpeg2Source::NextPicture(Picture* picture) {
  while (!ready_) {
    if (const size_t size = ParsePacket(file_.Unread())) {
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

// --- streams

void Mpeg2Source::TakeMap(const StreamMap& map) {
  const StreamEntry* const video = ChooseStream(map, tessel::IsVideo, video_track_);
  if (video && (video->id != video_.id || StreamTypeToCodecId(video->type) != video_.codec)) EndPicture();
  ReadDeviceDescriptors(map.descriptors, &program_, nullptr);
  Assign(video, &video_);
  Assign(ChooseStream(map, tessel::IsAudio, 0), &audio_);
}

// A map that names no such stream leaves that of an earlier one.
void Mpeg2Source::Assign(const StreamEntry* entry, Stream* stream) {
  if (!entry) return;
  stream->id = entry->id;
  stream->codec = StreamTypeToCodecId(entry->type);
  ReadDeviceDescriptors(entry->descriptors, &program_, &stream->track);
}

// --- pictures

// A picture may come in several packets; those behind the first have its stamp or none. Until one has had a stamp, a
// packet without is the rest of a picture whose beginning was missed.
bool Mpeg2Source::BeginsPicture(const PesHeader& header) const {
  if (!open_) return header.stamp || stamp_;
  return header.stamp && (header.stamp != stamp_ || header.odd_stamp != odd_stamp_);
}

void Mpeg2Source::BeginPicture(const PictureStart& start, const PesHeader& header) {
  EndPicture();
  if (header.stamp) stamp_ = header.stamp;
  odd_stamp_ = header.odd_stamp;
  const uint32_t stamp = *stamp_;
  open_ = Picture{start, stamp};
  // Analysis data may stand in front of its picture, and whoever jumps there wants it too.
  if (std::exchange(private_stamp_, std::nullopt) == stamp && private_offset_ < start.offset - start.map_distance) {
    open_->map_distance = static_cast<uint32_t>(start.offset - private_offset_);
  }
  if (!program_.has_time) return;
  if (start.behind_map) {
    open_->date = program_.time;
    dated_ = *open_;
  } else if (dated_.date.month != 0) {
    open_->date = dated_.date;
    const int64_t ticks = Unwrap(stamp, dated_.stamp) - dated_.stamp;
    if (ticks > -kLongestStepBack) AdvanceSystemTime(ticks / kTicksPerMs, &open_->date);
  }
}

void Mpeg2Source::NotePrivate(const PesHeader& header) {
  if (!header.stamp || header.stamp == private_stamp_) return;
  private_stamp_ = header.stamp;
  private_offset_ = file_.Position();
}

void Mpeg2Source::AppendPayload(ByteSpan payload) {
  constexpr size_t kEnough = 64u << 10;  // for parameter sets and whatever else stands in front of a picture
  if (!open_ || open_->access || beginning_.size() >= kEnough) return;
  beginning_.insert(beginning_.end(), payload.begin(), payload.end());
}

void Mpeg2Source::MarkSeekPoint() {
  if (open_ && open_->access == IndexedPicture::kNoAccess) open_->access = IndexedPicture::kSeekPoint;
}

void Mpeg2Source::EndPicture() {
  if (!open_) return;
  if (!open_->access) open_->access = open_->key_if_intra ? ClassifyBehindMap() : ClassifyFrame();
  if (open_->access >= IndexedPicture::kIntra) lost_ = false;
  if (open_->access && (!lost_ || counts_all_)) ready_ = open_;
  DropPicture();
}

// Nothing for bytes that are no picture.
std::optional<IndexedPicture::Access> Mpeg2Source::ClassifyFrame() {
  FrameProbeInfo probe{.reference_frames = reference_frames_};
  if (stream_probe_.Probe(video_.codec, beginning_, &probe) != TQ_OK || probe.frame_type == 0) return std::nullopt;
  reference_frames_ = probe.reference_frames;
  const bool second_field =
      probe.field + previous_.field == 3 && probe.temporal_reference == previous_.temporal_reference;
  previous_ = second_field ? FrameProbeInfo() : probe;
  if (second_field) return IndexedPicture::kSecondField;
  if (probe.frame_type != kFrameI) return IndexedPicture::kNoAccess;
  if (Info().width == 0) {
    Info().width = probe.width;
    Info().height = probe.height;
  }
  return IsEntryPoint(video_.codec, beginning_, reference_frames_) ? IndexedPicture::kKeyFrame : IndexedPicture::kIntra;
}

// Some recorders send a map with every picture. Where the picture can't be read, the map has to do.
IndexedPicture::Access Mpeg2Source::ClassifyBehindMap() {
  FrameProbeInfo probe;
  const bool typed = stream_probe_.Probe(video_.codec, beginning_, &probe) == TQ_OK && probe.frame_type != 0;
  description_.needs_whole_group |= !probe.number_gaps;
  return !typed || probe.frame_type == kFrameI ? IndexedPicture::kKeyFrame : IndexedPicture::kNoAccess;
}

void Mpeg2Source::DropPicture() {
  open_.reset();
  beginning_.clear();
}

void Mpeg2Source::LoseTrack() {
  DropPicture();
  stamp_.reset();
  previous_ = {};
  private_stamp_.reset();
  lost_ = true;
}

}  // namespace tessel
