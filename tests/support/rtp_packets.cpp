#include "support/rtp_packets.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/bytes/annex_b.h"

namespace tessel::test {

static ByteWriter RtpHeader(uint8_t first, uint8_t payload_type, uint16_t sequence, uint32_t stamp) {
  ByteWriter packet;
  packet.U8(first).U8(payload_type).U16(sequence).U32(stamp).U32(0x7E55E1);
  return packet;
}

void RtpTrack::Add(ByteSpan payload, ByteSpan header) {
  packets_.push_back(RtpHeader(0x80, payload_type_, sequence_++, stamp_).Add(header).Add(payload).bytes);
}

// Sends a JPEG picture. Of its header, only the size, the sampling and the quantisation tables are sent (RFC 2435).
void RtpTrack::AddJpeg(ByteSpan picture) {
  ByteReader bytes(picture.subspan(2));
  ByteWriter form, steps;
  for (uint16_t marker = 0; marker != 0xFFDA && bytes.Ok();) {
    marker = bytes.U16();
    const ByteSpan segment = bytes.Take(bytes.U16() - 2);
    for (size_t at = 0; marker == 0xFFDB && at < segment.size(); at += 65) steps.Add(segment.subspan(at + 1, 64));
    if (marker != 0xFFC0) continue;
    form.U8(segment[7] == 0x22).U8(255).U8(LoadBe16(&segment[3]) / 8).U8(LoadBe16(&segment[1]) / 8);
  }
  const ByteSpan scan = bytes.Rest();
  for (size_t done = 0; done < scan.size(); done += largest_) {
    ByteWriter header;
    header.U32(static_cast<uint32_t>(done)).Add(form.bytes);
    if (done == 0) header.U32(static_cast<uint32_t>(steps.bytes.size())).Add(steps.bytes);
    Add(scan.subspan(done, std::min(largest_, scan.size() - done)), header.bytes);
  }
}

std::vector<std::vector<uint8_t>> RtpTrack::Packets(ByteSpan frame, uint32_t stamp) {
  stamp_ = stamp;
  const bool hevc = codec_ == kCodecH265;
  if (hevc || codec_ == kCodecH264 || codec_ == kCodecSvac) {
    for (size_t at = FindNal(frame); at != kNoStartCode;) {
      const size_t next = FindNal(frame, at);
      size_t end = next == kNoStartCode ? frame.size() : next - 3;
      if (next != kNoStartCode && frame[end - 1] == 0) --end;  // a 4-byte start code
      const ByteSpan unit = frame.subspan(at, end - at);
      at = next;
      if (unit.size() <= largest_) {
        Add(unit);
        continue;
      }
      const size_t header = hevc ? 2 : 1;
      for (size_t done = header; done < unit.size();) {
        const size_t size = std::min(largest_, unit.size() - done);
        const uint8_t marks = (done == header ? 0x80 : 0) | (done + size == unit.size() ? 0x40 : 0);
        if (hevc) {
          Add(unit.subspan(done, size),
              std::array<uint8_t, 3>{static_cast<uint8_t>((unit[0] & 0x81) | 49 << 1), unit[1],
                                     static_cast<uint8_t>(marks | HevcNalType(unit[0]))});
        } else {
          Add(unit.subspan(done, size), std::array<uint8_t, 2>{static_cast<uint8_t>((unit[0] & 0xE0) | 28),
                                                               static_cast<uint8_t>(marks | AvcNalType(unit[0]))});
        }
        done += size;
      }
    }
  } else if (codec_ == kCodecMpeg2) {
    for (size_t done = 0; done < frame.size(); done += largest_) {
      Add(frame.subspan(done, std::min(largest_, frame.size() - done)), std::array<uint8_t, 4>{});  // RFC 2250, 3.4
    }
  } else if (codec_ == kCodecMjpeg) {
    AddJpeg(frame);
  } else if (codec_ == kCodecAac) {
    const size_t size = frame.size() << 3;
    Add(frame, std::array<uint8_t, 4>{0, 16, static_cast<uint8_t>(size >> 8), static_cast<uint8_t>(size)});
  } else if (codec_ == kCodecMpegAudio) {
    Add(frame, std::array<uint8_t, 4>{});
  } else {
    for (size_t done = 0; done < frame.size(); done += largest_) {
      Add(frame.subspan(done, std::min(largest_, frame.size() - done)));
    }
  }
  packets_.back()[1] |= 0x80;  // the last packet of the frame
  return std::exchange(packets_, {});
}

std::vector<uint8_t> RtpTrack::PrivatePacket(uint16_t kind, ByteSpan data, uint32_t stamp, bool last) {
  const size_t words = (data.size() + 3) / 4;
  ByteWriter packet = RtpHeader(0x90, last ? 0xF0 : 0x70, sequence_++, stamp);
  packet.U16(kind).U16(static_cast<uint32_t>(words)).Add(data).Fill(4 * words - data.size(), 0);
  return packet.bytes;
}

}  // namespace tessel::test
