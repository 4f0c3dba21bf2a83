#include <algorithm>

#include "format/ts_packets.h"
#include "format/ts_tables.h"
#include "source/probe/container_probes.h"
#include "source/ps_units.h"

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

void NameCodec(std::span<const KnownType> known, SystemFormat format, uint8_t type, uint32_t* codec) {
  const auto found = std::ranges::find(known, type, &KnownType::type);
  if (found != known.end() && (format == kFormatProgramStream || !found->program_streams_only)) *codec = found->codec;
}

// Adds what one map, or one section of it, tells.
void TakeMap(const StreamMap& map, DescriptorGlobalInfo* program, MediaHeader* header) {
  DescriptorTrackInfo track;
  ReadDeviceDescriptors(map.descriptors, program, &track);
  for (const StreamEntry& stream : map.streams) {
    NameCodec(kVideoTypes, header->system_format, stream.type, &header->video_codec);
    NameCodec(kAudioTypes, header->system_format, stream.type, &header->audio_codec);
    ReadDeviceDescriptors(stream.descriptors, program, &track);
  }
  if (track.channels == 0) return;
  header->channels = track.channels;
  header->bits_per_sample = track.bits_per_sample;
  header->sample_rate = track.sample_rate;
  header->bit_rate = track.bit_rate;
}

}  // namespace

bool ProbeTransportStream(ByteSpan bytes, MediaHeader* found) {
  MediaHeader header{.system_format = kFormatTransportStream};
  DescriptorGlobalInfo descriptors;
  ProgramEntry program{};  // the last one that the association table names
  while (bytes.size() >= kTsPacketSize) {
    TsPacket packet;
    if (ReadTsPacket(bytes, &packet) != TQ_OK) {
      bytes = ByteSpan(std::find(bytes.begin() + 1, bytes.end(), kTsSyncByte), bytes.end());
      continue;
    }
    bytes = bytes.subspan(kTsPacketSize);
    if (packet.pid == kProgramTablePid) {
      ProgramTable table;
      if (ReadProgramTable(SectionOf(packet), &table) != TQ_OK || table.programs.size() == 0) continue;
      program = table.programs[table.programs.size() - 1];
    } else if (packet.pid == program.map_pid) {
      StreamMap map;
      if (ReadTransportStreamMap(SectionOf(packet), &map) != TQ_OK || map.program != program.program) continue;
      TakeMap(map, &descriptors, &header);
      if (map.section != map.last_section) continue;
      *found = header;
      return true;
    }
  }
  return false;
}

bool ProbeProgramStream(ByteSpan bytes, MediaHeader* found) {
  bool in_pack = false;  // a map counts only behind a pack header
  for (;;) {
    bytes = bytes.subspan(FindPsStartCode(bytes, kPackStart));
    if (bytes.size() < kPesLengthEnd) return false;
    size_t size = PsUnitSize(bytes);
    if (bytes[3] == kPackStart) {
      PackHeader pack;
      const bool is_pack = ReadPackHeader(bytes, &pack) == TQ_OK;
      in_pack = in_pack || is_pack;
      size = is_pack ? pack.size : 1;
    } else if (bytes[3] == kStreamMap && in_pack) {
      StreamMap map;
      if (ReadProgramStreamMap(bytes, &map) == TQ_OK) {
        DescriptorGlobalInfo descriptors;
        *found = {.system_format = kFormatProgramStream};
        TakeMap(map, &descriptors, found);
        return true;
      }
      size = 1;
    }
    if (size >= bytes.size()) return false;
    bytes = bytes.subspan(size);
  }
}

}  // namespace tessel
