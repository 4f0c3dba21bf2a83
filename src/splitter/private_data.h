// Handles the private packets in our devices' streams: data for the private-data decoder or the application, encrypted
// texts and watermarks. RTP carries the same packets as program and transport streams, but with shorter headers.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

#include "base/media/frame_info.h"
#include "base/media/private_types.h"
#include "base/media/stage_owner.h"
#include "format/frame_buffer.h"
#include "format/mpeg2/packets.h"
#include "splitter/watermark.h"

namespace tessel {

// The size of a packet's header in bytes. Program and transport streams put the sub-type and the length before the 8
// bytes that RTP also has.
enum class PrivateHeader : uint32_t { kRtp = 8, kProgramStream = 12 };

// Converts a unit back to a private packet. Returns an empty packet for data that isn't recorded.
std::vector<uint8_t> WritePrivatePacket(const PrivateFrameInfo& info, ByteSpan data);

struct PrivatePacket {
  uint32_t sub_type = 0;
  std::span<uint8_t> bytes;  // the whole packet; protected data is decrypted in place
  uint32_t stamp_ms = 0;     // since the first picture
};

class PrivateData {
 public:
  PrivateData(IStageOwner& owner, uint32_t channel, PrivateHeader header)
      : owner_(owner), channel_(static_cast<int32_t>(channel)), header_(static_cast<size_t>(header)) {}

  // Handles one packet. `unit` receives the data for the decoder, and `info` describes it. The data is in the packet or
  // in this object, and valid until the next call. `unit` is empty if there is nothing for the decoder.
  ResultCode Take(const PrivatePacket& packet, ByteSpan* unit, PrivateFrameInfo* info);

  Watermark& watermark() { return watermark_; }

  void GetExtraInfo(uint8_t* twelve_bytes) const;  // thread-safe

 private:
  ResultCode OnWatermarkData(const PrivatePacket& packet, ByteSpan* unit);
  void TakeVehicleData(const PrivatePacket& packet);
  ResultCode TakeSegment(const PrivatePacket& packet, ByteSpan* unit);
  bool IsWanted(uint32_t sub_type);
  void SendAddition(uint32_t type, uint32_t stamp_ms, ByteSpan data);

  bool IsRtp() const { return header_ == static_cast<size_t>(PrivateHeader::kRtp); }
  ByteSpan Fields(const PrivatePacket& packet) const;
  std::span<uint8_t> DataOf(const PrivatePacket& packet) const { return packet.bytes.subspan(header_); }

  IStageOwner& owner_;
  const int32_t channel_;
  const size_t header_;
  Watermark watermark_;

  FrameBuffer segments_;
  uint32_t next_segment_ = 0;

  // Guards the members below. Only the lock of the settings is taken under it.
  mutable std::mutex vehicle_mutex_;
  uint32_t vehicle_count_ = 0;
  std::array<uint8_t, 12> extra_info_{};
};

}  // namespace tessel
