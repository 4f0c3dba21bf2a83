#include "splitter/pre_record_output.h"

#include <algorithm>
#include <utility>

#include "base/bytes/annex_b.h"
#include "format/media_header.h"
#include "format/mpeg2/tables.h"
#include "format/stream_types.h"
#include "splitter/picture_merger.h"
#include "splitter/private_data.h"

namespace tessel {
namespace {

// The stuffing of each pack contains the number of its picture, counted from this value. If the numbers began at 0,
// players that search the stuffing for start codes would lose pictures, because 256 to 511 look like start codes.
// Readers count from the first number that they see.
constexpr uint32_t kFirstPackNumber = 0x10000;

// Whether a NAL unit gets packets of its own. Slices, parameter sets, delimiters and SEI messages do.
bool BeginsAvcPiece(uint32_t type) { return type == kAvcSlice || (type >= kAvcIdrSlice && type <= kAvcDelimiter); }

// Returns the end of the piece of a picture that begins at `start`. This is where the next piece begins, or the end of
// the picture.
size_t EndOfPiece(CodecId codec, ByteSpan picture, size_t start) {
  if (codec != kCodecH264 && codec != kCodecH265 && codec != kCodecSvac) return picture.size();
  constexpr size_t kStartCode = 3;  // may be preceded by another zero
  const size_t from = start + kStartCode + 1;
  for (size_t nal = FindNal(picture, from); nal < picture.size(); nal = FindNal(picture, nal)) {
    if (codec == kCodecH264 && !BeginsAvcPiece(AvcNalType(picture[nal]))) continue;
    const size_t end = nal - kStartCode;
    return end > from && picture[end - 1] == 0 ? end - 1 : end;
  }
  return picture.size();
}

// Removes the next picture from a unit and returns it. Units of legacy H.264 may have several, each with a header that
// states its length.
ByteSpan TakePicture(ByteSpan* unit, bool last) {
  const bool takes_all = last || unit->size() < kVideoFrameHeaderSize;
  const ByteSpan picture = takes_all ? *unit : unit->first(std::min<uint64_t>(unit->size(), PictureSize(*unit)));
  *unit = unit->subspan(picture.size());
  return picture;
}

PsMuxKind KindOf(FrameType type) {
  return type == kFrameI ? PsMuxKind::kVideoKey : type == kFrameB ? PsMuxKind::kVideoB : PsMuxKind::kVideoP;
}

}  // namespace

void PreRecordOutput::Put(const PreRecordFrame& frame) {
  if (frame.sound.codec != kCodecNone) sound_ = frame.sound;
  if (const auto* video = std::get_if<ParsedFrameInfo>(&frame.info)) {
    if (!std::exchange(header_sent_, true)) PutHeader(frame.codec);
    PutVideo(frame, *video);
  } else if (std::holds_alternative<AudioFrameInfo>(frame.info)) {
    PutWhole(kRecordAudio, frame.data, frame.stamp_ms);
  } else {
    const std::vector<uint8_t> packet = WritePrivatePacket(std::get<PrivateFrameInfo>(frame.info), frame.data);
    if (!packet.empty()) PutWhole(kRecordPrivate, packet, frame.stamp_ms);
  }
}

void PreRecordOutput::PutHeader(CodecId video_codec) {
  MediaHeader header;
  header.system_format = kFormatProgramStream;
  header.video_codec = video_codec;
  header.audio_codec = sound_.codec >= kCodecG7221Old1 && sound_.codec <= kCodecG7221Old3 ? kCodecG7221 : sound_.codec;
  header.channels = sound_.channels;
  header.bits_per_sample = sound_.bits_per_sample;
  header.sample_rate = sound_.sample_rate;
  header.bit_rate = sound_.bit_rate;
  Call({.kind = kRecordHeader, .time = {}}, WriteMediaHeader(header));
}

// Sets the contents of the stream map that precedes a key frame.
void PreRecordOutput::Describe(const PreRecordFrame& frame, const ParsedFrameInfo& key) {
  constexpr uint16_t kWriterMark = 0x5451;  // "TQ"
  constexpr _TQ_SYSTEM_TIME_ kLayoutDate{.year = 2013, .month = 11, .day = 21};
  constexpr float kTicksPerSecond = 90000;
  PsMuxParam param;
  param.video_type = CodecIdToStreamType(frame.codec);
  param.audio_type = CodecIdToStreamType(sound_.codec);
  param.private_type = CodecIdToStreamType(kCodecPrivate);
  param.descriptors = kWriteTime | kWriteVideo | kWriteAudio | kWriteRegion;
  param.video.mark = kWriterMark;
  param.video.date = kLayoutDate;
  param.video.width = param.region.width = key.width;
  param.video.height = param.region.height = key.height;
  param.video.interlaced = key.interlaced;
  param.video.b_pictures = frame.b_pictures.value_or(0);
  param.video.frame_period_90k = static_cast<uint32_t>(kTicksPerSecond / FrameRateOrDefault(key.frame_rate));
  param.audio.channels = sound_.channels;
  param.audio.sample_rate = sound_.sample_rate;
  param.audio.bit_rate = sound_.bit_rate;
  PSMUX_SetParam(&packer_, param);
}

void PreRecordOutput::PutVideo(const PreRecordFrame& frame, const ParsedFrameInfo& info) {
  if (info.frame_type == kFrameI) Describe(frame, info);
  ByteSpan unit = frame.data;
  for (uint32_t i = 0; i <= info.further_pictures && !unit.empty(); ++i, ++pictures_) {
    PsMuxFrame picture;
    picture.data = TakePicture(&unit, i == info.further_pictures);
    picture.kind = i == 0 ? KindOf(info.frame_type) : PsMuxKind::kVideoB;
    picture.system_header = picture.kind == PsMuxKind::kVideoKey;
    // The P picture comes first in its unit but is shown last.
    const uint32_t place = i == 0 ? info.further_pictures : i - 1;
    picture.clock_45k = picture.stamp_45k = (frame.stamp_ms + place * info.frame_interval_ms) * kMpeg2TicksPerMs;
    picture.mark = kDeviceMark;
    picture.time = info.time;
    PutPicture(frame.codec, picture, frame.number ? *frame.number + i : pictures_);
  }
}

void PreRecordOutput::PutPicture(CodecId codec, PsMuxFrame picture, uint32_t number) {
  const ByteSpan bytes = picture.data;
  picture.frame_number = kFirstPackNumber + number;
  out_.clear();
  for (size_t start = 0; start < bytes.size();) {
    const size_t end = EndOfPiece(codec, bytes, start);
    picture.data = bytes.subspan(start, end - start);
    picture.first_piece = start == 0;
    picture.last_piece = end == bytes.size();
    PSMUX_PackFrame(&packer_, picture, &out_);
    start = end;
  }
  Call({.kind = kRecordVideo, .stamp_45k = picture.stamp_45k, .frame_number = number, .time = picture.time}, out_);
}

void PreRecordOutput::PutWhole(RecordKind kind, ByteSpan data, uint32_t stamp_ms) {
  PsMuxFrame piece;
  piece.kind = kind == kRecordAudio ? PsMuxKind::kAudio : PsMuxKind::kPrivate;
  piece.clock_45k = piece.stamp_45k = stamp_ms * kMpeg2TicksPerMs;
  piece.data = data;
  out_.clear();
  PSMUX_PackFrame(&packer_, piece, &out_);
  Call({.kind = kind, .stamp_45k = piece.stamp_45k, .time = {}}, out_);
}

void PreRecordOutput::Call(TQ_RECORD_DATA_INFO info, ByteSpan bytes) {
  info.data = bytes.data();
  info.data_size = static_cast<uint32_t>(bytes.size());
  owner_.Callbacks().pre_record.Call(owner_.Handle(), [&](PreRecordCB function, void* user) {
    if (number_ == current_) function(owner_.Handle(), &info, user, channel_);
  });
}

}  // namespace tessel
