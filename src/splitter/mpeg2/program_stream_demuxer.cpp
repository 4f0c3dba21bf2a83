#include "splitter/mpeg2/program_stream_demuxer.h"

#include <algorithm>
#include <utility>

#include "core/media/media_header.h"
#include "splitter/mpeg2/stream_types.h"

namespace tessel {
namespace {

enum StreamId : uint8_t {
  kProgramEnd = 0xB9,
  kPackStart = 0xBA,
  kStreamMap = 0xBC,
  kPrivateStream1 = 0xBD,
};

constexpr size_t kLengthEnd = 6;  // start code, stream id, 16-bit length

// The maker marks the end of every slice of these, not of the frame: they end with the next pack.
bool MarksSlices(CodecId codec) { return codec == kCodecH264 || codec == kCodecH265 || codec == kCodecSvac; }

}  // namespace

bool ProgramStreamDemuxer::ReadPacket(ByteSpan bytes, TrackChoice choice, Step* step) {
  if (payload_left_ > 0) return ReadPayload(bytes, step);
  if (bytes.size() < 4) return false;
  if (LoadBe32(bytes.data()) >> 8 != 1 || bytes[3] < kProgramEnd) return Resynchronise(bytes, step);
  // The media header may come again in front of a live stream; a longer gap has swallowed a packet.
  if (std::exchange(skipped_, 0) > kMediaHeaderSize) {
    step->damaged = true;
    return false;
  }

  if (bytes[3] == kProgramEnd) {
    step->consumed += 4;
    return true;
  }
  if (bytes[3] == kPackStart) return BeginPack(bytes, step);
  if (bytes[3] != kStreamMap) return BeginPes(bytes, step);

  StreamMap map;
  const ResultCode result = ReadProgramStreamMap(bytes, &map);
  if (result == TQ_ERR_NEED_DATA) return false;
  if (result != TQ_OK) return OnDamage(bytes, step);
  frames_.Update(map, choice);
  return Skip(bytes);
}

bool ProgramStreamDemuxer::BeginPack(ByteSpan bytes, Step* step) {
  if (frames_.IsMaker()) step->frame = frames_.TakeOldest();
  if (step->frame) return false;
  PackHeader header;
  const ResultCode result = ReadPackHeader(bytes, &header);
  if (result == TQ_ERR_NEED_DATA) return false;
  if (result != TQ_OK) return OnDamage(bytes, step);
  constexpr uint32_t kNoNumber = 0xFFFFFFFF;  // plain stuffing
  if (header.frame_number && header.frame_number != kNoNumber) frames_.SetFrameNumber(*header.frame_number);
  step->consumed += header.size;
  return true;
}

bool ProgramStreamDemuxer::BeginPes(ByteSpan bytes, Step* step) {
  const uint8_t id = bytes[3];
  const bool is_private = id == kPrivateStream1 || id == kPrivateStream2;
  ElementaryStream* stream = is_private ? frames_.FindPrivate(id) : frames_.Find(id);
  if (!stream) return Skip(bytes);

  PesHeader header;
  const ResultCode result = ReadPesHeader(bytes, &header);
  if (result == TQ_ERR_NEED_DATA) return false;
  if (result != TQ_OK || header.packet_size < header.header_size) {
    // Only the maker puts the long header into private stream 2.
    return id == kPrivateStream2 && !frames_.IsMaker() ? Skip(bytes) : OnDamage(bytes, step);
  }
  if (id == kPrivateStream2) {
    header.stamp = last_stamp_;
  } else if (header.stamp) {
    last_stamp_ = header.stamp;
  }
  step->frame = frames_.Begin(stream, id, header);
  if (step->frame) return false;

  step->consumed += header.header_size;
  payload_left_ = header.packet_size - header.header_size;
  stream_ = stream;
  ends_frame_ = frames_.IsMaker() && (header.marks & kMarkFrameEnd) && !MarksSlices(stream->codec);
  return payload_left_ > 0 || EndPes(step);
}

bool ProgramStreamDemuxer::Skip(ByteSpan bytes) {
  if (bytes.size() < kLengthEnd) return false;
  payload_left_ = kLengthEnd + LoadBe16(&bytes[4]);
  stream_ = nullptr;
  return true;
}

bool ProgramStreamDemuxer::ReadPayload(ByteSpan bytes, Step* step) {
  const uint32_t size = static_cast<uint32_t>(std::min<size_t>(payload_left_, bytes.size()));
  if (stream_) frames_.Append(stream_, bytes.first(size));
  step->consumed += size;
  payload_left_ -= size;
  return payload_left_ == 0 && EndPes(step);
}

bool ProgramStreamDemuxer::EndPes(Step* step) {
  if (!stream_) return true;
  stream_->ended = !IsVideo(stream_->codec);
  if (!ends_frame_ || stream_->frame.bytes.empty()) return true;
  step->frame = frames_.Take(stream_);
  return false;
}

bool ProgramStreamDemuxer::OnDamage(ByteSpan bytes, Step* step) {
  step->damaged = true;
  Resynchronise(bytes, step);
  return false;
}

bool ProgramStreamDemuxer::Resynchronise(ByteSpan bytes, Step* step) {
  const size_t next = 1 + FindPsStartCode(bytes.subspan(1));
  constexpr size_t kUnread = 3;  // may be the beginning of a start code
  const bool found = next < bytes.size();
  const size_t skipped = found ? next : bytes.size() - kUnread;
  skipped_ += skipped;
  step->consumed += skipped;
  return found;
}

}  // namespace tessel
