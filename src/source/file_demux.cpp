#include "source/file_demux.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "source/ps_units.h"

namespace tessel {

// --- the buffer

ResultCode BufferedDemux::Init() {
  Release();
  buffer_.reset(new (std::nothrow) uint8_t[kCapacity]);  // Left as it is: pages that are never written cost nothing.
  return buffer_ ? TQ_OK : TQ_ERR_NOT_SUPPORTED;
}

void BufferedDemux::Release() {
  buffer_.reset();
  Reset();
}

void BufferedDemux::Reset() {
  read_ = write_ = 0;
  ResetParser();
}

ResultCode BufferedDemux::InputData(ByteSpan bytes) {
  if (!buffer_ || bytes.size() > kCapacity - write_) return TQ_ERR_ORDER;
  std::ranges::copy(bytes, buffer_.get() + write_);
  write_ += bytes.size();
  return TQ_OK;
}

ResultCode BufferedDemux::GetFrame(FileFrame* frame, bool at_end) {
  if (!buffer_) return TQ_ERR_ORDER;
  ready_.reset();
  for (size_t size; !ready_ && (size = ParseUnit({buffer_.get() + read_, write_ - read_})) > 0;) read_ += size;
  if (!ready_ && at_end) Flush();
  if (ready_) {
    *frame = *ready_;
    return TQ_OK;
  }
  write_ -= read_;
  std::memmove(buffer_.get(), buffer_.get() + std::exchange(read_, 0), write_);
  return TQ_ERR_NEED_DATA;
}

// --- the own format

size_t CZorDefDemux::ParseUnit(ByteSpan bytes) {
  constexpr uint32_t kMostBlocks = 6;
  constexpr size_t kLongestPayload = kCapacity - (64u << 10);  // a longer one would leave no room for input
  ByteReader reader(bytes);
  if (group_.blocks == 0) {
    const ZorGroupHeader group = ReadGroupHeader(&reader);
    if (!reader.Ok()) return 0;
    if (group.start_word != ZorGroupHeader::kStartWord || group.blocks > kMostBlocks) return 1;
    group_ = group;
    return ZorGroupHeader::kSize;
  }

  const ZorBlockHeader block = ReadBlockHeader(&reader);
  if (block.payload_size > kLongestPayload) {
    ResetParser();
    return 1;
  }
  const ByteSpan payload = reader.Take(block.payload_size);
  if (!reader.Ok()) return 0;
  --group_.blocks;
  const bool video = IsVideoBlock(block.type);
  if (!video && !IsAudioBlock(block.type)) return reader.Position();
  const bool with_header = video && header_.video_codec == kCodecOwnH264;  // it is that codec's picture header
  ready_ = {video ? kPinVideo : kPinAudio, static_cast<uint32_t>(uint64_t{group_.stamp_64} * 1000 / 64),
            with_header ? bytes.first(reader.Position()) : payload};
  return reader.Position();
}

// --- program and transport streams

// The packets of a frame have its stamp or none.
void PesDemux::BeginPacket(uint16_t id, const PesHeader& header) {
  const bool video = (header.stream_id & 0xF0) == 0xE0, audio = (header.stream_id & 0xE0) == 0xC0;
  if (!video && !audio) return;
  const Pin kind = video ? kPinVideo : kPinAudio;
  Stream& stream = streams_[kind];
  if (stream.id == 0) stream.id = id;
  if (stream.id != id || !header.stamp || header.stamp == stream.stamp) return;
  EndFrame(kind);
  stream.stamp = header.stamp;
}

void PesDemux::Append(uint16_t id, ByteSpan payload) {
  constexpr size_t kLongestFrame = 32u << 20;
  const auto stream = std::ranges::find(streams_, id, &Stream::id);
  if (stream == streams_.end() || !stream->stamp) return;
  if (stream->bytes.size() + payload.size() > kLongestFrame) {
    *stream = {.id = id, .stamp = {}, .bytes = {}};
    return;
  }
  stream->bytes.insert(stream->bytes.end(), payload.begin(), payload.end());
}

void PesDemux::EndFrame(Pin kind) {
  Stream& stream = streams_[kind];
  if (stream.bytes.empty()) return;
  handed_out_.swap(stream.bytes);
  stream.bytes.clear();
  ready_ = {kind, *stream.stamp / kMpeg2TicksPerMs, handed_out_};
}

void PesDemux::Flush() {
  EndFrame(kPinVideo);
  if (!ready_) EndFrame(kPinAudio);
}

size_t CZorPSDemux::ParseUnit(ByteSpan bytes) {
  if (bytes.size() < kPesLengthEnd) return 0;
  if (!BeginsWithStartCode(bytes) || bytes[3] < kPackStart) return 1;
  if (bytes[3] == kPackStart) {
    PackHeader pack;
    const ResultCode result = ReadPackHeader(bytes, &pack);
    return result == TQ_OK ? pack.size : result != TQ_ERR_NEED_DATA;
  }
  if (bytes.size() < PsUnitSize(bytes)) return 0;
  const ByteSpan unit = bytes.first(PsUnitSize(bytes));
  if (PesHeader header; ReadPesHeader(unit, &header) == TQ_OK) {
    BeginPacket(header.stream_id, header);
    Append(header.stream_id, unit.subspan(header.header_size));
  }
  return unit.size();
}

size_t CZorTSDemux::ParseUnit(ByteSpan bytes) {
  TsPacket packet;
  const ResultCode result = ReadTsPacket(bytes, &packet);
  if (result != TQ_OK) return result == TQ_ERR_NEED_DATA ? 0 : FindTsPacket(bytes, 1);
  PesHeader header;
  if (packet.unit_start) {
    if (ReadTsPesHeader(packet.payload, &header) != TQ_OK) return kTsPacketSize;  // a table
    BeginPacket(packet.pid, header);
  }
  Append(packet.pid, packet.payload.subspan(header.header_size));
  return kTsPacketSize;
}

}  // namespace tessel
