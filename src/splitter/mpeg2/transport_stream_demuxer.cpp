#include "splitter/mpeg2/transport_stream_demuxer.h"

#include <algorithm>

#include "format/stream_types.h"

namespace tessel {

bool TransportStreamDemuxer::ReadPacket(PsTsDemuxIo* io) {
  TsPacket packet;
  const ResultCode result = ReadTsPacket(io->data, &packet);
  if (result == TQ_ERR_NEED_DATA) return false;
  if (result != TQ_OK) {
    io->damaged = true;
    io->Consume(DamagedTsBytes(io->data));
    return false;
  }

  if (PsTsStreamRecord* stream = program.Find(packet.pid)) {
    if (packet.clock) program.SetClock(*packet.clock);
    if (!packet.payload.empty()) ReadPayload(packet, stream, io);
    if (io->record) return false;  // the packet belongs to the next frame
    if (param.direct) io->record = program.TakePiece(stream);
  } else if (packet.pid == kProgramTablePid) {
    ReadPrograms(packet);
  } else {
    ReadMap(packet, io);
    if (io->record) return false;  // the packet is read again behind it
  }
  io->Consume(kTsPacketSize);
  return !io->damaged && !io->record;
}

void TransportStreamDemuxer::ReadPayload(const TsPacket& packet, PsTsStreamRecord* stream, PsTsDemuxIo* io) {
  ByteSpan payload = packet.payload;
  if (packet.unit_start) {
    PesHeader header;
    const ResultCode result = ReadTsPesHeader(payload, &header);
    const bool is_private = header.stream_id == kPrivateStream1 || header.stream_id == kPrivateStream2;
    if (result != TQ_OK || header.stream_id == kPaddingStream || (stream->untyped && !is_private)) {
      // A header that doesn't fit its packet costs this frame, one that is none may be a loss.
      io->damaged = result == TQ_ERR_DECODE && !stream->untyped;
      stream->open = false;
      return;
    }
    io->record = program.Begin(stream, header);
    if (io->record) return;
    payload = payload.subspan(header.header_size);
    stream->left = header.packet_size == kPesLengthEnd ? -1 : int64_t{header.packet_size} - header.header_size;
  }
  program.Append(stream, payload);
  stream->left -= std::ssize(payload);
  // Our devices send frames whole, one behind the other.
  stream->ended = stream->left == 0 || (stream->left < 0 && (packet.stuffed || program.IsFromOurDevice()));
}

void TransportStreamDemuxer::ReadPrograms(const TsPacket& packet) {
  ProgramTable programs;
  if (ReadProgramTable(SectionOf(packet), &programs) != TQ_OK) return;
  programs_ = programs;
  const auto is_played = [this](const ProgramEntry& entry) { return entry.program == played_; };
  if (std::ranges::none_of(programs_.programs, is_played)) played_ = 0;
}

void TransportStreamDemuxer::ReadMap(const TsPacket& packet, PsTsDemuxIo* io) {
  const auto is_map = [&packet](const ProgramEntry& entry) { return entry.map_pid == packet.pid; };
  if (std::ranges::none_of(programs_.programs, is_map)) return;

  StreamMap map;
  if (ReadTransportStreamMap(SectionOf(packet), &map) != TQ_OK) return;
  const auto is_playable = [](const StreamEntry& entry) { return StreamTypeToCodecId(entry.type) != kCodecNone; };
  if (played_ == 0 && std::ranges::any_of(map.streams, is_playable)) played_ = map.program;
  if (played_ != map.program) return;
  io->record = program.TakeLeaving(map);
  if (io->record) return;
  program.ForgetStreamsNotIn(map);
  program.Update(map, io->tracks);
}

}  // namespace tessel
