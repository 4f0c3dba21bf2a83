// Parses the lines of text that a device sends to be drawn over its pictures. They are sent in one of two forms.
#pragma once

#include "base/media/private_info.h"

namespace tessel {

// Replaces the whole section. Returns false if the unit is malformed; the section may then be half written.
bool ParseTextList(ByteSpan unit, KAVRA_TEXT* section);

}  // namespace tessel
