// Reads the marker segments of a JPEG picture (T.81 annex B).
#pragma once

#include "codec/mjpeg/decoder.h"

namespace tessel {

bool IsJpegSamplingCode(uint32_t code);

// Skips all segments before the frame header, then reads the frame header.
CodecResult MJPEGDEC_FindFrameHeader(ByteSpan input, JpegFrame* frame);

// Decodes one picture into the decoder's planes. It ends at EOI, at the next picture or at the end of the input.
CodecResult MJPEGDEC_DecodeMarkers(MjpegDecoder* decoder, ByteSpan input);

}  // namespace tessel
