// Writes one block of levels, which are passed in scan order.
#pragma once

#include <span>

#include "codec/avc/writer/cabac_encoder.h"
#include "codec/avc/writer/headers.h"

namespace tessel::test::avc {

// Writes a block with CAVLC (clause 9.2). `nc` is nC, or -1 for chroma DC.
void WriteCavlcBlock(std::span<const int> levels, int nc, BitWriter& bits);

class CabacWriter : public CabacEncoder {
 public:
  explicit CabacWriter(const Slice& slice);

  bool Put(int context, bool bin) {
    Encode(states_[context], bin);
    return bin;
  }
  // Writes an Exp-Golomb suffix of order k.
  void PutSuffix(int value, int k);
  // Writes what follows a coded_block_flag of 1. `category` is ctxBlockCat.
  void PutBlock(std::span<const int> levels, int category);

 private:
  bool field_;
  uint8_t states_[avc_cabac::kContextCount];
};

}  // namespace tessel::test::avc
