#include "decoder/picture_cache.h"

#include <algorithm>
#include <utility>

namespace tessel {
namespace {

// Stamps and sequences wrap: a live stream passes 2^32 ms after seven weeks.
bool IsBefore(const Picture& a, const Picture& b) {
  if (a.sequence != b.sequence) return static_cast<int32_t>(a.sequence - b.sequence) < 0;
  return static_cast<int32_t>(a.record.stamp_ms - b.record.stamp_ms) < 0;
}

}  // namespace

void CPictureCache::Put(Picture picture) {
  depth_ = picture.reorder_depth;
  newest_sequence_ = picture.sequence;
  held_.insert(std::upper_bound(held_.begin(), held_.end(), picture, IsBefore), std::move(picture));
}

Picture* CPictureCache::Get(bool at_end) {
  if (held_.empty()) return nullptr;
  Picture& next = held_.front();
  if (!at_end && held_.size() <= depth_ && next.sequence == newest_sequence_) return nullptr;
  // Frames are numbered in decoding order. Whoever leaves takes the lowest number, so that the numbers rise by one.
  for (Picture& other : held_) {
    if (other.sequence == next.sequence && other.record.frame_number < next.record.frame_number) {
      std::swap(other.record.frame_number, next.record.frame_number);
    }
  }
  return &next;
}

Picture CPictureCache::Pop() {
  Picture picture = std::move(held_.front());
  held_.erase(held_.begin());
  return picture;
}

}  // namespace tessel
