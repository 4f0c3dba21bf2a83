#include "format/mpeg2/demuxer.h"

#include "format/mpeg2/program_stream_demuxer.h"
#include "format/mpeg2/transport_stream_demuxer.h"

namespace tessel {
namespace {

void ReadRecord(PsTsDemuxIo* io, PsTsDemuxContext* context) {
  PsTsProgramRecord& program = context->program;
  program.Release();
  if (io->flush) context->LosePartialPacket(io);
  io->damaged = false;
  io->record = nullptr;
  do {
    if (io->private_only && program.IsPastPrivateData()) return;
    if (!program.HasNews()) continue;
    io->record = program.Take();
    if (io->record || (io->damaged = program.TakeLoss())) return;
  } while (io->flush ? program.EndAll() : context->ReadPacket(io));
}

}  // namespace

std::unique_ptr<PsTsDemuxContext> PSTSDEMUX_Create(const PsTsDemuxParam& param) {
  std::unique_ptr<PsTsDemuxContext> context;
  if (param.format == kFormatProgramStream) {
    context = std::make_unique<ProgramStreamDemuxer>();
  } else {
    context = std::make_unique<TransportStreamDemuxer>();
  }
  context->param = param;
  context->program.direct = param.direct;
  context->program.whole_packets = param.format == kFormatProgramStream;
  return context;
}

void PSTSDEMUX_Parse(PsTsDemuxIo* io, PsTsDemuxContext* context) {
  ReadRecord(io, context);
  if (!context->param.callback) return;
  bool damaged = false;
  for (; io->record || io->damaged; ReadRecord(io, context)) {
    damaged = damaged || io->damaged;
    if (io->record) context->param.callback(*io->record);
  }
  io->damaged = damaged;
}

}  // namespace tessel
