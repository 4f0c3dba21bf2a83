// The way of an access unit: each NAL unit to its parser, then the picture out and among the references.
#pragma once

#include <span>

#include "codec/svac/svacdec.h"

namespace tessel {

CodecResult SVACDEC_DecodeNalUnits(SvacDecoder& d, std::span<uint8_t> access_unit, VideoDecIo& io, SvacExtInfo& ext);

}  // namespace tessel
