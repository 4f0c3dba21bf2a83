// Reads program and transport streams (ISO/IEC 13818-1), for three users that must agree on what is in one: the
// splitter takes its frames, the index the beginnings of its pictures, the probe the streams that are played. Which
// streams are played, where a picture begins and ends, what stamp it has and what is lost is decided in this folder
// alone.
//
// A picture is left out only where a part of it is missing: another pack or the file's end comes before the end of its
// packet, the header of its packet cannot be read, or the counters of transport packets show a gap. Users pass over
// what is no picture of its codec, and all in front of the first intra picture. What a loss costs the pictures behind
// it is for the decoder to say.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "format/mpeg2/program_record.h"

namespace tessel {

struct PsTsDemuxIo {
  ByteSpan data;       // The demuxer leaves here what it has not consumed. Offer that again, with what follows it.
  bool flush = false;  // No data follows for now, so frames under assembly are complete.
  TrackChoice tracks;
  bool keeps_damaged = false;  // Hands on frames of which a part is missing.

  // The demuxer writes these two. If it sets neither, it needs more bytes.
  PsTsOutputRecord* record = nullptr;  // Valid until the next call.
  bool damaged = false;                // Something was lost before the next record.
};

struct PsTsDemuxParam {
  SystemFormat format = kFormatProgramStream;  // or kFormatTransportStream
  bool direct = false;  // Gives a record for the payload of every packet, instead of one for every frame.
  // Receives the records, if set. Each call then reads all that it can.
  std::function<void(PsTsOutputRecord&)> callback{};
};

// The two formats differ in their packets only.
class PsTsDemuxContext {
 public:
  virtual ~PsTsDemuxContext() = default;

  // Reads a packet, or as much of it as there is. False when more bytes are needed.
  virtual bool ReadPacket(PsTsDemuxIo* io) = 0;
  // Nothing follows for now. If only a part of the last packet has come, it is lost.
  virtual void LoseCutPacket(PsTsDemuxIo* io) = 0;
  // The next bytes do not follow the last ones. What is known of the streams stays.
  virtual void Reset() { program.Restart(); }

  PsTsDemuxParam param;
  PsTsProgramRecord program;
  uint64_t position = 0;  // The place of the next byte in the input.
  bool has_map = false;   // A map of any program has come.
  // The packets that tell what is played here. A reader that begins after them needs them first.
  std::vector<uint8_t> tables;

 protected:
  void Consume(size_t count, PsTsDemuxIo* io) {
    io->data = io->data.subspan(count);
    position += count;
  }
  void Lose(PsTsDemuxIo* io) {
    if (!io->keeps_damaged) program.LoseAll();
  }
};

constexpr uint32_t PSTSDEMUX_GetVersion() { return 0x5E651102; }
std::unique_ptr<PsTsDemuxContext> PSTSDEMUX_Create(const PsTsDemuxParam& param);
// Reads on until a frame is complete or something is damaged.
void PSTSDEMUX_Parse(PsTsDemuxIo* io, PsTsDemuxContext* context);

}  // namespace tessel
