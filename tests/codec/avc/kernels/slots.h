// Every slot of the kernel table with what a test or a benchmark must know to call it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

#include "codec/avc/kernels/avc_dsp.h"

namespace tessel {

enum class Plane { Luma, Chroma };

// width and height count bytes and rows; a chroma pair is two bytes.
struct McSlot {
  const char* name;
  AvcMcFn AvcDspTable::*kernel;
  Plane plane;
  int width, height;
  bool average;
};
struct WeightSlot {
  const char* name;
  AvcWeightFn AvcDspTable::*one_list;
  const char* two_lists_name;
  AvcBiWeightFn AvcDspTable::*two_lists;
  Plane plane;
  int width, height;
};
struct ResidualSlot {
  const char* name;
  AvcResidualFn AvcDspTable::*flat;
  AvcResidualScaledFn AvcDspTable::*scaled;
  int size;  // of a transform block
  int blocks;
};

#define SLOT(name) #name, &AvcDspTable::name

inline constexpr McSlot kMcSlots[] = {
    {SLOT(AvcLumaMc16x16Put), Plane::Luma, 16, 16, false},  {SLOT(AvcLumaMc16x16Avg), Plane::Luma, 16, 16, true},
    {SLOT(AvcLumaMc16x8Put), Plane::Luma, 16, 8, false},    {SLOT(AvcLumaMc16x8Avg), Plane::Luma, 16, 8, true},
    {SLOT(AvcLumaMc8x16Put), Plane::Luma, 8, 16, false},    {SLOT(AvcLumaMc8x16Avg), Plane::Luma, 8, 16, true},
    {SLOT(AvcLumaMc8x8Put), Plane::Luma, 8, 8, false},      {SLOT(AvcLumaMc8x8Avg), Plane::Luma, 8, 8, true},
    {SLOT(AvcLumaMc4x4Put), Plane::Luma, 4, 4, false},      {SLOT(AvcLumaMc4x4Avg), Plane::Luma, 4, 4, true},
    {SLOT(AvcChromaMc8x8Put), Plane::Chroma, 16, 8, false}, {SLOT(AvcChromaMc8x8Avg), Plane::Chroma, 16, 8, true},
    {SLOT(AvcChromaMc8x4Put), Plane::Chroma, 16, 4, false}, {SLOT(AvcChromaMc8x4Avg), Plane::Chroma, 16, 4, true},
    {SLOT(AvcChromaMc4x8Put), Plane::Chroma, 8, 8, false},  {SLOT(AvcChromaMc4x8Avg), Plane::Chroma, 8, 8, true},
    {SLOT(AvcChromaMc4x4Put), Plane::Chroma, 8, 4, false},  {SLOT(AvcChromaMc4x4Avg), Plane::Chroma, 8, 4, true},
    {SLOT(AvcChromaMc2x2Put), Plane::Chroma, 4, 2, false},  {SLOT(AvcChromaMc2x2Avg), Plane::Chroma, 4, 2, true},
};

inline constexpr WeightSlot kWeightSlots[] = {
    {SLOT(AvcWeightLuma16x16), SLOT(AvcBiWeightLuma16x16), Plane::Luma, 16, 16},
    {SLOT(AvcWeightLuma16x8), SLOT(AvcBiWeightLuma16x8), Plane::Luma, 16, 8},
    {SLOT(AvcWeightLuma8x16), SLOT(AvcBiWeightLuma8x16), Plane::Luma, 8, 16},
    {SLOT(AvcWeightLuma8x8), SLOT(AvcBiWeightLuma8x8), Plane::Luma, 8, 8},
    {SLOT(AvcWeightLuma4x4), SLOT(AvcBiWeightLuma4x4), Plane::Luma, 4, 4},
    {SLOT(AvcWeightChroma8x8), SLOT(AvcBiWeightChroma8x8), Plane::Chroma, 16, 8},
    {SLOT(AvcWeightChroma8x4), SLOT(AvcBiWeightChroma8x4), Plane::Chroma, 16, 4},
    {SLOT(AvcWeightChroma4x8), SLOT(AvcBiWeightChroma4x8), Plane::Chroma, 8, 8},
    {SLOT(AvcWeightChroma4x4), SLOT(AvcBiWeightChroma4x4), Plane::Chroma, 8, 4},
    {SLOT(AvcWeightChroma2x2), SLOT(AvcBiWeightChroma2x2), Plane::Chroma, 4, 2},
};

inline constexpr ResidualSlot kResidualSlots[] = {
    {SLOT(AvcIdct4x4Add), &AvcDspTable::AvcIdct4x4AddScaled, 4, 1},
    {SLOT(AvcIdct4x4AddQuad), &AvcDspTable::AvcIdct4x4AddQuadScaled, 4, 4},
    {SLOT(AvcIdct8x8Add), &AvcDspTable::AvcIdct8x8AddScaled, 8, 1},
};

#undef SLOT

// The portable kernels with one set over them.
inline AvcKernels InstalledKernels(const AvcKernelSet& set) {
  AvcKernels kernels{};
  AvcKernelSets()[0].install(kernels);
  set.install(kernels);
  return kernels;
}

enum class Content { Random, Extreme, Smooth };

// Bytes of one kind: any, only 0 and 255, or slowly changing ones.
inline std::vector<uint8_t> MakeBytes(std::mt19937& random, size_t size, Content content) {
  std::vector<uint8_t> bytes(size);
  int level = static_cast<int>(random() % 256);
  for (uint8_t& byte : bytes) {
    const uint32_t r = random();
    level = std::clamp(level + static_cast<int>(r % 7) - 3, 0, 255);
    byte = static_cast<uint8_t>(content == Content::Random    ? r >> 8
                                : content == Content::Extreme ? (r >> 9 & 1) * 255
                                                              : level);
  }
  return bytes;
}

}  // namespace tessel
