// The kernels that turn a block of coefficients into samples.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace tessel {

// `block`: 64 dequantised coefficients, row by row, with the level shift in the first; they are left zero. `dst` is an
// area of 8x8 samples. A kernel that halves the block fills the half of that area which the parity, 0 or 1, names.
using MjpegIdctKernel = void (*)(uint8_t* dst, ptrdiff_t stride, int16_t* block, int x_parity, int y_parity);

// MjpegIdctPut420, MjpegIdctPut, MjpegIdctPutHalfWidth, MjpegIdctPutHalfHeight, MjpegIdctPutHalfBoth.
using MjpegIdctSlots = std::array<MjpegIdctKernel, 5>;

// By CpuFeature bits. The sets have different transforms: a sample may differ by 1.
const MjpegIdctSlots& MjpegIdctSlotsFor(uint32_t cpu_features);

}  // namespace tessel
