// The macroblocks of a frame or field, in raster order: each is read, then reconstructed.
#include <algorithm>
#include <cstring>

#include "codec/h264/steps.h"

namespace tessel {
namespace {

void StartPicture(H264DecContext& c) {
  constexpr int kDcOf20 = 0, kDcOf90 = 2;  // what a block without a mode counts as
  std::memset(c.intra_modes, c.syntax == H264Syntax::k90 ? kDcOf90 : kDcOf20, size_t{16} * c.mb_count());
  std::memset(c.nz_row, kH264NoBlock, sizeof *c.nz_row * c.mb_width);
  std::ranges::fill(c.mb.coeff, 0);
  c.skip_run = -1;
}

void StartRow(H264DecContext& c) {
  std::swap(c.nz_row, c.nz_above);
  std::memset(c.nz_row, 0, sizeof *c.nz_row * c.mb_width);
}

// By a whole byte: a payload may end exactly with its last macroblock, or inside a run of skipped ones.
bool RanOver(const H264DecContext& c) { return c.reader.BitsLeft() <= -8 && c.skip_run <= 0; }

}  // namespace

bool H264DEC_DecodeMacroblocks(H264DecContext& c) {
  const auto parse = c.syntax == H264Syntax::k90 ? H264DEC_DecodeMb90 : H264DEC_DecodeMb20;
  H264Macroblock& mb = c.mb;
  StartPicture(c);
  bool whole = true;
  for (mb.y = mb.index = 0; mb.y < c.mb_height; ++mb.y) {
    StartRow(c);
    for (mb.x = 0; mb.x < c.mb_width; ++mb.x, ++mb.index) {
      whole = whole && parse(c) && !RanOver(c);
      if (!whole) [[unlikely]] {
        mb.record = {};
        H264DEC_CopyMb(c, c.references[1]);  // the caller's planes may hold anything
      } else if (mb.record.intra()) {
        H264DEC_ReconstructIntraMb(c);
      } else {
        H264DEC_ReconstructInterMb(c);
      }
      c.mb_info[mb.index] = mb.record;
    }
  }
  return whole;
}

}  // namespace tessel
