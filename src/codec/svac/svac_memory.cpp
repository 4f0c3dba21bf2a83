#include "codec/svac/svac_memory.h"

#include <memory>
#include <new>

#include "codec/common/arena.h"
#include "codec/svac/svac_decoder.h"

namespace tessel {
namespace {

constexpr size_t kMemoryLimit = size_t{1} << 30, kSpareBytes = 1024;
constexpr int kLongestSide = 1 << 24;  // no picture with a longer one stays below the limit

void SvacInitContext(SvacDecoder& d, const VideoDecParam& param) {
  d.kernels = &SVACDEC_InitCpuKernels();
  d.outputWidth = param.width;
  d.outputHeight = param.height;
  d.slice.picWidth = d.codedWidth = (param.width + 15) & ~15;
  d.slice.picHeight = d.codedHeight = (param.height + 15) & ~15;
  d.spatialLayersFlag = param.stream_info && *static_cast<const uint32_t*>(param.stream_info) != 0;
  for (const int cell : kSvacBlockCell) d.motionGrid[1][cell].refIdx = SvacMotionCell::kUnused;
}

void SvacAllocPictures(SvacDecoder& d, Arena& arena) {
  for (SvacPicture& picture : d.pictures) {
    for (const SvacLayer layer : {kSvacBaseLayer, kSvacEnhancementLayer}) {
      if (layer == kSvacEnhancementLayer && !d.spatialLayersFlag) continue;
      picture.layers[layer].luma = arena.Take(d.Layout(layer).LumaBytes());
      picture.layers[layer].chroma = arena.Take(d.Layout(layer).LumaBytes() / 2);
    }
  }
}

void SvacAllocBuffers(SvacDecoder& d, Arena& arena) {
  const size_t width_in_mbs = d.codedWidth / 16, mb_count = width_in_mbs * (d.codedHeight / 16);
  d.columns = arena.Take<SvacColumn>(width_in_mbs);
  d.mbMotion = arena.Take<SvacMotionCell>(4 * mb_count);
  d.mbTypeMap = arena.Take(mb_count);
  d.roiMap.numbers = arena.Take(mb_count);
  SvacAllocPictures(d, arena);
}

// From an aligned address on; 0 as SvacMemorySize.
size_t LayoutSize(const VideoDecParam& param) {
  if (std::min(param.width, param.height) <= 0 || std::max(param.width, param.height) > kLongestSide) return 0;
  Arena arena(nullptr);
  arena.Take<SvacDecoder>();
  SvacDecoder throwaway;
  SvacInitContext(throwaway, param);
  SvacAllocBuffers(throwaway, arena);
  return arena.used() < kMemoryLimit ? arena.used() : 0;
}

}  // namespace

uint32_t SvacMemorySize(const VideoDecParam& param) {
  const size_t size = LayoutSize(param);
  return size == 0 ? 0 : static_cast<uint32_t>(size + kSpareBytes);
}

SvacDecoder* SvacCreateInBlock(const VideoDecParam& param) {
  const size_t size = LayoutSize(param);
  void* start = param.memory;
  size_t room = param.memory_size;
  if (size == 0 || !std::align(Arena::kAlignment, size, start, room)) return nullptr;
  Arena arena(static_cast<uint8_t*>(start));
  SvacDecoder* const d = new (arena.Take<SvacDecoder>()) SvacDecoder;
  SvacInitContext(*d, param);
  SvacAllocBuffers(*d, arena);
  return d;
}

}  // namespace tessel
