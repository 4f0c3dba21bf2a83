#include "core/media/ts_packets.h"
#include "core/media/ts_tables.h"
#include "source/probe/container_probes.h"
#include "source/stream_types.h"

namespace tessel {
namespace {

MediaHeader Describe(SystemFormat format, const StreamMap& map) {
  MediaHeader header{.system_format = format};
  DescriptorGlobalInfo program;
  DescriptorTrackInfo track;
  ReadMakerDescriptors(map.descriptors, &program, &track);
  for (const StreamEntry& stream : map.streams) {
    if (const CodecId codec = VideoCodecOf(stream.type)) header.video_codec = codec;
    if (const CodecId codec = AudioCodecOf(stream.type)) header.audio_codec = codec;
    ReadMakerDescriptors(stream.descriptors, &program, &track);
  }
  if (program.maker) {
    header.channels = track.channels;
    header.bits_per_sample = 16;
    header.sample_rate = track.sample_rate;
    header.bit_rate = track.bit_rate;
  }
  return header;
}

}  // namespace

bool ProbeTransportStream(ByteSpan bytes, MediaHeader* found) {
  ProgramEntry program{};
  while (bytes.size() >= kTsPacketSize) {
    TsPacket packet;
    if (ReadTsPacket(bytes, &packet) != TQ_OK) {
      const void* sync = std::memchr(&bytes[1], kTsSyncByte, bytes.size() - 1);
      if (!sync) return false;
      bytes = bytes.subspan(static_cast<size_t>(static_cast<const uint8_t*>(sync) - bytes.data()));
      continue;
    }
    ProgramTable programs;
    StreamMap map;
    if (packet.pid == 0) {
      if (ReadProgramTable(SectionOf(packet), &programs) == TQ_OK && programs.programs.size() > 0) {
        program = programs.programs[programs.programs.size() - 1];
      }
    } else if (packet.pid == program.map_pid && ReadTransportStreamMap(SectionOf(packet), &map) == TQ_OK &&
               map.program == program.program) {
      *found = Describe(kFormatTransportStream, map);
      return true;
    }
    bytes = bytes.subspan(kTsPacketSize);
  }
  return false;
}

bool ProbeProgramStream(ByteSpan bytes, MediaHeader* found) {
  constexpr uint8_t kPackHeader = 0xBA, kStreamMap = 0xBC;
  bool in_pack = false;  // a map counts only behind a pack header
  for (;;) {
    bytes = bytes.subspan(FindPsStartCode(bytes, kPackHeader));
    if (bytes.size() < 6) return false;
    size_t size = size_t{6} + LoadBe16(&bytes[4]);
    ResultCode result = TQ_OK;
    PackHeader pack;
    StreamMap map;
    if (bytes[3] == kPackHeader) {
      result = ReadPackHeader(bytes, &pack);
      size = pack.size;
      in_pack = in_pack || result == TQ_OK;
    } else if (bytes[3] == kStreamMap && in_pack) {
      result = ReadProgramStreamMap(bytes, &map);
      if (result == TQ_OK) {
        *found = Describe(kFormatProgramStream, map);
        return true;
      }
    }
    if (result != TQ_OK) size = 1;
    if (size >= bytes.size()) return false;
    bytes = bytes.subspan(size);
  }
}

}  // namespace tessel
