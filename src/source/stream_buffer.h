// The bytes between a source and its splitter, always in one piece.
#pragma once

#include <cstdint>
#include <mutex>
#include <span>

#include "base/bytes/byte_reader.h"
#include "base/os/memory.h"
#include "base/os/result_code.h"

namespace tessel {

// The sizes that an application may ask for.
inline constexpr uint32_t kUsualStreamBuffer = 2u << 20;
constexpr bool IsStreamBufferSize(uint32_t bytes) { return bytes >= 51'200 && bytes <= 102'400'000; }

// One thread reads, any thread writes. What the reader was given stays in place until it consumes, so input never waits
// for parsing: the block has twice the capacity, and bytes are moved to its start only between two windows.
class CStreamBuffer {
 public:
  static constexpr uint32_t kPrefixSize = 4;

  explicit CStreamBuffer(uint32_t capacity);  // throws std::bad_alloc

  // Every block written gets its length in front, 4 bytes little-endian: RTP packets have no other border.
  void SetLengthPrefix(bool on);
  // Stores the whole block, or nothing: TQ_ERR_NO_ROOM.
  ResultCode Write(const uint8_t* data, uint32_t length);

  struct Window {
    const uint8_t* data = nullptr;
    uint32_t length = 0;
    bool full = false;  // no more comes before something is taken
  };
  Window GetReadWindow();        // all that is unread
  void Consume(uint32_t count);  // gives the window back
  // The same for a reader that cannot make anything of a full window: drops a byte, or with length prefix a block.
  void SkipDamage();
  void Clear();

  // For a reader that fills the buffer itself, between two windows.
  std::span<uint8_t> GetWriteWindow();
  void CommitWrite(uint32_t count);

  // Keeps what is unread, even when it is more than the new capacity.
  ResultCode Resize(uint32_t capacity);
  uint32_t GetCapacity();
  // Bytes unread. With `is_unit` 0 unless it says that they begin with a whole unit; it must not call the buffer.
  uint32_t GetUnread(bool (*is_unit)(ByteSpan) = nullptr);

 private:
  void Drop(uint32_t count);
  uint32_t GetFreeSpace() const;
  void MoveToStart();

  std::mutex mutex_;  // a leaf; guards all that follows
  AlignedBytes block_;
  AlignedBytes lent_block_;  // the reader's window lies in it, though block_ has replaced it
  uint32_t capacity_;
  uint32_t read_ = 0;   // first unread byte; below the capacity
  uint32_t write_ = 0;  // after the last one
  uint32_t prefix_ = 0;
  bool lent_ = false;
  bool refused_ = false;  // input, since something was taken
};

}  // namespace tessel
