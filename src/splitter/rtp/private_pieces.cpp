#include "splitter/rtp/private_pieces.h"

#include "splitter/private_data.h"

namespace tessel {
namespace {

constexpr uint8_t kPayloadType = 112;
constexpr uint32_t kDescriptors = 1;  // nothing else; watermarks may have some in front of them

// Reads the descriptors and gives what follows them.
ByteSpan ReadDescriptors(ByteSpan elements, DescriptorGlobalInfo* program, DescriptorTrackInfo* video,
                         DescriptorTrackInfo* audio) {
  ByteReader list(elements);
  while (list.Left() >= 2 && list.Rest()[0] >= 0x40 && list.Rest()[0] <= 0x45) {
    const uint8_t tag = list.U8();
    const ByteSpan body = list.Take(list.U8());
    if (list.Ok()) ReadMakerDescriptor(tag, body, program, video, audio);
  }
  return list.Rest();
}

}  // namespace

bool PrivatePieces::Takes(const RtpPacket& packet) {
  return packet.payload_type == kPayloadType && packet.extension_kind != 0 && packet.payload.empty();
}

PrivatePiece PrivatePieces::Take(const RtpPacket& packet, DescriptorGlobalInfo* program, DescriptorTrackInfo* video,
                                 DescriptorTrackInfo* audio) {
  ByteSpan data = packet.extension;
  if (packet.extension_kind == kDescriptors || packet.extension_kind == kPrivateWatermark) {
    data = ReadDescriptors(data, program, video, audio);
    constexpr size_t kShortest = 12;  // less only fills the last word
    if (packet.extension_kind == kDescriptors || data.size() < kShortest) data = {};
  }
  const PrivatePiece piece = data.empty() ? PrivatePiece() : Gather(packet, data);
  next_ = packet.sequence + 1;
  return piece;
}

PrivatePiece PrivatePieces::Gather(const RtpPacket& packet, ByteSpan data) {
  Gathered& gathered = gathered_[packet.extension_kind == kPrivateRecord13];
  if (gathered.open && packet.sequence != next_) {
    gathered.damaged = true;
    gathered.open = packet.stamp == gathered.stamp;  // or the lost packet was its last one
  }
  if (!gathered.open || gathered.sub_type != packet.extension_kind) {
    gathered.bytes.Clear();
    gathered.sub_type = packet.extension_kind;
    gathered.damaged = false;
  } else {
    constexpr size_t kRepeatedHeader = 8;
    data = data.subspan(std::min(kRepeatedHeader, data.size()));
  }
  gathered.open = !packet.marker;
  gathered.stamp = packet.stamp;
  if (!gathered.bytes.Append(data)) gathered.damaged = true;
  if (gathered.open || gathered.damaged) return {};
  return {gathered.sub_type, gathered.bytes.bytes()};
}

void PrivatePieces::Reset() {
  for (Gathered& gathered : gathered_) gathered.open = false;
}

}  // namespace tessel
