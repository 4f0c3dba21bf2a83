#include "source/index/ts_source.h"

#include <algorithm>
#include <utility>

#include "format/stream_types.h"

namespace tessel {

ResultCode CMPEG2TSSource::GetFileInfo() {
  constexpr uint64_t kLargestFile = 0xFFFFFFFF;
  return file_.FileSize() <= kLargestFile ? Mpeg2Source::GetFileInfo() : TQ_ERR_NOT_SUPPORTED;
}

size_t CMPEG2TSSource::ParsePacket(ByteSpan bytes) {
  TsPacket packet;
  const ResultCode result = ReadTsPacket(bytes, &packet);
  if (result == TQ_ERR_NEED_DATA) return 0;
  if (result != TQ_OK) {
    LoseTrack();
    return DamagedTsBytes(bytes);
  }
  if (IsVideo(packet.pid)) {
    ParseVideo(packet);
  } else if (IsAudio(packet.pid)) {
    NoteAudio();
    if (packet.unit_start && video_paused_) EndPicture();
  } else if (packet.pid == kProgramTablePid) {
    ParsePAT(bytes.first(kTsPacketSize), packet);
  } else {
    ParsePMT(bytes.first(kTsPacketSize), packet);
    PesHeader header;
    const bool begins_pes = packet.unit_start && ReadTsPesHeader(packet.payload, &header) == TQ_OK;
    if (begins_pes && header.stream_id == kPrivateStream1) NotePrivate(header);
  }
  return kTsPacketSize;
}

void CMPEG2TSSource::ParsePAT(ByteSpan bytes, const TsPacket& packet) {
  ProgramTable table;
  if (ReadProgramTable(SectionOf(packet), &table) != TQ_OK) return;
  programs_ = table;
  if (std::ranges::count(programs_.programs, played_, &ProgramEntry::program) == 0) played_ = 0;
  if (description_.tables.empty()) table_packet_.assign(bytes.begin(), bytes.end());
}

// The first program that has anything to play is the one, as for the splitter.
void CMPEG2TSSource::ParsePMT(ByteSpan bytes, const TsPacket& packet) {
  if (std::ranges::count(programs_.programs, packet.pid, &ProgramEntry::map_pid) == 0) return;
  StreamMap map;
  if (ReadTransportStreamMap(SectionOf(packet), &map) != TQ_OK) return;
  const auto is_playable = [](const StreamEntry& stream) { return StreamTypeToCodecId(stream.type) != kCodecNone; };
  if (played_ == 0 && std::ranges::any_of(map.streams, is_playable)) played_ = map.program;
  if (played_ != map.program) return;
  TakeMap(map);
  map_offset_ = file_.Position();

  std::vector<uint8_t>& tables = description_.tables;
  if (!tables.empty()) return;
  tables = std::move(table_packet_);
  tables.insert(tables.end(), bytes.begin(), bytes.end());
}

void CMPEG2TSSource::ParseVideo(const TsPacket& packet) {
  ByteSpan payload = packet.payload;
  if (payload.empty()) return;
  if (packet.unit_start) {
    PesHeader header;
    const ResultCode result = ReadTsPesHeader(payload, &header);
    if (result == TQ_ERR_DECODE) return LoseTrack();
    // A header that doesn't fit its packet costs its picture.
    if (result != TQ_OK || header.stream_id == kPaddingStream) return EndPicture();
    if (BeginsPicture(header)) BeginPicture(StartOfPicture(header), header);
    payload = payload.subspan(header.header_size);
  }
  video_paused_ = packet.stuffed || Program().our_device;
  AppendPayload(payload);
}

Mpeg2Source::PictureStart CMPEG2TSSource::StartOfPicture(const PesHeader& header) {
  const std::optional<uint64_t> map = std::exchange(map_offset_, std::nullopt);
  PictureStart start{.offset = file_.Position(), .behind_map = map.has_value()};
  start.map_distance = static_cast<uint32_t>(start.offset - map.value_or(start.offset));
  // Nobody here has the key, but recorders put a map in front of every key frame.
  if (Program().our_device && header.scrambling != 0)
    start.access = map ? IndexedPicture::kKeyFrame : IndexedPicture::kNoAccess;
  return start;
}

}  // namespace tessel
