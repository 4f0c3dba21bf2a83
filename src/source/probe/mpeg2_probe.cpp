#include "format/mpeg2/demuxer.h"
#include "format/stream_types.h"
#include "source/probe/container_probes.h"

namespace tessel {
namespace {

// Returns the codec that the probe writes into the media header for a stream. The splitter supports more codecs, but
// applications read and store the header, so its contents must not change.
uint32_t CodecInHeader(SystemFormat format, const PsTsStreamRecord& stream) {
  constexpr uint8_t kHevc = 0x24, kRecorderHevc = 0xB2, kRecorderSvac = 0x80, kPcm = 0x9D;
  switch (stream.type) {
    case kHevc:
      return kCodecNone;
    case kRecorderHevc:
    case kRecorderSvac:  // these two types have other meanings in broadcasts
      return format == kFormatProgramStream ? StreamTypeToCodecId(stream.type) : kCodecNone;
    case kPcm:
      return kCodecPcm;
    default:
      return StreamTypeToCodecId(stream.type);
  }
}

// Reads until the streams that would be played are known.
bool ProbeStream(SystemFormat format, ByteSpan bytes, MediaHeader* found) {
  const auto demuxer = PSTSDEMUX_Create({format});
  demuxer->program.use = PsTsUse::kIndexing;
  const PsTsStreamRecord& audio = demuxer->program.Audio();
  PsTsDemuxIo io{.data = bytes, .tracks = {}};
  do {
    PSTSDEMUX_Parse(&io, demuxer.get());
  } while ((!demuxer->has_map || demuxer->tables.empty() || audio.NeedsSync()) && (io.record || io.damaged));
  if (!demuxer->has_map) return false;

  *found = {.system_format = format};
  found->video_codec = CodecInHeader(format, demuxer->program.Video());
  found->audio_codec = audio.ActualCodec() == kCodecAac ? kCodecAac : CodecInHeader(format, audio);
  if (audio.track.channels == 0) return true;
  found->channels = audio.track.channels;
  found->bits_per_sample = audio.track.bits_per_sample;
  found->sample_rate = audio.track.sample_rate;
  found->bit_rate = audio.track.bit_rate;
  return true;
}

}  // namespace

bool ProbeTransportStream(ByteSpan bytes, MediaHeader* found) {
  return ProbeStream(kFormatTransportStream, bytes, found);
}

bool ProbeProgramStream(ByteSpan bytes, MediaHeader* found) { return ProbeStream(kFormatProgramStream, bytes, found); }

}  // namespace tessel
