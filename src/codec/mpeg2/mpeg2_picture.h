// Decodes one coded picture, either a frame or a field, and copies finished frames to the caller.
#pragma once

#include "codec/mpeg2/mpeg2_context.h"
#include "codec/mpeg2/mpeg2_start_codes.h"

namespace tessel {

// Begins a picture, and must be called at its first slice. Consumes the picture header and sets `second_field`. Returns
// false if the picture has no valid header.
bool Mpeg2BeginPicture(Mpeg2DecContext& context);

// Decodes the slices of the picture, up to the next start code that doesn't begin a slice. Returns false if a slice is
// bad, if the slices contain no macroblock or more than twice as many as the picture, or if a B picture is incomplete.
// An I or P picture becomes a reference in any case.
bool Mpeg2DecodePicture(Mpeg2DecContext& context, Mpeg2StartCodes& codes);

// Copies the frame that contains the last decoded picture to the caller's planes, cropped to the size that the decoder
// was created with.
void Mpeg2CopyPictureOut(const Mpeg2DecContext& context, const Mpeg2PlaneSet& to);

}  // namespace tessel
