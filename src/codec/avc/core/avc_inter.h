// Inter prediction of the current macroblock into the picture.
#pragma once

#include "codec/avc/core/avc_types.h"

namespace tessel {

// May wait for rows of reference pictures that other threads decode.
void AVCDEC_PredictInter(AvcDecContext& c);

}  // namespace tessel
