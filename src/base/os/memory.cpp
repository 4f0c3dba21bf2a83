#include "base/os/memory.h"

#include <malloc.h>
#include <sys/mman.h>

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

// The C library keeps the pages of large blocks for later ones, which may never come: here they go back at once.
void SYS_AlignedFree(void* block) {
  constexpr uintptr_t kPage = 4096;
  constexpr size_t kLarge = 256u << 10;
  if (const size_t size = malloc_usable_size(block); size >= kLarge) {
    const uintptr_t begin = (reinterpret_cast<uintptr_t>(block) + kPage - 1) / kPage * kPage;
    const uintptr_t end = (reinterpret_cast<uintptr_t>(block) + size) / kPage * kPage;
    madvise(reinterpret_cast<void*>(begin), end - begin, MADV_DONTNEED);
  }
  free(block);
}

}  // namespace tessel
