#include "splitter/private_keys.h"

#include <mutex>

namespace tessel {
namespace {

constinit std::mutex mutex;  // a leaf; guards keys
constinit PrivateKeys keys = kDefaultPrivateKeys;

}  // namespace

void SetPrivateKeys(const PrivateKeys& new_keys) {
  std::lock_guard lock(mutex);
  keys = new_keys;
}

PrivateKeys GetPrivateKeys() {
  std::lock_guard lock(mutex);
  return keys;
}

}  // namespace tessel
