// Writes MPEG-2 program streams with a stream map, as recorders do. ffmpeg can't write such a map.
#pragma once

#include "base/media/system_time.h"
#include "support/byte_writer.h"

namespace tessel::test {

class ProgramStream {
 public:
  struct Settings {
    uint8_t video_type = 0x1B;  // stream_type: 0x1B H.264, 0x24 H.265, 0x10 MPEG-4, 0x02 MPEG-2
    uint8_t audio_type = 0;     // 0x90 G.711 A-law, 0x91 mu-law, 0x0F AAC, 0 for no sound
    // Whether the stream looks like those of our devices, with their descriptors in the map, numbered pack headers, and
    // marks on the first and last packet of each frame.
    bool our_device = false;
    uint32_t width = 352;
    uint32_t height = 288;
    uint32_t rate = 25;
    _TQ_SYSTEM_TIME_ start{2024, 5, 0, 17, 10, 20, 30, 0};  // when the first picture was taken
    size_t largest_packet = 5116;
    bool open_packets = false;  // packets with pictures have 0 as their length
    bool interlaced = false;
    uint32_t b_pictures = 0;          // number of B pictures after each P picture of legacy H.264
    uint32_t sound_bit_rate = 64000;  // stated in the descriptor, because decoders need it for G.726
    bool private_data = false;        // whether the map of a transport stream lists private data
  };
  explicit ProgramStream(const Settings& settings) : settings_(settings) {}

  void Video(ByteSpan frame, bool key, uint64_t stamp_90k, bool b_frame = false);
  void Audio(ByteSpan frame, uint64_t stamp_90k);
  void Private(uint8_t stream_id, ByteSpan data, uint64_t stamp_90k);  // `stream_id` is 0xBD or 0xBF
  void End() { out_.U32(0x000001B9); }

  const std::vector<uint8_t>& bytes() const { return out_.bytes; }

 private:
  void PackHeader(uint64_t clock_90k);
  void StreamMap();
  void Packets(uint8_t stream_id, ByteSpan payload, uint64_t stamp_90k, bool priority);

  const Settings settings_;
  ByteWriter out_;
  uint32_t frames_ = 0;
};

// The following declarations are also used for transport streams.

struct MapDescriptors {
  ByteWriter program, video, audio;
};
// Returns the descriptors for the map that precedes the key frame with this number.
MapDescriptors DescriptorsAt(const ProgramStream::Settings& settings, uint32_t frame);
BitWriter& Stamp(BitWriter& bits, uint64_t stamp);  // writes 33 bits in three parts, each followed by a marker bit
uint32_t MpegCrc(ByteSpan bytes);

}  // namespace tessel::test
