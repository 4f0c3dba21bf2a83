// What a jump into a program stream must know of its place, and the file itself tells.
#pragma once

#include <cstdint>

#include "base/os/file.h"
#include "source/key_frame_list.h"

namespace tessel {

// Whether an entry of the list is a P seek point, which needs the key frame before it: recorders put a stream map into
// the pack of every key frame, and into no other. Its size is 0 when the entry is a key frame itself, or has none
// before it.
KeyFrameEntry::Reference FindReference(SysFile* file, const CKeyFrameList& list, size_t index);

// How many bytes before a key frame of a program stream its map begins, which names the codec; 0 when there is none
// between the picture before it and this one.
uint32_t FindMapDistance(SysFile* file, uint64_t offset);

}  // namespace tessel
