#include "splitter/rtp/private_pieces.h"

#include <algorithm>

#include "splitter/private_data.h"

namespace tessel {
namespace {

constexpr uint8_t kPayloadType = 112;
constexpr uint32_t kDescriptors = 1;  // nothing else; watermarks may have some in front of them
constexpr size_t kLongestPiece = 2u << 20;

// Vehicle data, for one, doesn't travel this way.
bool IsData(uint32_t kind) {
  constexpr PrivateType kKinds[] = {kPrivateWatermark, kPrivateAnalysis3,   kPrivateAnalysis4, kPrivateAnalysis5,
                                    kPrivateOemText,   kPrivateBitmap,      kPrivateAddition9, kPrivateRecord11,
                                    kPrivateBlock12,   kPrivateRecord13,    kPrivateBlock14,   kPrivateSegments,
                                    kPrivateBlock258,  kPrivateAddition259, kPrivateBlock260,  kPrivateBlock2049};
  return std::ranges::find(kKinds, kind) != std::end(kKinds);
}

// Reads the descriptors and gives what follows them.
ByteSpan ReadDescriptors(ByteSpan elements, DescriptorGlobalInfo* program, DescriptorTrackInfo* video,
                         DescriptorTrackInfo* audio) {
  constexpr uint8_t kFirstTag = 0x40, kLastTag = 0x45;
  ByteReader list(elements);
  while (list.Left() >= 2 && list.Rest()[0] >= kFirstTag && list.Rest()[0] <= kLastTag) {
    const uint8_t tag = list.U8();
    const ByteSpan body = list.Take(list.U8());
    if (list.Ok()) ReadDeviceDescriptor(tag, body, program, video, audio);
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
    if (data.size() < kShortest) data = {};
  }
  const PrivatePiece piece = IsData(packet.extension_kind) && !data.empty() ? Gather(packet, data) : PrivatePiece();
  last_sequence_ = packet.sequence;
  return piece;
}

PrivatePiece PrivatePieces::Gather(const RtpPacket& packet, ByteSpan data) {
  Gathered& gathered = gathered_[packet.extension_kind == kPrivateRecord13];
  const bool lost = static_cast<uint16_t>(packet.sequence - last_sequence_) > 1;
  if (gathered.open && lost) {
    gathered.damaged = true;
    gathered.open = packet.stamp == gathered.stamp;  // or the lost packet was its last one
  }
  if (!gathered.open || gathered.sub_type != packet.extension_kind) {
    gathered.bytes.Clear();
    gathered.sub_type = packet.extension_kind;
    gathered.damaged = false;
  } else if (gathered.sub_type != kPrivateWatermark) {
    constexpr size_t kRepeatedHeader = 8;
    if (data.size() < kRepeatedHeader) gathered.damaged = true;
    data = data.subspan(std::min(kRepeatedHeader, data.size()));
  }
  gathered.open = !packet.marker;
  gathered.stamp = packet.stamp;
  if (gathered.bytes.size() + data.size() > kLongestPiece || !gathered.bytes.Append(data)) gathered.damaged = true;
  if (gathered.open || gathered.damaged) return {};
  return {gathered.sub_type, &gathered.bytes};
}

void PrivatePieces::Reset() {
  for (Gathered& gathered : gathered_) gathered.open = false;
}

}  // namespace tessel
