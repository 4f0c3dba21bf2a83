// Reads a recording from a drive with bad sectors, which are returned as zeros, like parts that were never written.
#pragma once

#include <cstdint>

#include "base/os/file.h"

namespace tessel {

class BadSectors {
 public:
  // Like SYS_ReadFileAt, for a file of at least `file_size` bytes. Stops before an unreadable area of more than 1 MB,
  // since the drive or its network has then probably failed altogether, and before one that extends to the end of the
  // file.
  uint32_t ReadOver(SysFile* file, uint64_t file_size, uint64_t offset, uint32_t count, uint8_t* buffer);

 private:
  bool IsBad(uint64_t offset) const { return begin_ <= offset && offset < end_; }

  // The last unreadable area. Finding its end takes several reads, each of which may take seconds.
  uint64_t begin_ = 0;
  uint64_t end_ = 0;
  bool drive_failed_ = false;  // stays set until something can be read again
};

}  // namespace tessel
