#include "splitter/mpeg2/program_stream_packer.h"

#include <algorithm>

#include "splitter/crc32.h"

namespace tessel {
namespace {

// Collects big-endian fields of any number of bits.
class Writer {
 public:
  explicit Writer(std::vector<uint8_t>* out) : out_(*out) {}

  Writer& Bits(int count, uint64_t value) {
    for (int bit = count - 1; bit >= 0; --bit) {
      held_ = static_cast<uint8_t>(held_ << 1 | (value >> bit & 1));
      if (++held_bits_ == 8) {
        out_.push_back(held_);
        held_bits_ = 0;
      }
    }
    return *this;
  }
  Writer& U8(uint32_t value) { return Bits(8, value); }
  Writer& U16(uint32_t value) { return Bits(16, value); }
  Writer& U32(uint32_t value) { return Bits(32, value); }
  Writer& Bytes(ByteSpan bytes) {
    out_.insert(out_.end(), bytes.begin(), bytes.end());
    return *this;
  }
  Writer& Fill(size_t count) {
    out_.insert(out_.end(), count, 0xFF);
    return *this;
  }
  // A 16-bit length that is known once everything behind it is written.
  size_t BeginLength() {
    U16(0);
    return out_.size();
  }
  void EndLength(size_t begin, size_t more = 0) {
    StoreBe16(&out_[begin - 2], static_cast<uint32_t>(out_.size() - begin + more));
  }

 private:
  std::vector<uint8_t>& out_;
  uint8_t held_ = 0;
  int held_bits_ = 0;
};

uint32_t YearBits(uint16_t year) { return year >= 2000 ? year - 2000u : 0; }

void WriteTimeDescriptor(Writer& w, const PsMuxParam& param, const PsMuxFrame& frame) {
  const _TQ_SYSTEM_TIME_& t = frame.time;
  w.U8(0x40).U8(14).U16(frame.mark).U8(1).U8(0).U8(YearBits(t.year));
  w.Bits(4, t.month).Bits(5, t.day).Bits(5, t.hour).Bits(6, t.minute).Bits(6, t.second);
  w.Bits(1, 1).Bits(10, t.milliseconds).Bits(3, param.time_value);
  w.U8(frame.mark_value).Fill(3);
}

void WriteVideoDescriptor(Writer& w, const PsMuxParam& param) {
  const auto& v = param.video;
  w.U8(0x42).U8(14).U16(v.mark).Bits(7, YearBits(v.date.year)).Bits(4, v.date.month).Bits(5, v.date.day);
  w.U16(v.width).U16(v.height).Bits(1, v.interlaced).Bits(2, v.b_pictures).Bits(5, v.flags);
  w.U8(0).U8(0xFF).Bits(23, v.frame_period_90k).Bits(1, 1);
}

void WriteRegionDescriptor(Writer& w, const PsMuxParam& param) {
  w.U8(0x44).U8(10).U16(param.region.x).Bits(1, 1).Bits(15, param.region.y);
  w.U16(param.region.width).U16(param.region.height).Fill(2);
}

// AVC timing and HRD descriptor: fields tick at twice the frame rate.
void WriteTimingDescriptor(Writer& w, const PsMuxParam& param) {
  const uint32_t period = param.video.frame_period_90k ? param.video.frame_period_90k : 3600;
  w.U8(0x2A).U8(10).U8(0x7F).U8(0xFF).U32(period / 2).U8(0x1F);
  w.U8(0xFE).U8(param.video.width / 8).U8(param.video.height / 8);
}

void WriteAudioDescriptor(Writer& w, const PsMuxParam& param) {
  const auto& a = param.audio;
  w.U8(0x43).U8(10).U16(a.mark).U8(0xFE | (a.channels > 1));
  w.Bits(22, a.sample_rate).Bits(2, 3).Bits(22, a.bit_rate).Bits(2, 3).U8(0xFF);
}

constexpr uint8_t kVideoId = 0xE0, kAudioId = 0xC0, kPrivateId = 0xBD, kPrivate2Id = 0xBF;

uint8_t StreamIdOf(PsMuxKind kind) {
  return kind == PsMuxKind::kAudio ? kAudioId : kind == PsMuxKind::kPrivate ? kPrivateId : kVideoId;
}

// Long private data comes as a packet of its own kind, whose 12-byte header is repeated in every PES packet with the
// length there and the number of the piece.
constexpr size_t kSegmentHeader = 12;
bool IsSegmented(const PsMuxFrame& frame) {
  return frame.kind == PsMuxKind::kPrivate && frame.data.size() >= kSegmentHeader && frame.data[0] == 1 &&
         frame.data[1] == 1;
}

}  // namespace

ResultCode ProgramStreamPacker::SetParam(const PsMuxParam& param) {
  constexpr uint32_t kSmallest = 128, kLargest = 65496;
  if (param.largest_packet < kSmallest) return TQ_ERR_PARAM;
  param_ = param;
  packet_size_ = std::min(param.largest_packet, kLargest) / 4 * 4 - kSegmentHeader;
  return TQ_OK;
}

void ProgramStreamPacker::PackFrame(const PsMuxFrame& frame, std::vector<uint8_t>* out) {
  out->reserve(out->size() + frame.data.size() + frame.data.size() / packet_size_ * 32 + 256);
  if (frame.first_piece) {
    const bool video = frame.kind < PsMuxKind::kAudio;
    const bool reference = frame.kind == PsMuxKind::kVideoKey || frame.kind == PsMuxKind::kVideoP;
    if (frame.system_header || (video && frame.kind != PsMuxKind::kVideoB)) WritePackHeader(frame, out);
    if (param_.pack_every_frame && !reference) WritePackHeader(frame, out);
    if (frame.system_header) WriteStreamMap(frame, out);
  }
  WritePackets(frame, out);
}

void ProgramStreamPacker::WritePackHeader(const PsMuxFrame& frame, std::vector<uint8_t>* out) const {
  Writer w(out);
  const uint64_t clock = uint64_t{frame.clock_45k} * 2;
  const uint32_t rate = param_.mux_rate / 50 + 1;
  w.U32(0x000001BA).Bits(2, 1);
  w.Bits(3, clock >> 30).Bits(1, 1).Bits(15, clock >> 15).Bits(1, 1).Bits(15, clock).Bits(1, 1);
  w.Bits(9, 0).Bits(1, 1).Bits(22, rate).Bits(2, 3);
  w.U8(0xFE).Fill(2).U32(param_.frame_marks ? frame.frame_number : 0xFFFFFFFF);
  if (!frame.system_header) return;

  w.U32(0x000001BB).U16(18).Bits(1, 1).Bits(22, rate).Bits(1, 1);
  w.U8(0x04).U8(0xE1).U8(0x7F);
  for (const uint8_t id : {kVideoId, kAudioId, kPrivateId, kPrivate2Id}) {
    w.U8(id).U16(id == kAudioId ? 0xC008 : 0xE080);  // buffers of 1 KiB and 128 KiB
  }
}

void ProgramStreamPacker::WriteStreamMap(const PsMuxFrame& frame, std::vector<uint8_t>* out) {
  const size_t start = out->size();
  const auto writes = [this](PsMuxDescriptor descriptor) { return (param_.descriptors & descriptor) != 0; };
  Writer w(out);
  w.U32(0x000001BC);
  const size_t map = w.BeginLength();
  w.U8(0xE0 | map_version_).U8(0xFF);
  map_version_ = (map_version_ + 1) & 0x1F;

  const size_t program = w.BeginLength();
  if (writes(kWriteTime)) WriteTimeDescriptor(w, param_, frame);
  if (writes(kWriteStreamId)) w.U8(0x41).U8(18).U8('Z').U8('O').Bytes(param_.stream_id);
  w.EndLength(program);

  const size_t streams = w.BeginLength();
  if (param_.video_type) {
    w.U8(param_.video_type).U8(kVideoId);
    const size_t video = w.BeginLength();
    if (writes(kWriteVideo)) WriteVideoDescriptor(w, param_);
    if (writes(kWriteRegion)) WriteRegionDescriptor(w, param_);
    if (writes(kWriteTiming)) WriteTimingDescriptor(w, param_);
    w.EndLength(video);
  }
  if (param_.audio_type) {
    w.U8(param_.audio_type).U8(kAudioId);
    const size_t audio = w.BeginLength();
    if (writes(kWriteAudio)) WriteAudioDescriptor(w, param_);
    w.EndLength(audio);
  }
  if (param_.private_type) w.U8(param_.private_type).U8(kPrivateId).U16(0);
  w.EndLength(streams);

  constexpr size_t kCrc = 4;
  w.EndLength(map, kCrc);
  w.U32(Crc32Mpeg(ByteSpan(*out).subspan(start)));
}

void ProgramStreamPacker::WritePackets(const PsMuxFrame& frame, std::vector<uint8_t>* out) const {
  const bool segmented = IsSegmented(frame);
  std::array<uint8_t, kSegmentHeader> segment{};
  if (segmented) std::copy_n(frame.data.begin(), kSegmentHeader, segment.begin());

  ByteSpan left = frame.data;
  for (bool first = true; !left.empty(); first = false) {
    const uint32_t stamp_size = first && frame.first_piece ? 5 : 0;
    // Every packet is a multiple of 4 long, by 2 to 5 bytes of stuffing; the last of them carries the frame marks.
    const size_t whole = left.size() + stamp_size + 11;
    const uint32_t stuffing = whole % 4 ? 6 - whole % 4 : 2;
    size_t payload = whole > packet_size_ ? packet_size_ - 9 - stamp_size - stuffing : left.size();
    if (segmented) payload = std::max<size_t>(payload / 4 * 4, std::min<size_t>(payload, 4));
    const bool last = payload == left.size();
    const size_t repeated = segmented && !first ? kSegmentHeader : 0;

    uint8_t marks = 0xFF;
    if (first && frame.first_piece) marks &= 0xFD;
    if (last && frame.last_piece) marks &= 0xFA;

    Writer w(out);
    w.Bits(24, 1).U8(StreamIdOf(frame.kind));
    w.U16(static_cast<uint32_t>(payload + repeated + stamp_size + stuffing + 3));
    w.Bits(2, 2).Bits(2, frame.scrambling).Bits(1, frame.kind != PsMuxKind::kVideoB);
    w.Bits(1, first && frame.first_piece).Bits(2, 0);
    w.U8(stamp_size ? 0x80 : 0).U8(stamp_size + stuffing);
    if (stamp_size) {
      const uint64_t stamp = uint64_t{frame.stamp_45k} * 2;
      w.Bits(4, 2).Bits(3, stamp >> 30).Bits(1, 1).Bits(15, stamp >> 15).Bits(1, 1).Bits(15, stamp).Bits(1, 1);
    }
    w.Fill(stuffing - 1).U8(param_.frame_marks ? marks : 0xFF);

    if (segmented) {
      StoreBe16(&segment[2], static_cast<uint32_t>(first ? (payload - 4) / 4 : (payload + 8) / 4));
      segment[7] = static_cast<uint8_t>(frame.data.size() / packet_size_ + 1);
      segment[8] = first ? 0 : segment[8] + 1;
      w.Bytes(segment).Bytes(first ? left.subspan(kSegmentHeader, payload - kSegmentHeader) : left.first(payload));
    } else {
      w.Bytes(left.first(payload));
    }
    left = left.subspan(payload);
  }
}

}  // namespace tessel
