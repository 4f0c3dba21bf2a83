#include "splitter/mpeg2/demuxer.h"

#include "splitter/mpeg2/program_stream_demuxer.h"
#include "splitter/mpeg2/transport_stream_demuxer.h"

namespace tessel {

std::unique_ptr<PsTsDemuxContext> PSTSDEMUX_Create(SystemFormat format) {
  if (format == kFormatProgramStream) return std::make_unique<ProgramStreamDemuxer>();
  return std::make_unique<TransportStreamDemuxer>();
}

void PSTSDEMUX_Parse(PsTsDemuxIo* io, PsTsDemuxContext* context) {
  context->program.Release();
  io->damaged = false;
  io->record = io->flush ? context->program.TakeOldest() : nullptr;
  while (!io->flush && context->ReadPacket(io)) {
  }
}

}  // namespace tessel
