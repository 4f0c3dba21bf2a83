// Checks whether the unread bytes of a live stream begin with a complete unit of its container. An incomplete unit is
// not reported as waiting data.
#pragma once

#include "base/bytes/byte_reader.h"
#include "base/media/ids.h"

namespace tessel {

using UnitTest = bool (*)(ByteSpan);
// Returns the test for a container, or null if any bytes are reported as waiting data.
UnitTest WholeUnitTest(SystemFormat format);

}  // namespace tessel
