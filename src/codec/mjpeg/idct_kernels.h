// The kernels that transform a block of coefficients into samples.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace tessel {

// Transforms a block. `block` contains 64 dequantised coefficients, row by row, with the level shift added to the first
// one. They are set to zero afterwards. `dst` is an area of 8x8 samples. A kernel that halves the width or height
// writes only half of the area's columns or rows. The parity selects which: 0 for the left or upper half, 1 for the
// other one.
using MjpegIdctKernel = void (*)(uint8_t* dst, ptrdiff_t stride, int16_t* block, int x_parity, int y_parity);

// One set of kernels, in this order: MjpegIdctPut420, MjpegIdctPut, MjpegIdctPutHalfWidth, MjpegIdctPutHalfHeight,
// MjpegIdctPutHalfBoth.
using MjpegIdctSlots = std::array<MjpegIdctKernel, 5>;

// Returns the best kernels for these CpuFeature bits. The sets use different transforms, so their samples may differ
// slightly.
const MjpegIdctSlots& MjpegIdctSlotsFor(uint32_t cpu_features);

}  // namespace tessel
