#include "source/own_groups.h"

namespace tessel {

size_t FindGroup(ByteSpan bytes, size_t from) {
  while (from + 4 <= bytes.size()) {
    const void* one = std::memchr(&bytes[from], 1, bytes.size() - from - 3);
    if (!one) break;
    from = static_cast<size_t>(static_cast<const uint8_t*>(one) - bytes.data());
    if (LoadLe32(&bytes[from]) == 1) return from;
    ++from;
  }
  return bytes.size();
}

}  // namespace tessel
