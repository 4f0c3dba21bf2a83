#include "splitter/mpeg2/program_stream_demuxer.h"

#include <algorithm>

#include "format/stream_types.h"

namespace tessel {
namespace {

// Goes to the next start code. False when there is none yet.
bool Resynchronise(PsTsDemuxIo* io) {
  const size_t next = 1 + FindPsStartCode(io->data.subspan(1));
  const bool found = next < io->data.size();
  io->Consume(found ? next : io->data.size() - (kPsStartCodeSize - 1));  // the last bytes may begin one
  return found;
}

// For a header that could not be read. The call is over.
bool WaitOrPass(ResultCode result, PsTsDemuxIo* io) {
  if (result == TQ_ERR_NEED_DATA) return false;
  io->damaged = true;
  Resynchronise(io);
  return false;
}

}  // namespace

void ProgramStreamDemuxer::Reset() {
  PsTsDemuxContext::Reset();
  payload_left_ = 0;
}

bool ProgramStreamDemuxer::ReadPacket(PsTsDemuxIo* io) {
  if (payload_left_ > 0) return ReadPayload(io);
  const ByteSpan bytes = io->data;
  if (bytes.size() < kPsStartCodeSize) return false;
  // Bytes between packets are no damage: recorders put filling, headers and indexes of their own there.
  if (LoadBe32(bytes.data()) >> 8 != 1 || bytes[3] < kProgramEnd) return Resynchronise(io);
  switch (bytes[3]) {
    case kProgramEnd:
      io->Consume(kPsStartCodeSize);
      return true;
    case kPackStart:
      return ReadPack(io);
    case kStreamMap:
      return ReadMap(io);
    default:
      return BeginPes(io);
  }
}

bool ProgramStreamDemuxer::ReadPack(PsTsDemuxIo* io) {
  if (program.IsFromOurDevice()) io->record = program.TakeOldest();  // such a pack begins a picture
  if (io->record) return false;
  PackHeader header;
  if (const ResultCode result = ReadPackHeader(io->data, &header); result != TQ_OK) return WaitOrPass(result, io);
  constexpr uint32_t kNoNumber = 0xFFFFFFFF;  // plain stuffing
  if (header.frame_number && header.frame_number != kNoNumber) program.SetFrameNumber(*header.frame_number);
  program.SetClock(header.clock);
  io->Consume(header.size);
  return true;
}

bool ProgramStreamDemuxer::ReadMap(PsTsDemuxIo* io) {
  StreamMap map;
  if (const ResultCode result = ReadProgramStreamMap(io->data, &map); result != TQ_OK) return WaitOrPass(result, io);
  io->record = program.TakeLeaving(map);
  if (io->record) return false;
  program.Update(map, io->tracks);
  return SkipPacket(io->data);
}

bool ProgramStreamDemuxer::BeginPes(PsTsDemuxIo* io) {
  const uint8_t id = io->data[3];
  const bool is_private = id == kPrivateStream1 || id == kPrivateStream2;
  PsTsStreamRecord* stream = is_private ? program.FindPrivate(id) : program.Find(id);
  if (!stream) return SkipPacket(io->data);

  PesHeader header;
  ResultCode result = ReadPesHeader(io->data, &header);
  if (result == TQ_OK && header.packet_size < header.header_size) result = TQ_ERR_DECODE;
  // Only our devices put the long header into private stream 2.
  if (result == TQ_ERR_DECODE && id == kPrivateStream2 && !program.IsFromOurDevice()) return SkipPacket(io->data);
  if (result != TQ_OK) return WaitOrPass(result, io);
  if (id == kPrivateStream2) {
    header.stamp = last_stamp_;
    header.odd_stamp = false;
  } else if (header.stamp) {
    last_stamp_ = header.stamp;
  }
  io->record = program.Begin(stream, header);
  if (io->record) return false;

  io->Consume(header.header_size);
  payload_left_ = header.packet_size - header.header_size;
  stream_ = stream;
  stream_->ended = true;  // frames are sent whole, one behind the other
  ends_frame_ = program.IsFromOurDevice() && (header.marks & kMarkFrameEnd) && !MarksSlices(stream->codec);
  return ReadPayload(io);
}

bool ProgramStreamDemuxer::SkipPacket(ByteSpan bytes) {
  if (bytes.size() < kPesLengthEnd) return false;
  payload_left_ = kPesLengthEnd + LoadBe16(&bytes[kPsStartCodeSize]);
  stream_ = nullptr;
  return true;
}

bool ProgramStreamDemuxer::ReadPayload(PsTsDemuxIo* io) {
  const auto size = static_cast<uint32_t>(std::min<size_t>(payload_left_, io->data.size()));
  if (stream_) program.Append(stream_, io->data.first(size));
  io->Consume(size);
  payload_left_ -= size;
  if (payload_left_ > 0) return false;
  if (!stream_ || stream_->frame.bytes.empty()) return true;
  if (ends_frame_) {
    io->record = program.Take(stream_);
  } else if (param.direct) {
    io->record = program.TakePiece(stream_);
  }
  return !io->record;
}

}  // namespace tessel
