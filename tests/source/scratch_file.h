// A temporary file with a unique name, because other test programs may run at the same time.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <string>
#include <vector>

#include "support/media_files.h"

namespace tessel::test {

class ScratchFile {
 public:
  explicit ScratchFile(const std::vector<uint8_t>& bytes) { WriteAll(path_, bytes); }
  ~ScratchFile() { std::filesystem::remove(path_); }
  ScratchFile(const ScratchFile&) = delete;
  ScratchFile& operator=(const ScratchFile&) = delete;

  const std::filesystem::path& path() const { return path_; }

 private:
  static inline int count_ = 0;
  const std::filesystem::path path_ =
      StreamFolder() / ("scratch-" + std::to_string(getpid()) + "-" + std::to_string(count_++));
};

}  // namespace tessel::test
