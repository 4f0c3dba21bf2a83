// Enhancement modules that compute each sample from its neighbours. Beyond the edges of the plane, its outermost
// samples are repeated.
#pragma once

#include "siblings/enhance/plane.h"

namespace tessel {

// Returns how many bytes the `scratch` of the functions below needs for planes up to this size. `scratch` must be
// aligned for 32-bit words.
size_t FilterScratchBytes(int width, int height);

// Smooths the edges of 8 x 8 blocks. (left, top) is the plane's position in the picture that was coded in these blocks.
void SmoothBlocks(const Plane& luma, uint32_t left, uint32_t top, int strength);
void ReduceNoise(const Plane& luma, int strength, void* scratch);
void Sharpen(const Plane& luma, int strength, int radius, int threshold, void* scratch);

}  // namespace tessel
