// The lines of text that a device wants written into its pictures, in either of their two forms.
#pragma once

#include "base/media/private_info.h"

namespace tessel {

// Replaces the whole section. False: the unit is malformed, and the section may be half written.
bool ParseTextList(ByteSpan unit, PrivateInfoRecord::Text* section);

}  // namespace tessel
