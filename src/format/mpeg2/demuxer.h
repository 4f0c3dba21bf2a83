// Reads program and transport streams (ISO/IEC 13818-1). Whoever wants to know what is in one asks here: the splitter
// takes its frames, the index the beginnings of its pictures, the probe the streams that are played.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "format/mpeg2/program_record.h"

namespace tessel {

struct PsTsDemuxIo {
  ByteSpan data;       // what was not consumed is left here: offer it again with what follows it
  bool flush = false;  // no data follows: the frames under assembly are complete
  TrackChoice tracks;
  bool keeps_damaged = false;  // frames go on over what is missing

  // Written. With neither, more bytes are needed.
  PsTsOutputRecord* record = nullptr;  // stays until the next call
  bool damaged = false;                // something was lost here
};

struct PsTsDemuxParam {
  SystemFormat format = kFormatProgramStream;  // or kFormatTransportStream
  bool direct = false;  // a record for the payload of every packet, in place of one for every frame
  std::function<void(PsTsOutputRecord&)> callback{};  // takes the records; a call then reads all that it can
};

// The two formats differ in their packets only.
class PsTsDemuxContext {
 public:
  virtual ~PsTsDemuxContext() = default;

  // Reads a packet, or as much of it as there is. False when more bytes are needed.
  virtual bool ReadPacket(PsTsDemuxIo* io) = 0;
  virtual void Finish(PsTsDemuxIo* /*io*/) {}  // no more come
  // Whether what follows shows that the last packet was all there.
  virtual bool IsIntact(const PsTsDemuxIo& /*io*/) const { return true; }
  // Other bytes follow than those expected. What is known of the streams stays.
  virtual void Reset() { program.Restart(); }

  PsTsDemuxParam param;
  PsTsProgramRecord program;
  uint64_t position = 0;  // of the next byte in the input
  bool has_map = false;   // of any program
  // The packets that tell what is played here, for whoever begins to read after them.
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
