// Stores analysis records and raw data until their picture arrives. The picture may still be in the codec, or follow
// later in the stream.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <vector>

#include "base/media/frame_queue.h"
#include "render/private_merge.h"

namespace tessel {

// The caller must hold the renderer's lock. Adding data throws std::bad_alloc if memory runs out, and drops the oldest
// entries if there are too many.
class WaitingData {
 public:
  void Add(const PrivateInfoRecord& record, uint32_t stamp_ms);
  void AddRaw(ByteSpan bytes, uint32_t stamp_ms);
  void WithdrawRules();  // gives all waiting records an empty list of rules
  void Clear() { *this = {}; }

  // Attaches data to a new picture, in the order of the stamps. The data may be earlier than the picture by up to a
  // second and a frame interval, but not later. If `first_ms` is given, data of pictures before it is excluded.
  void AttachTo(FrameNode& picture, std::optional<uint32_t> first_ms);
  // Attaches data to the picture that a seek has found: the newest record that isn't later than the picture, the
  // lasting sections of all earlier records, and raw data with the picture's own stamp. If the data is earlier than the
  // picture by more than a second and a frame interval, only lasting sections without temperatures are attached.
  void AttachToFound(FrameNode& picture);

 private:
  struct Entry {
    uint32_t stamp_ms = 0;
    PackedRecord record;
    std::vector<uint8_t> raw;
    bool rules_withdrawn = false;

    size_t Size() const { return record.size() + raw.size(); }
    void MergeInto(uint32_t sections, PrivateInfoRecord* target) const;
  };

  void Keep(Entry entry);
  std::list<Entry> Take(uint32_t stamp_ms, int64_t most_earlier_ms);
  static void Attach(const Entry& entry, uint32_t sections, FrameNode& picture);

  std::list<Entry> entries_;  // in order of arrival
  size_t size_ = 0;
  // The lasting sections of dropped entries, because a seek may read more entries than there is room for.
  std::unique_ptr<PrivateInfoRecord> lasting_;
};

}  // namespace tessel
