// Reads a recording on behind what the disk cannot read. That counts as not written, which is zeros.
#pragma once

#include <cstdint>

#include "base/os/file.h"

namespace tessel {

class BadSectors {
 public:
  // As SYS_ReadFileAt in a file that has at least `file_size` bytes. Ends before a bad place of more than 1 MB, as
  // where the disk or its network has gone.
  uint32_t ReadOver(SysFile* file, uint64_t file_size, uint64_t offset, uint32_t count, uint8_t* buffer);

 private:
  bool IsBad(uint64_t offset) const { return begin_ <= offset && offset < end_; }

  // The last ones that were met. To look for their end takes several tries, each of which may take seconds.
  uint64_t begin_ = 0;
  uint64_t end_ = 0;
  bool disk_has_gone_ = false;  // It seems so, until it can read something again.
};

}  // namespace tessel
