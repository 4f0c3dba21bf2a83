#include "source/index/ts_source.h"

#include <algorithm>

#include "source/stream_types.h"

namespace tessel {

ResultCode CMPEG2TSSource::Describe() {
  constexpr uint64_t kLargestFile = 0xFFFFFFFF;
  return file_.FileSize() <= kLargestFile ? Mpeg2Source::Describe() : TQ_ERR_NOT_SUPPORTED;
}

size_t CMPEG2TSSource::ReadPacket(ByteSpan bytes) {
  TsPacket packet;
  const ResultCode result = ReadTsPacket(bytes, &packet);
  if (result == TQ_ERR_NEED_DATA) return 0;
  if (result != TQ_OK) {
    LoseTrack();
    size_t next = 1;
    while (next + kTsPacketSize < bytes.size() &&
           (bytes[next] != kTsSyncByte || bytes[next + kTsPacketSize] != kTsSyncByte)) {
      ++next;
    }
    return next;
  }
  if (IsVideo(packet.pid)) {
    ReadVideo(packet);
  } else if (packet.pid == 0) {
    ReadPrograms(bytes, packet);
  } else {
    ReadMap(bytes, packet);
  }
  return kTsPacketSize;
}

void CMPEG2TSSource::ReadVideo(const TsPacket& packet) {
  ByteSpan payload = packet.payload;
  if (packet.unit_start && !payload.empty()) {
    PesHeader header;
    const ResultCode result = ReadPesHeader(payload, &header);
    if (result == TQ_ERR_NEED_DATA) return;  // a header that doesn't fit its packet costs the picture
    if (result != TQ_OK) return LoseTrack();
    BeginPacket(header, file_.Position());
    payload = payload.subspan(header.header_size);
  }
  Append(payload);
}

void CMPEG2TSSource::ReadPrograms(ByteSpan bytes, const TsPacket& packet) {
  ProgramTable programs;
  if (ReadProgramTable(SectionOf(packet), &programs) != TQ_OK) return;
  programs_ = programs;
  const auto played = [this](const ProgramEntry& entry) { return entry.program == program_; };
  if (std::none_of(programs_.programs.begin(), programs_.programs.end(), played)) program_ = 0;
  if (tables_.empty()) program_packet_.assign(bytes.begin(), bytes.begin() + kTsPacketSize);
}

void CMPEG2TSSource::ReadMap(ByteSpan bytes, const TsPacket& packet) {
  const auto is_map = [&packet](const ProgramEntry& entry) { return entry.map_pid == packet.pid; };
  if (std::none_of(programs_.programs.begin(), programs_.programs.end(), is_map)) return;
  StreamMap map;
  if (ReadTransportStreamMap(SectionOf(packet), &map) != TQ_OK) return;
  const auto is_playable = [](const StreamEntry& stream) {
    return VideoCodecOf(stream.type) != kCodecNone || AudioCodecOf(stream.type) != kCodecNone;
  };
  if (program_ == 0 && std::any_of(map.streams.begin(), map.streams.end(), is_playable)) program_ = map.program;
  if (program_ != map.program) return;
  TakeMap(map);
  if (!tables_.empty()) return;
  tables_ = program_packet_;
  tables_.insert(tables_.end(), bytes.begin(), bytes.begin() + kTsPacketSize);
}

}  // namespace tessel
