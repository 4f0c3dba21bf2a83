// Writing a finished snapshot to disk.
#pragma once

#include <cstdint>

#include "base/os/result_code.h"

namespace tessel {

// Replaces an existing file. TQ_ERR_ORDER when the file cannot be created, TQ_ERR_NO_OBJECT when not all bytes reached
// it (a full disk).
ResultCode WriteSnapshotFile(const char* path, const uint8_t* bytes, uint32_t size);

}  // namespace tessel
