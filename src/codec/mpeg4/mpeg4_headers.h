// Reads the headers of an MPEG-4 stream into the context (ISO/IEC 14496-2 6.2). Marker bits are not checked.
#pragma once

#include "codec/mpeg4/mpeg4_context.h"

namespace tessel {

// Read a header, which begins with the byte after its start code. A layer that is not supported leaves the context
// unchanged.
CodecResult Mpeg4ReadVisualObject(ByteSpan header);
CodecResult Mpeg4ReadVol(Mpeg4DecContext& context, ByteSpan header);

// Reads the header of a VOP. If the VOP is coded, the context's reader is then at its first macroblock.
CodecResult Mpeg4ReadVopHeader(Mpeg4DecContext& context, ByteSpan vop);

// Whether a resync marker follows. Before it, a 0 and ones fill up the current byte. The marker has `marker_bits` bits,
// all zeros except for a final 1.
inline bool Mpeg4IsResyncMarker(SliceReader& bits, int marker_bits) {
  bits.Refill();
  const int ones = (bits.BitsInWindow() - 1) & 7;
  return bits.Window() >> (63 - ones - marker_bits) == (((uint64_t{1} << ones) - 1) << marker_bits | 1);
}

// Reads the header of a video packet, beginning with the padding before its resync marker. Updates the context, and
// returns the number of the packet's first macroblock.
int Mpeg4ReadVideoPacketHeader(Mpeg4DecContext& context);

}  // namespace tessel
