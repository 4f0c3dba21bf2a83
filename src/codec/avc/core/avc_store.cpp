#include "codec/avc/core/avc_store.h"

#include <bit>

#include "codec/avc/core/avc_dpb.h"

namespace tessel {

int AVCDEC_ClaimFrameStore(AvcStoreList& stores) {
  for (int i = 0; i < stores.store_count; ++i) {
    AvcPicture& picture = stores.pictures[i];
    if (picture.in_use.exchange(true)) continue;
    for (AvcRowProgress& progress : picture.progress) progress.Reset();
    return i;
  }
  return kAvcNoStore;
}

void AVCDEC_ReleaseFrameStores(AvcStoreList& stores, uint64_t which) {
  for (; which != 0; which &= which - 1) stores.pictures[std::countr_zero(which)].in_use = false;
}

}  // namespace tessel
