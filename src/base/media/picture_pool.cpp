#include "base/media/picture_pool.h"

#include <array>
#include <cstring>
#include <mutex>
#include <utility>

#include "base/os/memory.h"

namespace tessel {

struct PicturePool::Shelf {
  // Enough for a queue that fills and empties in bursts; the long one of reverse play goes back to the system.
  static constexpr size_t kMostSpare = 6;

  explicit Shelf(size_t bytes) : size(bytes) {}

  AlignedBytes Take() {
    const std::lock_guard lock(mutex);
    return count > 0 ? std::move(spare[--count]) : nullptr;  // the last one is the likeliest to be in a cache
  }
  void Give(AlignedBytes bytes) {
    const std::lock_guard lock(mutex);
    if (count < kMostSpare) spare[count++] = std::move(bytes);
  }

  const size_t size;
  std::mutex mutex;  // guards the members below; a leaf
  std::array<AlignedBytes, kMostSpare> spare;
  size_t count = 0;
};

PictureMemory PicturePool::Take(size_t size, bool clear_new) {
  if (!shelf_ || shelf_->size != size) shelf_ = std::make_shared<Shelf>(size);
  AlignedBytes bytes = shelf_->Take();
  if (!bytes) {
    bytes = AllocAligned(size + kPictureSpill);
    if (!bytes) return nullptr;
    if (clear_new) std::memset(bytes.get(), 0, size);
  }
  return PictureMemory(bytes.release(), [home = std::weak_ptr(shelf_), free = bytes.get_deleter()](uint8_t* returned) {
    AlignedBytes owned(returned, free);
    if (const std::shared_ptr<Shelf> shelf = home.lock()) shelf->Give(std::move(owned));
  });
}

}  // namespace tessel
