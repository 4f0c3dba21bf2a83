// One coded picture, a frame or a field: the frame that it goes into, its slices, and the copy for the caller.
#pragma once

#include "codec/mpeg2/mpeg2_context.h"
#include "codec/mpeg2/mpeg2_start_codes.h"

namespace tessel {

// At the first slice: uses the picture header up and sets `second_field`. False: the slices have no headers to go with.
bool Mpeg2BeginPicture(Mpeg2DecContext& context);

// Of a picture that has begun, up to the first start code that is no slice. False: a slice was bad, none gave a
// macroblock, or a B picture lacks some. What was decoded serves as reference all the same.
bool Mpeg2DecodePicture(Mpeg2DecContext& context, Mpeg2StartCodes& codes);

// The frame of the picture just decoded, cut to the created size.
void Mpeg2CopyPictureOut(const Mpeg2DecContext& context, const Mpeg2PlaneSet& to);

}  // namespace tessel
