#include "support/mpeg4_writer.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "codec/mpeg4/mpeg4_tables.h"

namespace tessel::test {
namespace {

constexpr int kTickBits = 5;

void Spell(BitWriter& bits, std::string_view text) {
  for (const char bit : text) {
    if (bit != ' ') bits.Bits(bit == '1', 1);
  }
}

// Writes the stuffing: a 0, then ones up to the end of the byte.
BitWriter& Stuff(BitWriter& bits) {
  for (bits.Bits(0, 1); !bits.Aligned();) bits.Bits(1, 1);
  return bits;
}

}  // namespace

std::vector<uint8_t> Mpeg4Layer::Header() const {
  BitWriter bits;
  bits.Bits(0x100, 32).Bits(0x120, 32);
  Spell(bits, "0 00010001 0 0001 0 00 1");  // Advanced Simple profile, square samples, rectangular shape
  bits.Bits(30, 16)
      .Bits(0b101, 3)
      .Bits(width, 13)
      .Bits(1, 1)
      .Bits(height, 13)
      .Bits(1, 1)
      .Bits(interlaced, 1)
      .Bits(1, 1);
  Spell(bits, tools);
  return Stuff(bits).bytes;
}

Mpeg4Vop::Mpeg4Vop(const Mpeg4VopHeader& header, const Mpeg4Layer& layer) : header_(header), layer_(layer) {
  bits_.Bits(0x1B6, 32).Bits(std::string_view("IPBS").find(header.type), 2);
  Time();
  bits_.Bits(header.coded, 1);
  if (!header.coded) return;
  if (header.type == 'P') Code("0");
  bits_.Bits(header.intra_dc_vlc_thr, 3).Bits(0, layer.interlaced ? 2 : 0).Bits(header.qp, 5);
  Code(header.type == 'P' ? "001" : header.type == 'B' ? "001 001" : "");
}

void Mpeg4Vop::Time() { bits_.Bits(0b01, 2).Bits(header_.tick, kTickBits).Bits(1, 1); }

Mpeg4Vop& Mpeg4Vop::Code(std::string_view bits) {
  Spell(bits_, bits);
  return *this;
}

Mpeg4Vop& Mpeg4Vop::Packet(int first_mb, bool extension) {
  const unsigned last_mb = (layer_.width + 15) / 16 * ((layer_.height + 15) / 16) - 1;
  Stuff(bits_).Bits(1, header_.type == 'B' ? 18 : 17).Bits(first_mb, std::bit_width(last_mb));
  bits_.Bits(header_.qp, 5).Bits(extension, 1);
  if (!extension) return *this;
  Time();
  return Code(header_.type == 'I' ? "00 000" : header_.type == 'P' ? "01 000 001" : "10 000 001 001");
}

void Mpeg4Vop::Dc(int difference, bool luma) {
  const int size = std::bit_width(static_cast<unsigned>(std::abs(difference)));
  Code((luma ? kMpeg4DcSizeLumaWords : kMpeg4DcSizeChromaWords)[size].bits);
  bits_.Bits(difference < 0 ? difference - 1 : difference, size);
}

Mpeg4Vop& Mpeg4Vop::Flat(int luma, int cb, int cr) {
  Code(layer_.interlaced ? "1 0 0011 0" : "1 0 0011");
  for (const int difference : {luma - 128, 0, 0, 0}) Dc(difference, true);
  for (const int sample : {cb, cr}) Dc(sample - 128, false);
  return *this;
}

std::vector<uint8_t> Mpeg4Vop::Bytes() const {
  BitWriter bits = bits_;
  return Stuff(bits).bytes;
}

CodedVideo Mpeg4WithWatermark(std::string_view block, int frames) {
  constexpr int kColumns = 11, kRows = 9, kLuma = 256 * kColumns * kRows;
  const Mpeg4Layer layer = {16 * kColumns, 16 * kRows};
  const auto chroma = [&](size_t bit) { return 128 + (bit / 8 < block.size() ? block[bit / 8] >> bit % 8 & 1 : 0); };
  CodedVideo video = {.codec = kCodecMpeg4, .width = 16 * kColumns, .height = 16 * kRows};
  for (int frame = 0; frame < frames; ++frame) {
    Mpeg4Vop vop({.tick = frame % 30}, layer);
    for (int mb = 0; mb < kColumns * kRows; ++mb) {
      (mb > 0 ? vop.Packet(mb) : vop).Flat(GreyOf(frame), chroma(2 * mb), chroma(2 * mb + 1));
    }
    ByteWriter unit;
    if (frame == 0) unit.Add(layer.Header());
    video.units.push_back({unit.Add(vop.Bytes()).bytes, kFrameI, static_cast<uint32_t>(frame)});
    std::vector<uint8_t>& shown = video.shown.emplace_back(kLuma * 3 / 2, GreyOf(frame));
    for (int at = 0; at < kLuma / 4; ++at) {
      const int mb = at / (64 * kColumns) * kColumns + at / 8 % kColumns;
      shown[kLuma + at] = static_cast<uint8_t>(chroma(2 * mb + 1));
      shown[kLuma * 5 / 4 + at] = static_cast<uint8_t>(chroma(2 * mb));
    }
  }
  return video;
}

}  // namespace tessel::test
