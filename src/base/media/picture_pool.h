// Recycles the memory of pictures, because getting new pages from the system takes longer than copying a picture.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace tessel {

// A picture's memory. It returns to its pool when the last reference is dropped, on any thread, and may outlive the
// pool.
using PictureMemory = std::shared_ptr<uint8_t[]>;

class PicturePool {
 public:
  // Returns memory for a picture, or null if memory runs out. Frees the spare memory if the size has changed. With
  // `clear_new`, the memory contains zeros or an earlier picture, but never old data of the application.
  PictureMemory Take(size_t size, bool clear_new = false);
  // Sets how many spare buffers to keep: at least 6 and at most 64. Does nothing before the first call of Take, and is
  // forgotten when Take is called with a different size.
  void KeepSpare(size_t pictures);

 private:
  struct Shelf;
  std::shared_ptr<Shelf> shelf_;
};

}  // namespace tessel
