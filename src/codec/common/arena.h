// Divides up the memory that the caller of a codec supplies. The same code measures that memory and lays it out.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#if __has_include(<sanitizer/asan_interface.h>)
#include <sanitizer/asan_interface.h>  // its macros do nothing unless the sanitizer is on
#else
#define ASAN_POISON_MEMORY_REGION(at, size) static_cast<void>(0)
#define ASAN_UNPOISON_MEMORY_REGION(at, size) static_cast<void>(0)
#endif

namespace tessel {

// Divides a block of memory into parts, or only adds up their sizes if there is no block. The address sanitizer cannot
// see the boundaries inside a block, so sanitized builds have a poisoned gap after each part. In such builds, the block
// must be on the heap, where freeing it removes the poison.
class Arena {
 public:
  static constexpr size_t kAlignment = 64;  // of each part, if the block itself has this alignment

  explicit Arena(uint8_t* base) : base_(base) {}

  // Returns the next part, or null if there is no block. The part is cleared, because damaged pictures contain and
  // refer to samples that no slice has written.
  template <class T = uint8_t>
  T* Take(size_t count = 1) {
    T* const part = TakeUncleared<T>(count);
    if (part) std::memset(static_cast<void*>(part), 0, count * sizeof(T));
    return part;
  }
  // Like Take, but does not clear the part. The caller must do that before using it. Since clearing new memory is slow,
  // this lets the caller choose when and on which thread it happens.
  template <class T = uint8_t>
  T* TakeUncleared(size_t count) {
    const size_t size = count * sizeof(T), room = (size + kGap + kAlignment - 1) / kAlignment * kAlignment;
    used_ += room;
    if (IsMeasuring()) return nullptr;
    uint8_t* const at = base_ + used_ - room;
    ASAN_UNPOISON_MEMORY_REGION(at, room);
    ASAN_POISON_MEMORY_REGION(at + size, room - size);
    return reinterpret_cast<T*>(at);
  }

  // Whether there is no block, so that the arena only adds up sizes.
  bool IsMeasuring() const { return base_ == nullptr; }
  size_t used() const { return used_; }

 private:
#ifdef TESSEL_SANITIZED
  static constexpr size_t kGap = 128;
#else
  static constexpr size_t kGap = 0;
#endif

  uint8_t* base_;
  size_t used_ = 0;
};

}  // namespace tessel
