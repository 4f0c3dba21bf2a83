// Parses second-generation analysis data (sub-type 4), whose fields have fixed widths. Each function returns false if
// the unit is too short; the section may then be half written.
#pragma once

#include "base/media/private_info.h"

namespace tessel {

bool ParseSecondGeneration(ByteSpan unit, PrivateInfoRecord::Targets* section);
bool ParseSecondGeneration(ByteSpan unit, PrivateInfoRecord::Arrow* section);
bool ParseSecondGeneration(ByteSpan unit, PrivateInfoRecord::Items* section);
bool ParseSecondGeneration(ByteSpan unit, PrivateInfoRecord::Polygons* section);

}  // namespace tessel
