// Aligned blocks for pictures and codec libraries.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace tessel {

// Spare bytes that must follow a picture in memory if a window may show it. The scaler's vector code accesses them.
inline constexpr size_t kPictureSpill = 64;

// Returns null if memory runs out, or if the alignment is neither 0 nor a power of two.
void* SYS_AlignedAlloc(size_t size, size_t alignment);
void SYS_AlignedFree(void* block);  // null is ignored

struct AlignedFree {
  size_t mapped = 0;  // the size of a block that was mapped directly; 0 if it came from the allocator
  void operator()(void* block) const;
};
using AlignedBytes = std::unique_ptr<uint8_t[], AlignedFree>;

// Returns an empty pointer if memory runs out. Large blocks, from 128 KiB, don't stay in the allocator's arenas after
// they are freed.
AlignedBytes AllocAligned(size_t size, size_t alignment = 64);

}  // namespace tessel
