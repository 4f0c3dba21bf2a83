// Stored index data cannot say that an entry is a P seek point, which needs the key frame before it. The program stream
// can: recorders put a stream map into the pack of every key frame, and into no other.
#pragma once

#include "base/os/file.h"
#include "source/key_frame_list.h"

namespace tessel {

// Of an entry of the list. Its size is 0 when the entry is a key frame itself, or has none before it.
KeyFrameEntry::Reference FindReference(SysFile* file, const CKeyFrameList& list, size_t index);

}  // namespace tessel
