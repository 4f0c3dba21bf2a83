// Makes RTP streams for the splitter, from packets that ffmpeg sends or a test writes.
#pragma once

#include <string>
#include <vector>

#include "base/bytes/annex_b.h"
#include "format/media_header.h"
#include "support/byte_writer.h"
#include "support/media_files.h"

namespace tessel::test {

using Packets = std::vector<std::vector<uint8_t>>;

// Returns the packets that ffmpeg sends for a file. `options` name the codecs and the payload type.
inline Packets FfmpegRtp(const std::filesystem::path& file, const std::string& options) {
  constexpr uint32_t kSender = 0x5A17C0DE;
  const std::vector<uint8_t> bytes =
      ReadAll(MakeFile("ffmpeg -nostdin -y -v error -i " + Quoted(file) + " -packetsize 1400 " + options + " -ssrc " +
                           std::to_string(kSender) + " -seq 65530 -f rtp {out} > /dev/null",
                       "rtp"));
  // The packets in the file are not separated. One begins wherever the sender's id is at the right offset, which is a
  // different one in reports (type 200).
  const auto begins = [&](size_t at) {
    if (at + 12 > bytes.size() || bytes[at] != 0x80) return false;
    return bytes[at + 1] == 200 ? LoadBe32(&bytes[at + 4]) == kSender : LoadBe32(&bytes[at + 8]) == kSender;
  };
  Packets packets;
  for (size_t begin = 0, end = 0; begin < bytes.size(); begin = end) {
    for (end = begin + 12; end < bytes.size() && !begins(end);) ++end;
    packets.emplace_back(bytes.begin() + static_cast<ptrdiff_t>(begin), bytes.begin() + static_cast<ptrdiff_t>(end));
  }
  return packets;
}

// Returns the stream that the stream source stores: the media header, followed by the packets, each after its length.
inline std::vector<uint8_t> Blocks(uint32_t video_codec, uint32_t audio_codec, const Packets& packets,
                                   uint32_t sample_rate = 8000) {
  MediaHeader header{.system_format = kFormatRtp, .video_codec = video_codec, .audio_codec = audio_codec};
  header.channels = 1;
  header.sample_rate = sample_rate;
  ByteWriter stream;
  stream.L32(kMediaHeaderSize).Add(WriteMediaHeader(header));
  for (const std::vector<uint8_t>& packet : packets) stream.L32(static_cast<uint32_t>(packet.size())).Add(packet);
  return stream.bytes;
}

// Puts a start code of four bytes before each NAL unit, whatever the encoder wrote, because RTP carries no start codes.
// Also removes trailing zeros. ffmpeg sends one after H.265 frames, although it belongs to the next start code.
inline std::vector<uint8_t> WithLongStartCodes(ByteSpan frame) {
  ByteWriter out;
  for (size_t at = FindNal(frame); at != kNoStartCode;) {
    const size_t next = FindNal(frame, at);
    size_t end = next == kNoStartCode ? frame.size() : next - 3;
    while (end > at && frame[end - 1] == 0) --end;
    out.U32(1).Add(frame.subspan(at, end - at));
    at = next;
  }
  return out.bytes;
}

}  // namespace tessel::test
