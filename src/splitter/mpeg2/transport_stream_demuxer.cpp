#include "splitter/mpeg2/transport_stream_demuxer.h"

#include <algorithm>

#include "splitter/mpeg2/stream_types.h"

namespace tessel {
namespace {

constexpr uint16_t kProgramTablePid = 0;
constexpr size_t kWholePayload = kTsPacketSize - 4;
constexpr size_t kPayloadBehindClock = kWholePayload - 8;
constexpr uint32_t kUnknownLength = 0xFFFFFFFF;

// Packets always have 188 bytes, so the last one of a frame is stuffed, unless the frame happens to fit. In the first
// one other things make the payload short.
bool IsStuffed(const TsPacket& packet) {
  return !packet.unit_start && packet.payload.size() < kWholePayload && packet.payload.size() != kPayloadBehindClock;
}

ResultCode ReadHeader(ByteSpan payload, PesHeader* header) {
  if (payload.size() < 6 || payload[3] != kPrivateStream2) return ReadPesHeader(payload, header);
  *header = {};
  header->stream_id = kPrivateStream2;
  header->packet_size = 6u + LoadBe16(&payload[4]);
  header->header_size = 6;
  return LoadBe32(payload.data()) >> 8 == 1 ? TQ_OK : TQ_ERR_DECODE;
}

}  // namespace

bool TransportStreamDemuxer::ReadPacket(ByteSpan bytes, TrackChoice choice, Step* step) {
  TsPacket packet;
  const ResultCode result = ReadTsPacket(bytes, &packet);
  if (result == TQ_ERR_NEED_DATA) return false;
  if (result != TQ_OK) return Resynchronise(bytes, step);

  if (ElementaryStream* stream = frames_.Find(packet.pid)) {
    if (!ReadPayload(packet, stream, step)) return false;
  } else if (packet.pid == kProgramTablePid) {
    ReadPrograms(packet);
  } else {
    ReadMap(packet, choice);
  }
  step->consumed += kTsPacketSize;
  return !step->damaged;
}

bool TransportStreamDemuxer::ReadPayload(const TsPacket& packet, ElementaryStream* stream, Step* step) {
  ByteSpan payload = packet.payload;
  if (packet.unit_start && !payload.empty()) {
    PesHeader header;
    const ResultCode result = ReadHeader(payload, &header);
    if (result == TQ_OK) {
      step->frame = frames_.Begin(stream, header.stream_id, header);
      if (step->frame) return false;
      payload = payload.subspan(header.header_size);
      stream->left = header.packet_size == 6 ? kUnknownLength : header.packet_size - header.header_size;
    } else {
      // A header that doesn't fit its packet costs this frame, anything else may be a loss.
      step->damaged = result != TQ_ERR_NEED_DATA;
      stream->open = false;
    }
  }
  frames_.Append(stream, payload);
  if (stream->left != kUnknownLength) stream->left -= std::min(stream->left, static_cast<uint32_t>(payload.size()));
  // Long pictures are sent with wrong lengths, cut to 16 bits.
  stream->ended = IsStuffed(packet) || (stream->left == 0 && !IsVideo(stream->codec));
  return true;
}

void TransportStreamDemuxer::ReadPrograms(const TsPacket& packet) {
  ProgramTable programs;
  if (ReadProgramTable(SectionOf(packet), &programs) != TQ_OK) return;
  programs_ = programs;
  const auto played = [this](const ProgramEntry& entry) { return entry.program == program_; };
  if (std::none_of(programs_.programs.begin(), programs_.programs.end(), played)) program_ = 0;
}

void TransportStreamDemuxer::ReadMap(const TsPacket& packet, TrackChoice choice) {
  const auto is_map = [&packet](const ProgramEntry& entry) { return entry.map_pid == packet.pid; };
  if (std::none_of(programs_.programs.begin(), programs_.programs.end(), is_map)) return;

  // The map of a program with many streams takes several packets.
  const ByteSpan part = SectionOf(packet);
  if (packet.unit_start) {
    section_pid_ = packet.pid;
    section_size_ = 0;
  }
  if (packet.pid != section_pid_ || part.size() > section_.size() - section_size_) return;
  std::copy(part.begin(), part.end(), section_.begin() + section_size_);
  section_size_ += part.size();

  StreamMap map;
  if (ReadTransportStreamMap(ByteSpan(section_).first(section_size_), &map) != TQ_OK) return;
  const auto is_playable = [](const StreamEntry& entry) { return StreamTypeToCodecId(entry.type) != kCodecNone; };
  if (program_ == 0 && std::any_of(map.streams.begin(), map.streams.end(), is_playable)) program_ = map.program;
  if (program_ == map.program) frames_.Update(map, choice);
}

bool TransportStreamDemuxer::Resynchronise(ByteSpan bytes, Step* step) {
  step->damaged = true;
  for (size_t at = 1; at + kTsPacketSize < bytes.size(); ++at) {
    if (bytes[at] != kTsSyncByte || bytes[at + kTsPacketSize] != kTsSyncByte) continue;
    step->consumed += at;
    return false;
  }
  step->consumed += std::max<size_t>(1, bytes.size() - kTsPacketSize);
  return false;
}

}  // namespace tessel
