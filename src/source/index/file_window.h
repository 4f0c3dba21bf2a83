// Reads a file sequentially through a buffer.
#pragma once

#include <cstdint>
#include <memory>

#include "base/bytes/byte_reader.h"
#include "base/os/file.h"
#include "source/bad_sectors.h"

namespace tessel {

class FileWindow {
 public:
  static constexpr size_t kLongestUnit = 8u << 20;
  // How much is read at once. This is small enough for the processor's cache. It must be the same for all drives,
  // because it decides which zeros are taken for the end of the recording.
  static constexpr uint32_t kAtOnce = 256u << 10;

  bool Open(const char* path);  // Seek must be called before reading
  // Moves to `offset`, dropping the unread bytes. Reading ends `length` bytes later.
  void Seek(uint64_t offset, uint64_t length = UINT64_MAX);

  ByteSpan Unread() const { return {buffer_.get() + begin_, end_ - begin_}; }
  void Skip(size_t count);  // drops `count` of the unread bytes
  // Appends more of the file to the unread bytes, which may move in memory. Returns false at the end of the written
  // part, or of the length passed to Seek. Also returns false if kLongestUnit bytes are unread, because the length of
  // such a unit is assumed to be damaged.
  bool ReadMore();

  uint64_t Position() const { return next_ - (end_ - begin_); }  // the offset of the first unread byte in the file
  uint64_t FileSize() const { return size_; }                    // the size of the file when it was opened
  SysFile* File() const { return file_.get(); }

 private:
  void MakeRoom(size_t count);

  FileHandle file_;
  BadSectors bad_sectors_;
  std::unique_ptr<uint8_t[]> buffer_;
  size_t capacity_ = 0;
  uint64_t size_ = 0;
  uint64_t next_ = 0;  // the offset in the file of the next read
  uint64_t length_left_ = 0;
  size_t begin_ = 0;
  size_t end_ = 0;
};

}  // namespace tessel
