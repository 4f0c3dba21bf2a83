// Parses second-generation analysis data (sub-type 4), whose fields have fixed widths. Each function returns false if
// the unit is too short; the section may then be half written.
#pragma once

#include "base/media/private_info.h"

namespace tessel {

bool ParseSecondGeneration(ByteSpan unit, KAVRA_TARGETS* section);
bool ParseSecondGeneration(ByteSpan unit, KAVRA_ARROW* section);
bool ParseSecondGeneration(ByteSpan unit, KAVRA_LINE_LABELS* section);
bool ParseSecondGeneration(ByteSpan unit, KAVRA_COUNTING_LINES* section);

}  // namespace tessel
