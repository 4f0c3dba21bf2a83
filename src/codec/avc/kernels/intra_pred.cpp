// Fills the table of intra prediction kernels. Their code is in intra_predictors.h, except for the chroma DC predictor,
// which no other codec uses.
#define TESSEL_GENERIC_LANES  // these kernels belong to the portable set

#include "codec/avc/kernels/sets/sets.h"
#include "codec/common/intra_predictors.h"

namespace tessel {
namespace {

using namespace lanes;
using namespace intra_predictors;

// Each quadrant is filled with the mean of its neighbours above and to the left. The upper right quadrant only uses
// those above, and the lower left one only those to the left, if they are available.
void AvcIntraChromaPredDc(uint8_t* dst, ptrdiff_t step, const uint8_t* top, uint32_t avail) {
  const auto quadrant = [&](int column, int row, uint32_t preferred) {
    const auto above = LoadAs<uint64_t>(top + 8 * column), beside = Column<uint16_t, 4>(dst + 4 * row * step - 2, step);
    const uint32_t sides = avail & preferred ? preferred : avail;
    const uint64_t cb = Mean<2>(EvenSum(above), EvenSum(beside), sides);
    const uint64_t cr = Mean<2>(EvenSum(above >> 8), EvenSum(beside >> 8), sides);
    return (cb | cr << 8) * kEachPair;
  };
  const U64x2 upper = {quadrant(0, 0, 0), quadrant(1, 0, AVC_TOP)},
              lower = {quadrant(0, 1, AVC_LEFT), quadrant(1, 1, 0)};
  Fill(dst, step, 4, upper);
  Fill(dst + 4 * step, step, 4, lower);
}

}  // namespace

void AVCDEC_InitIntraPred(AvcIntraPredTable& table) {
  Kernel AvcIntra4x4PredVertical{table.intra4x4[0], Block<4, Mode::Vertical>};
  Kernel AvcIntra4x4PredHorizontal{table.intra4x4[1], Block<4, Mode::Horizontal>};
  Kernel AvcIntra4x4PredDc{table.intra4x4[2], Block<4, Mode::Dc>};
  Kernel AvcIntra4x4PredDiagonalDownLeft{table.intra4x4[3], Block<4, Mode::DiagonalDownLeft>};
  Kernel AvcIntra4x4PredDiagonalDownRight{table.intra4x4[4], Block<4, Mode::DiagonalDownRight>};
  Kernel AvcIntra4x4PredVerticalRight{table.intra4x4[5], Block<4, Mode::VerticalRight>};
  Kernel AvcIntra4x4PredHorizontalDown{table.intra4x4[6], Block<4, Mode::HorizontalDown>};
  Kernel AvcIntra4x4PredVerticalLeft{table.intra4x4[7], Block<4, Mode::VerticalLeft>};
  Kernel AvcIntra4x4PredHorizontalUp{table.intra4x4[8], Block<4, Mode::HorizontalUp>};

  Kernel AvcIntra8x8PredVertical{table.intra8x8[0], Block<8, Mode::Vertical>};
  Kernel AvcIntra8x8PredHorizontal{table.intra8x8[1], Block<8, Mode::Horizontal>};
  Kernel AvcIntra8x8PredDc{table.intra8x8[2], Block<8, Mode::Dc>};
  Kernel AvcIntra8x8PredDiagonalDownLeft{table.intra8x8[3], Block<8, Mode::DiagonalDownLeft>};
  Kernel AvcIntra8x8PredDiagonalDownRight{table.intra8x8[4], Block<8, Mode::DiagonalDownRight>};
  Kernel AvcIntra8x8PredVerticalRight{table.intra8x8[5], Block<8, Mode::VerticalRight>};
  Kernel AvcIntra8x8PredHorizontalDown{table.intra8x8[6], Block<8, Mode::HorizontalDown>};
  Kernel AvcIntra8x8PredVerticalLeft{table.intra8x8[7], Block<8, Mode::VerticalLeft>};
  Kernel AvcIntra8x8PredHorizontalUp{table.intra8x8[8], Block<8, Mode::HorizontalUp>};

  table.intra16x16[0] = AvcIntra16x16PredDc;
  Kernel AvcIntra16x16PredHorizontal{table.intra16x16[1], MbHorizontal<1>};
  Kernel AvcIntra16x16PredVertical{table.intra16x16[2], MbVertical<1>};
  Kernel AvcIntra16x16PredPlane{table.intra16x16[3], MbPlane<1>};

  table.chroma[0] = AvcIntraChromaPredDc;
  Kernel AvcIntraChromaPredHorizontal{table.chroma[1], MbHorizontal<2>};
  Kernel AvcIntraChromaPredVertical{table.chroma[2], MbVertical<2>};
  Kernel AvcIntraChromaPredPlane{table.chroma[3], MbPlane<2>};
}

}  // namespace tessel
