// Writes MPEG-2 transport streams that ffmpeg can't write: with any stream type, and one PES packet for each unit.
#pragma once

#include "support/program_stream.h"

namespace tessel::test {

class TransportStream {
 public:
  using Settings = ProgramStream::Settings;
  explicit TransportStream(const Settings& settings) : settings_(settings) {}

  void Video(ByteSpan frame, bool key, uint64_t stamp_90k, bool b_frame = false);
  void Audio(ByteSpan frame, uint64_t stamp_90k) { Pes(kAudioPid, 0xC0, frame, stamp_90k); }
  void Private(uint8_t stream_id, ByteSpan data, uint64_t stamp_90k);

  const std::vector<uint8_t>& bytes() const { return out_.bytes; }

 private:
  enum Pid : uint16_t { kAssociationPid = 0, kMapPid = 0x20, kVideoPid, kAudioPid, kPrivatePid, kPids };

  void Section(Pid pid, uint8_t table, ByteSpan body);
  void Tables();
  void Pes(Pid pid, uint8_t stream_id, ByteSpan payload, uint64_t stamp_90k, bool priority = true);
  void Packets(Pid pid, ByteSpan unit);

  const Settings settings_;
  ByteWriter out_;
  uint32_t frames_ = 0;
  uint8_t counters_[kPids] = {};
};

}  // namespace tessel::test
