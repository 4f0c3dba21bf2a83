// Finds out whether a camera has started again in the middle of a recording without an index. Its frame numbers then
// start over, and in some cases its stamps and dates too, so the last picture's number doesn't say how many there are.
#pragma once

#include "core/player/place_reader.h"

namespace tessel {

// Updates `video.numbers`, and if necessary the count of the pictures. `found` is a picture that was searched for by
// its number, if there is one. If it is about where its number suggests, nothing is read, and the numbers stay
// unchecked. Otherwise, this reads a few pictures. The caller must hold the turns of display and pump.
void CheckNumbers(ModuleChain& chain, const std::optional<PicturePlace>& found, VideoTrackInfo* video);

}  // namespace tessel
