// Memory for pictures, kept for the next one: fresh pages of the system cost more than packing a picture.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "core/os/memory.h"

namespace tessel {

struct PictureMemory {
  AlignedBytes bytes;  // null: no memory
  size_t size = 0;

  uint8_t* get() const { return bytes.get(); }
  explicit operator bool() const { return bytes != nullptr; }
};

class PicturePool {
 public:
  void SetSize(size_t size) {
    if (size != size_) free_.clear();
    size_ = size;
  }
  PictureMemory Take() {  // empty when memory runs out
    if (free_.empty()) return {AllocAligned(size_), size_};
    PictureMemory memory = std::move(free_.back());
    free_.pop_back();
    return memory;
  }
  void Give(PictureMemory memory) {
    if (memory && memory.size == size_) free_.push_back(std::move(memory));
  }

 private:
  size_t size_ = 0;
  std::vector<PictureMemory> free_;
};

}  // namespace tessel
