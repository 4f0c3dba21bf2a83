#include "base/os/memory.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>

namespace tessel {

void* SYS_AlignedAlloc(size_t size, size_t alignment) {
  if (alignment != 0 && !std::has_single_bit(alignment)) return nullptr;
  alignment = std::max(alignment, sizeof(void*));
  if (size > PTRDIFF_MAX - alignment) return nullptr;
  void* block = nullptr;
  return posix_memalign(&block, alignment, size) == 0 ? block : nullptr;
}

void SYS_AlignedFree(void* block) { free(block); }

}  // namespace tessel
