// What program and transport streams (ISO/IEC 13818-1) are read with.
#pragma once

#include <functional>
#include <memory>

#include "splitter/mpeg2/program_record.h"

namespace tessel {

struct PsTsDemuxIo {
  ByteSpan data;       // what was not consumed is left here: offer it again with what follows it
  bool flush = false;  // no data follows: the frames under assembly are complete
  TrackChoice tracks;

  // Written. With neither, more bytes are needed.
  PsTsOutputRecord* record = nullptr;  // stays until the next call
  bool damaged = false;                // something was lost here

  void Consume(size_t count) { data = data.subspan(count); }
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

  // Reads a packet, or as much of it as there is. False when the call is over.
  virtual bool ReadPacket(PsTsDemuxIo* io) = 0;
  // Other bytes follow than those expected. What is known of the streams stays.
  virtual void Reset() { program.DropFrames(); }

  PsTsDemuxParam param;
  PsTsProgramRecord program;
};

constexpr uint32_t PSTSDEMUX_GetVersion() { return 0x5E651102; }
std::unique_ptr<PsTsDemuxContext> PSTSDEMUX_Create(const PsTsDemuxParam& param);
// Reads on until a frame is complete or something is damaged.
void PSTSDEMUX_Parse(PsTsDemuxIo* io, PsTsDemuxContext* context);

}  // namespace tessel
