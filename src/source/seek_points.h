// Finds details about a program stream's key frames. Seeks need them, but stored indexes don't contain them.
#pragma once

#include <cstdint>

#include "base/os/file.h"
#include "source/key_frame_list.h"

namespace tessel {

// Returns the key frame to which an entry of the list refers, if the entry is a P frame. In recordings whose index
// lists P frames, a pack contains a stream map only if a key frame begins in it. The `size` of the result is 0 if the
// entry is a key frame itself, or if no key frame precedes it.
KeyFrameEntry::Reference FindReference(SysFile* file, const CKeyFrameList& list, size_t index);

// Returns the distance in bytes from a key frame back to its stream map, which specifies the codec. Returns 0 if there
// is no map between the previous picture and this one, or if the map is more than 12 KB away.
uint32_t FindMapDistance(SysFile* file, uint64_t offset);

}  // namespace tessel
