// Brings the analysis records of one picture together.
#pragma once

#include "core/media/private_info.h"

namespace tessel {

// Copies the sections that `source` has; the others of `target` stay. Sections that are valid only during their own
// delivery are left out.
void MergePrivateInfo(const PrivateInfoRecord& source, PrivateInfoRecord* target);

}  // namespace tessel
