// Where a decoder lies in the caller's memory: block 0 holds the decoder and what its threads work with, each further
// block one frame store. The same code measures the blocks and fills them.
#pragma once

#include "codec/avc/avcdec.h"

namespace tessel {

// Both take parameters that are in range. The first writes mem_sizes.
void AvcPlanMemory(AvcDecParams& params);
// Clears the blocks and makes a decoder, without its threads, in them. Null: a block is missing, small or not aligned.
AvcDecoder* AvcLayOutDecoder(const AvcDecParams& params);

}  // namespace tessel
