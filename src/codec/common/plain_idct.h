// The 8x8 inverse DCT of the portable kernels of MPEG-2 and MPEG-4. It differs from the table-driven one by 1 in about
// one sample of seventy.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tessel {

// 64 coefficients that lie row by row. The results lie in -256..255.
void Idct8x8InPlace(int16_t* block);

// Both transform a block, clip to 0..255 and leave the coefficients zero.
void PlainIdctPut(int16_t* block, uint8_t* dst, ptrdiff_t step, int bias);
void PlainIdctAdd(int16_t* block, uint8_t* dst, ptrdiff_t step);

}  // namespace tessel
