// The layout of a decoder in the caller's memory: block 0 holds the decoder and its threads' working memory, and each
// further block holds one frame store. The same code measures the blocks and fills them.
#pragma once

#include "codec/avc/avcdec.h"

namespace tessel {

// Computes the sizes of all blocks and writes them to mem_sizes. The parameters must have been checked.
void AvcPlanMemory(AvcDecParams& params);
// Creates a decoder in the blocks, without starting its threads. Returns null if a block is missing, too small or
// misaligned. The parameters must have been checked.
AvcDecoder* AvcLayOutDecoder(const AvcDecParams& params);

}  // namespace tessel
