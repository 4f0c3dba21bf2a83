// The reference lists of a slice and what is derived from them (H.264 8.2.4, 8.4.1.2.3, 8.4.2.3.1).
#pragma once

#include "codec/avc/core/avc_dpb.h"
#include "codec/avc/core/avc_types.h"

namespace tessel {

// Builds the reference lists of c.slice, whose header must have been read. `current` holds the order counts of its
// frame or field. Entries without a picture are filled with the latest reference. Returns false if a P or B slice has
// no reference at all. Once an IDR picture has been decoded, also returns false if a command names a missing reference.
bool AVCDEC_BuildRefLists(AvcDecContext& c, const AvcSequence& sequence, const AvcDpbFrame& current,
                          AvcStoreList& stores);

}  // namespace tessel
