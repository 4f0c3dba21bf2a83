// MPEG-4 Part 2 by hand, for what no encoder writes.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "support/byte_writer.h"
#include "support/clip.h"

namespace tessel::test {

// 30 ticks a second, version 1.
struct Mpeg4Layer {
  int width = 32;
  int height = 16;
  bool interlaced = false;
  // From sprite_enable on: no sprites, 8 bits, H.263 quantisation, no complexity estimation, resync markers, no data
  // partitions, no scalability.
  std::string_view tools = "0 0 0 1 0 0 0";

  std::vector<uint8_t> Header() const;
};

struct Mpeg4VopHeader {
  char type = 'I';
  int tick = 0;
  int qp = 2;
  int intra_dc_vlc_thr = 0;
  bool coded = true;
};

// A VOP with both fcodes 1.
class Mpeg4Vop {
 public:
  explicit Mpeg4Vop(const Mpeg4VopHeader& header, const Mpeg4Layer& layer = {});

  Mpeg4Vop& Code(std::string_view bits);  // "011 1"
  // `extension`: with a copy of the VOP header.
  Mpeg4Vop& Packet(int first_mb, bool extension = false);
  // An intra macroblock that begins a packet of an I-VOP with a QP below 5 has these samples.
  Mpeg4Vop& Flat(int luma, int cb = 128, int cr = 128);
  std::vector<uint8_t> Bytes() const;

 private:
  void Time();
  void Dc(int difference, bool luma);

  Mpeg4VopHeader header_;
  Mpeg4Layer layer_;
  BitWriter bits_;
};

// I-VOPs of 176x144, each of another grey, that hide `block`. Only the first has the layer's header.
CodedVideo Mpeg4WithWatermark(std::string_view block, int frames = 1);

}  // namespace tessel::test
