// The reference lists of a slice and what is derived from them (clauses 8.2.4, 8.4.1.2.3, 8.4.2.3.1).
#pragma once

#include "codec/avc/core/avc_dpb.h"
#include "codec/avc/core/avc_types.h"

namespace tessel {

// Fills the lists of c.slice, whose header is read and whose order count is set. A reference that the stream names but
// that is not there is replaced by the latest one: a stream that is joined between IDR pictures names such. False when
// there is none at all.
bool AVCDEC_BuildRefLists(AvcDecContext& c, const AvcSps& sps, const AvcDpb& dpb, const AvcCurrent& current,
                          const AvcPicture* stores);

}  // namespace tessel
