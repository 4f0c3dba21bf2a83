#include "source/index/file_window.h"

#include <algorithm>
#include <cstring>

namespace tessel {

bool FileWindow::Open(const char* path) {
  file_.reset(SYS_OpenFile(path, kFileReadShared));
  const int64_t size = SYS_GetFileSize(file_.get());
  size_ = size > 0 ? static_cast<uint64_t>(size) : 0;
  file_position_ = begin_ = end_ = 0;
  length_left_ = size_;
  return size >= 0;
}

bool FileWindow::Seek(uint64_t offset, uint64_t length) {
  begin_ = end_ = 0;
  length_left_ = length;
  const int64_t reached = SYS_SeekFile(file_.get(), static_cast<int64_t>(offset), kSeekStart);
  file_position_ = reached < 0 ? 0 : static_cast<uint64_t>(reached);
  return file_position_ == offset;
}

void FileWindow::Skip(size_t count) { begin_ += std::min(count, end_ - begin_); }

bool FileWindow::ReadMore() {
  constexpr size_t kAtOnce = 512u << 10;  // such a part of the buffer stays in the processor's cache
  constexpr size_t kCheapToMove = kAtOnce / 16;
  constexpr size_t kBuffer = 2 * kLongestUnit;
  if (!buffer_) buffer_.reset(new uint8_t[kBuffer]);
  if (end_ - begin_ >= kLongestUnit) begin_ = end_;
  if (end_ - begin_ <= kCheapToMove || end_ + kAtOnce > kBuffer) {
    std::memmove(buffer_.get(), buffer_.get() + begin_, end_ - begin_);
    end_ -= begin_;
    begin_ = 0;
  }
  const auto wanted = static_cast<uint32_t>(std::min<uint64_t>(kAtOnce, length_left_));
  const uint32_t read = SYS_ReadFile(file_.get(), wanted, buffer_.get() + end_);
  end_ += read;
  file_position_ += read;
  length_left_ = read < wanted ? 0 : length_left_ - read;
  return read > 0;
}

}  // namespace tessel
