// The intra prediction kernels, and the one predictor that only a plane of Cb, Cr pairs needs.
#define TESSEL_GENERIC_LANES  // they belong to the portable set

#include "codec/avc/kernels/sets/sets.h"
#include "codec/common/intra_predictors.h"

namespace tessel {
namespace {

using namespace lanes;
using namespace intra_predictors;

// Each quadrant takes the mean of its own neighbours; the upper right and the lower left one only of those they touch,
// if these are there.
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

constexpr auto AvcIntra4x4PredVertical = &Block<4, Mode::Vertical>;
constexpr auto AvcIntra4x4PredHorizontal = &Block<4, Mode::Horizontal>;
constexpr auto AvcIntra4x4PredDc = &Block<4, Mode::Dc>;
constexpr auto AvcIntra4x4PredDiagonalDownLeft = &Block<4, Mode::DiagonalDownLeft>;
constexpr auto AvcIntra4x4PredDiagonalDownRight = &Block<4, Mode::DiagonalDownRight>;
constexpr auto AvcIntra4x4PredVerticalRight = &Block<4, Mode::VerticalRight>;
constexpr auto AvcIntra4x4PredHorizontalDown = &Block<4, Mode::HorizontalDown>;
constexpr auto AvcIntra4x4PredVerticalLeft = &Block<4, Mode::VerticalLeft>;
constexpr auto AvcIntra4x4PredHorizontalUp = &Block<4, Mode::HorizontalUp>;
constexpr auto AvcIntra8x8PredVertical = &Block<8, Mode::Vertical>;
constexpr auto AvcIntra8x8PredHorizontal = &Block<8, Mode::Horizontal>;
constexpr auto AvcIntra8x8PredDc = &Block<8, Mode::Dc>;
constexpr auto AvcIntra8x8PredDiagonalDownLeft = &Block<8, Mode::DiagonalDownLeft>;
constexpr auto AvcIntra8x8PredDiagonalDownRight = &Block<8, Mode::DiagonalDownRight>;
constexpr auto AvcIntra8x8PredVerticalRight = &Block<8, Mode::VerticalRight>;
constexpr auto AvcIntra8x8PredHorizontalDown = &Block<8, Mode::HorizontalDown>;
constexpr auto AvcIntra8x8PredVerticalLeft = &Block<8, Mode::VerticalLeft>;
constexpr auto AvcIntra8x8PredHorizontalUp = &Block<8, Mode::HorizontalUp>;
constexpr auto AvcIntra16x16PredHorizontal = &MbHorizontal<1>;
constexpr auto AvcIntra16x16PredVertical = &MbVertical<1>;
constexpr auto AvcIntra16x16PredPlane = &MbPlane<1>;
constexpr auto AvcIntraChromaPredHorizontal = &MbHorizontal<2>;
constexpr auto AvcIntraChromaPredVertical = &MbVertical<2>;
constexpr auto AvcIntraChromaPredPlane = &MbPlane<2>;

}  // namespace

void AVCDEC_InitIntraPred(AvcIntraPredTable& table) {
  table.intra4x4 = {AvcIntra4x4PredVertical,         AvcIntra4x4PredHorizontal,        AvcIntra4x4PredDc,
                    AvcIntra4x4PredDiagonalDownLeft, AvcIntra4x4PredDiagonalDownRight, AvcIntra4x4PredVerticalRight,
                    AvcIntra4x4PredHorizontalDown,   AvcIntra4x4PredVerticalLeft,      AvcIntra4x4PredHorizontalUp};
  table.intra8x8 = {AvcIntra8x8PredVertical,         AvcIntra8x8PredHorizontal,        AvcIntra8x8PredDc,
                    AvcIntra8x8PredDiagonalDownLeft, AvcIntra8x8PredDiagonalDownRight, AvcIntra8x8PredVerticalRight,
                    AvcIntra8x8PredHorizontalDown,   AvcIntra8x8PredVerticalLeft,      AvcIntra8x8PredHorizontalUp};
  table.intra16x16 = {AvcIntra16x16PredDc, AvcIntra16x16PredHorizontal, AvcIntra16x16PredVertical,
                      AvcIntra16x16PredPlane};
  table.chroma = {AvcIntraChromaPredDc, AvcIntraChromaPredHorizontal, AvcIntraChromaPredVertical,
                  AvcIntraChromaPredPlane};
}

}  // namespace tessel
