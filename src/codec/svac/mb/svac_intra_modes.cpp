#include "codec/svac/mb/svac_intra_modes.h"

#include <algorithm>

#include "codec/svac/mb/svac_arith_syntax.h"
#include "codec/svac/svac_messages.h"

namespace tessel {
namespace {

constexpr int8_t kNone = -1;

constexpr int8_t intraModeMapNoLeft[8] = {0, kNone, 6, kNone, kNone, 7, 6, 7};
constexpr int8_t intraModeMapNoTop[8] = {kNone, 1, 5, kNone, kNone, 5, 7, 7};
constexpr int8_t chromaModeMapNoLeft[7] = {5, kNone, 2, kNone, 6, 5, 6};
constexpr int8_t chromaModeMapNoTop[7] = {4, 1, kNone, kNone, 4, 6, 6};

int ReadLumaMode(SvacDecoder& d, int predicted) {
  if (d.arithmetic() ? SVACDEC_AePrevIntraPredFlag(d) : d.bits.Flag()) return predicted;
  const auto other = static_cast<int>(d.arithmetic() ? SVACDEC_AeRemIntraPredMode(d) : d.bits.Bits(2));
  return other < predicted ? other : other + 1;
}

bool Map(const int8_t* table, int8_t& mode) {
  const int8_t mapped = table[mode];
  mode = std::max<int8_t>(mapped, 0);
  return mapped != kNone || SvacFail("Illegal intra prediction mode\n");
}

}  // namespace

bool SvacReadIntraModes(SvacDecoder& d, SvacMbType type, bool from_base, SvacIntraModes& modes) {
  SvacEdgeModes &left = d.leftModes, &top = d.columns[d.mbX].intraModeRow;
  const int size = type == kSvacIntra4x4 ? 4 : 8, span = size / 4;
  const auto outside = [&](uint32_t neighbour, const SvacEdgeModes& edge, int i) {
    return !d.Has(neighbour) ? kNone : size == 4 ? edge.for4x4[i] : edge.for8x8[i / 2];
  };
  for (int block = 0; block < 16 / (span * span); ++block) {
    const SvacBlockPlace place = SvacPlaceOfBlock(size, block);
    const int x = place.x / 4, y = place.y / 4;
    const int lower = std::min(x > 0 ? modes.luma[y][x - 1] : outside(kSvacLeft, left, y),
                               y > 0 ? modes.luma[y - 1][x] : outside(kSvacTop, top, x));
    const int predicted = lower == kNone ? kSvacLumaDc : lower;
    const int mode = from_base ? predicted : ReadLumaMode(d, predicted);
    for (int row = y; row < y + span; ++row) std::fill_n(&modes.luma[row][x], span, mode);
  }
  for (int i = 0; i < 4; ++i) {
    left.for4x4[i] = modes.luma[i][3];
    top.for4x4[i] = modes.luma[3][i];
  }
  for (int i = 0; i < 2; ++i) {
    left.for8x8[i] = modes.luma[2 * i][2];
    top.for8x8[i] = modes.luma[2][2 * i];
  }

  if (from_base || !d.slice.hasChroma()) return true;
  const uint32_t chroma = d.arithmetic() ? SVACDEC_AeIntraChromaPredMode(d) : d.bits.Ue();
  if (chroma > kSvacChromaPlane) return SvacFail("illegal intra chroma pred mode\n");
  modes.chroma = static_cast<int8_t>(chroma);
  return true;
}

bool SVACDEC_MapIntraModes(const SvacDecoder& d, SvacIntraModes& modes) {
  bool legal = true;
  if (!d.Has(kSvacLeft)) {
    for (auto& row : modes.luma) legal &= Map(intraModeMapNoLeft, row[0]);
    legal &= Map(chromaModeMapNoLeft, modes.chroma);
  }
  if (!d.Has(kSvacTop)) {
    for (int8_t& mode : modes.luma[0]) legal &= Map(intraModeMapNoTop, mode);
    legal &= Map(chromaModeMapNoTop, modes.chroma);
  }
  return legal;
}

}  // namespace tessel
