// Intra prediction of N x N samples (Unit 1) or Cb, Cr pairs (Unit 2). DC is no mean here: each sample lies between the
// smoothed edges of its column and its row.
#include <algorithm>
#include <utility>

#include "codec/common/intra_predictors.h"
#include "codec/common/paired_chroma.h"
#include "codec/svac/kernels/svac_kernels.h"

namespace tessel {
namespace {

using namespace lanes;

// --- Portable ---

// Entry i of an edge, for the component that `edge` points to.
template <int Unit>
int Smoothed(const uint8_t* edge, int i) {
  return (edge[Unit * (i - 1)] + 2 * edge[Unit * i] + edge[Unit * (i + 1)] + 2) >> 2;
}

template <int Unit, int Mode>
int PlainSample(const uint8_t* top, const uint8_t* left, int x, int y) {
  const auto around_corner = [&](int i) { return i >= 0 ? top[i] : left[-i]; };
  switch (Mode) {
    case kSvacLumaVertical:
      return top[Unit * (x + 1)];
    case kSvacLumaHorizontal:
      return left[Unit * (y + 1)];
    case kSvacLumaDc:
      return (Smoothed<Unit>(top, x + 1) + Smoothed<Unit>(left, y + 1)) >> 1;
    case kSvacLumaDownLeft:
      return (Smoothed<Unit>(top, x + y + 2) + Smoothed<Unit>(left, x + y + 2)) >> 1;
    case kSvacLumaDownRight:
      return (around_corner(x - y - 1) + 2 * around_corner(x - y) + around_corner(x - y + 1) + 2) >> 2;
    case kSvacLumaDcLeft:
      return Smoothed<Unit>(left, y + 1);
    case kSvacLumaDcTop:
      return Smoothed<Unit>(top, x + 1);
    default:
      return 128;
  }
}

// The edges never overlap the block, so that their sums need not be formed again after each store.
template <int N, int Unit, int Mode>
void PlainPrediction(uint8_t* __restrict dst, const uint8_t* top, const uint8_t* left, ptrdiff_t stride) {
  for (int y = 0; y < N; ++y, dst += stride) {
    for (int i = 0; i < N * Unit; ++i) {
      dst[i] = static_cast<uint8_t>(PlainSample<Unit, Mode>(top + i % Unit, left + i % Unit, i / Unit, y));
    }
  }
}

void ChromaPlane(uint8_t* dst, const uint8_t* top, const uint8_t* left, ptrdiff_t stride) {
  using namespace intra_predictors;
  PutPlane<kPair>(dst, stride, FitPlane<kPair>(top + 2, left + 2, kPair), FitPlane<kPair>(top + 3, left + 3, kPair));
}

// --- A row at once ---

template <int Unit>
LANES_INLINE U8x16 SmoothedEdge(const uint8_t* edge) {
  return Smooth(LoadBytes<8 * Unit>(edge), LoadBytes<8 * Unit>(edge + Unit), LoadBytes<8 * Unit>(edge + 2 * Unit));
}

// Fifteen smoothed samples out of seventeen.
LANES_INLINE U8x16 SmoothedLine(const uint8_t* line) {
  const U8x16 middle = LoadBytes(line + 1);
  return Smooth(LoadBytes(line), middle, ShiftDown<1>(middle));
}

template <int Unit, int Mode>
void RowPrediction(uint8_t* dst, const uint8_t* top, const uint8_t* left, ptrdiff_t stride) {
  const auto fill = [=](auto row) {
    for (int y = 0; y < 8; ++y) StoreBytes<8 * Unit>(dst + y * stride, row(y));
  };
  uint8_t line[17];
  if constexpr (Mode == kSvacLumaHorizontal) {
    fill([&](int y) { return Repeated<Unit>(left + Unit * (y + 1)); });
  } else if constexpr (Mode == kSvacLumaDc || Mode == kSvacLumaDcLeft) {
    const U8x16 above = Mode == kSvacLumaDc ? SmoothedEdge<Unit>(top) : U8x16{};
    StoreBytes(line, SmoothedEdge<Unit>(left));
    fill([&](int y) {
      const U8x16 beside = Repeated<Unit>(line + Unit * y);
      return Mode == kSvacLumaDc ? AverageDown(above, beside) : beside;
    });
  } else if constexpr (Mode == kSvacLumaDownLeft) {
    StoreBytes(line, AverageDown(SmoothedLine(top + 1), SmoothedLine(left + 1)));
    fill([&](int y) { return LoadBytes<8>(line + y); });
  } else if constexpr (Mode == kSvacLumaDownRight) {
    std::copy_n(top, 9, std::reverse_copy(left + 1, left + 9, line));
    StoreBytes(line, SmoothedLine(line));
    fill([&](int y) { return LoadBytes<8>(line + 7 - y); });
  } else {
    const U8x16 row = Mode == kSvacLumaVertical ? LoadBytes<8 * Unit>(top + Unit)
                      : Mode == kSvacLumaDcTop  ? SmoothedEdge<Unit>(top)
                                                : SplatBytes(128);
    fill([row](int) { return row; });
  }
}

template <int Lanes, int Unit, int Mode>
constexpr SvacIntraPredictor kPredict8x8 =
    Lanes == kPlainLoops ? PlainPrediction<8, Unit, Mode> : RowPrediction<Unit, Mode>;

template <int Lanes, int... Mode>
void Install(SvacKernelTable& table, std::integer_sequence<int, Mode...>) {
  table.intraPred4x4 = {PlainPrediction<4, 1, Mode>...};
  table.intraPred8x8 = {kPredict8x8<Lanes, 1, Mode>...};
  table.intraPredChroma = {kPredict8x8<Lanes, 2, kSvacLumaDc>,       kPredict8x8<Lanes, 2, kSvacLumaHorizontal>,
                           kPredict8x8<Lanes, 2, kSvacLumaVertical>, ChromaPlane,
                           kPredict8x8<Lanes, 2, kSvacLumaDcLeft>,   kPredict8x8<Lanes, 2, kSvacLumaDcTop>,
                           kPredict8x8<Lanes, 2, kSvacLumaGrey>};
}

}  // namespace

void SvacInstallIntraPrediction(SvacKernelTable& table, bool sse2) {
  constexpr std::make_integer_sequence<int, 8> kModes;
  sse2 ? Install<kWholeRegister>(table, kModes) : Install<kPlainLoops>(table, kModes);
}

}  // namespace tessel
