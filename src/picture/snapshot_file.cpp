#include "picture/snapshot_file.h"

#include "base/os/file.h"

namespace tessel {

ResultCode WriteSnapshotFile(const char* path, const uint8_t* bytes, uint32_t size) {
  SysFile* file = SYS_OpenFile(path, kFileCreate);
  if (!file) return TQ_ERR_ORDER;
  const bool written = SYS_WriteFile(file, size, bytes) == size;
  const bool closed = SYS_CloseFile(file);
  return written && closed ? TQ_OK : TQ_ERR_NO_OBJECT;
}

}  // namespace tessel
