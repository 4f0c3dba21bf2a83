// Decodes the six blocks of a macroblock, from their codes to the samples in frame_current (ISO/IEC 14496-2 7.4).
#pragma once

#include "codec/mpeg4/mpeg4_context.h"

namespace tessel {

// The part of a macroblock's header that describes its blocks.
struct Mpeg4Texture {
  uint32_t cbp = 0;        // blocks with coefficients, from 32 for the first to 1 for Cr
  bool field_dct = false;  // blocks 0 and 1 hold the top field, 2 and 3 the bottom one
  // The following members are used only for intra macroblocks.
  bool ac_pred_flag = false;
  bool separate_dc = false;  // the DC has its own code
};

// Decodes an intra macroblock. Returns false if the data is damaged; coefficients may then remain in the buffer.
bool Mpeg4DecodeIntraMb(Mpeg4DecContext& context, const Mpeg4MbCursor& at, Mpeg4Texture texture);
// Decodes the coded blocks of an inter macroblock, and adds them to the prediction. Returns false if the data is
// damaged; coefficients may then remain in the buffer.
bool Mpeg4DecodeInterResidual(Mpeg4DecContext& context, const Mpeg4MbCursor& at, Mpeg4Texture texture);

}  // namespace tessel
