#include "source/file_demux.h"

#include <algorithm>
#include <new>

namespace tessel {

ResultCode BufferedDemux::Init() {
  Release();
  buffer_.reset(new (std::nothrow) uint8_t[kCapacity]);  // not filled: pages that nobody writes cost nothing
  return buffer_ ? TQ_OK : TQ_ERR_NOT_SUPPORTED;
}

void BufferedDemux::Release() {
  buffer_.reset();
  length_ = 0;
}

ResultCode BufferedDemux::InputData(ByteSpan bytes) {
  if (!buffer_ || bytes.size() > kCapacity - length_) return TQ_ERR_ORDER;
  std::ranges::copy(bytes, buffer_.get() + length_);
  length_ += bytes.size();
  return TQ_OK;
}

}  // namespace tessel
