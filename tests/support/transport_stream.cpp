#include "support/transport_stream.h"

#include <algorithm>

namespace tessel::test {
namespace {

constexpr uint32_t kPayloadSize = 184;

uint32_t SizeOf(const ByteWriter& part) { return static_cast<uint32_t>(part.bytes.size()); }

}  // namespace

void TransportStream::Packets(Pid pid, ByteSpan unit) {
  for (size_t at = 0; at < unit.size(); at += kPayloadSize) {
    const ByteSpan payload = unit.subspan(at, std::min<size_t>(kPayloadSize, unit.size() - at));
    const auto free = static_cast<uint32_t>(kPayloadSize - payload.size());  // filled by an adaptation field
    out_.U8(0x47).U16((at == 0) << 14 | pid).U8((free > 0 ? 0x30 : 0x10) | counters_[pid]++ % 16);
    if (free > 0) out_.U8(free - 1);
    if (free > 1) out_.U8(0).Fill(free - 2, 0xFF);
    out_.Add(payload);
  }
}

void TransportStream::Section(Pid pid, uint8_t table, ByteSpan body) {
  ByteWriter section;
  section.U8(table).U16(0xB000 | static_cast<uint32_t>(5 + body.size() + 4)).U16(1).U8(0xC1).U16(0).Add(body);
  ByteWriter unit;
  unit.U8(0).Add(section.bytes).U32(MpegCrc(section.bytes));
  Packets(pid, unit.Fill(kPayloadSize - SizeOf(unit), 0xFF).bytes);
}

void TransportStream::Tables() {
  Section(kAssociationPid, 0, ByteWriter().U16(1).U16(0xE000 | kMapPid).bytes);
  const auto [program, video, audio] = DescriptorsAt(settings_, frames_);
  ByteWriter map;
  const auto list = [&](Pid pid, const ByteWriter& descriptors) {
    map.U16(0xE000 | pid).U16(0xF000 | SizeOf(descriptors)).Add(descriptors.bytes);
  };
  list(kVideoPid, program);  // PCR_PID, then the descriptors of the program
  map.U8(settings_.video_type);
  list(kVideoPid, video);
  if (settings_.audio_type != 0) {
    map.U8(settings_.audio_type);
    list(kAudioPid, audio);
  }
  if (settings_.private_data) {
    map.U8(0xBD);
    list(kPrivatePid, {});
  }
  Section(kMapPid, 2, map.bytes);
}

void TransportStream::Pes(Pid pid, uint8_t stream_id, ByteSpan payload, uint64_t stamp_90k, bool priority) {
  const size_t length = 3 + 5 + payload.size();
  BitWriter stamp;
  ByteWriter pes;
  // A length of 0 means that the packet ends where the next one begins.
  pes.U24(1).U8(stream_id).U16(pid == kVideoPid ? 0 : static_cast<uint32_t>(length));
  pes.U8(priority ? 0x8C : 0x84).U8(0x80).U8(5).Add(Stamp(stamp.Bits(2, 4), stamp_90k).bytes);
  Packets(pid, pes.Add(payload).bytes);
}

void TransportStream::Video(ByteSpan frame, bool key, uint64_t stamp_90k, bool b_frame) {
  if (key) Tables();
  Pes(kVideoPid, 0xE0, frame, stamp_90k, !b_frame);
  ++frames_;
}

void TransportStream::Private(uint8_t stream_id, ByteSpan data, uint64_t stamp_90k) {
  if (out_.bytes.empty()) Tables();
  Pes(kPrivatePid, stream_id, data, stamp_90k);
}

}  // namespace tessel::test
