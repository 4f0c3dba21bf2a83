#include <algorithm>

#include "format/mpeg2/demuxer.h"
#include "source/probe/container_probes.h"

namespace tessel {
namespace {

// The stream types that the probe names: ISO/IEC 13818-1, table 2-34, and what recorders put into the private range.
// Broadcasters use some of those for other things, so they count in program streams only.
struct KnownType {
  uint8_t type;
  CodecId codec;
  bool program_streams_only = false;
};
constexpr KnownType kVideoTypes[] = {{0x01, kCodecMpeg2}, {0x02, kCodecMpeg2},      {0x10, kCodecMpeg4},
                                     {0x1B, kCodecH264},  {0x80, kCodecSvac, true}, {0xB0, kCodecOwnH264},
                                     {0xB1, kCodecMjpeg}, {0xB2, kCodecH265, true}};
constexpr KnownType kAudioTypes[] = {{0x03, kCodecMpegAudio}, {0x04, kCodecMpegAudio}, {0x0F, kCodecAac},
                                     {0x90, kCodecG711A},     {0x91, kCodecG711Mu},    {0x92, kCodecG7221},
                                     {0x93, kCodecSilent2},   {0x96, kCodecG726},      {0x98, kCodecG726At16k},
                                     {0x99, kCodecSilent3},   {0x9C, kCodecPcm2},      {0x9D, kCodecPcm}};

uint32_t NameCodec(std::span<const KnownType> known, SystemFormat format, const PsTsStreamRecord& stream) {
  const auto found = std::ranges::find(known, stream.type, &KnownType::type);
  if (found == known.end() || (found->program_streams_only && format != kFormatProgramStream)) return kCodecNone;
  return found->codec;
}

// Reads on until it is known what would be played.
bool ProbeStream(SystemFormat format, ByteSpan bytes, MediaHeader* found) {
  const auto demuxer = PSTSDEMUX_Create({format});
  demuxer->program.use = PsTsUse::kIndexing;
  const PsTsStreamRecord& audio = demuxer->program.Audio();
  PsTsDemuxIo io{.data = bytes, .tracks = {}};
  do {
    PSTSDEMUX_Parse(&io, demuxer.get());
  } while ((demuxer->tables.empty() || audio.NeedsSync()) && (io.record || io.damaged));
  if (!demuxer->has_map) return false;

  *found = {.system_format = format};
  found->video_codec = NameCodec(kVideoTypes, format, demuxer->program.Video());
  found->audio_codec = audio.HeldCodec() == kCodecAac ? kCodecAac : NameCodec(kAudioTypes, format, audio);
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
