// The steps of decoding, from the access unit down to the macroblock. Functions that return a bool return false if the
// data is damaged.
#pragma once

#include <span>

#include "codec/svac/svac_decoder.h"
#include "codec/svac/svacdec.h"

namespace tessel {

// --- The access unit ---

// Decodes the NAL units of an access unit, then copies the picture to `io` and makes it a reference.
CodecResult SVACDEC_DecodeNalUnits(SvacDecoder& d, std::span<uint8_t> access_unit, VideoDecIo& io, SvacExtInfo& ext);

// Reads a surveillance extension unit, which is a list of records that ends with 0x80. Each record begins with a type
// byte. After a failure, `ext` contains what was read before it.
bool SVACDEC_ReadExtensionUnits(SvacBitReader& bits, SvacExtInfo& ext);

enum class SvacSliceResult {
  kFailed,    // the macroblocks before the failure are kept
  kDecoded,   // the frame or field is not complete yet
  kComplete,  // the slice has completed its frame or field
};
// Reads a slice from the decoder's bit reader, beginning with its header, and decodes it.
SvacSliceResult SVACDEC_DecodeSlice(SvacDecoder& d, SvacNalHeader nal);

// --- The macroblock ---

// Decodes an intra macroblock. Type 0 has 4x4 blocks, all others have 8x8 blocks. Without arithmetic coding, the other
// types also determine the block pattern.
bool SVACDEC_DecodeIntraMb(SvacDecoder& d, uint32_t intra_type);
bool SVACDEC_DecodeInterMb(SvacDecoder& d, SvacMbType type);
// Fills a macroblock that no slice contains, by enlarging the base layer or by copying the previous picture.
void SVACDEC_FillBackgroundMb(SvacDecoder& d);

// Predicts a macroblock from the motion cells of both lists. Slices call this function or
// SVACDEC_ReconstructInterWeightedP through interRecon.
void SVACDEC_ReconstructInter(SvacDecoder& d, int mb_type);
// Do the same as SVACDEC_ReconstructInter, with weights if the slice or the macroblock switches them on. Only tests
// call the function for B slices, which the decoder rejects.
void SVACDEC_ReconstructInterWeightedP(SvacDecoder& d, int mb_type);
void SVACDEC_ReconstructInterWeightedB(SvacDecoder& d, int mb_type);

// Predict a macroblock of the enhancement layer from the same position in the base layer, whose border must be filled.
void SVACDEC_UpsampleBaseLuma(SvacDecoder& d);
void SVACDEC_UpsampleBaseChroma(SvacDecoder& d);

// Read the coefficients of a block, scale and transform them, and add them to the prediction in the picture. If that
// fails, nothing is added and coefBuf is zero.
bool SVACDEC_DecodeLumaBlock8x8(SvacDecoder& d, bool intra, uint8_t* dst);
bool SVACDEC_DecodeLumaBlock4x4(SvacDecoder& d, uint8_t* dst);
// Reads and transforms the residual of the chroma components that mbCbp selects, and adds it to the prediction.
bool SVACDEC_DecodeChromaResidual(SvacDecoder& d);

// Applies the loop filter to the left and top edges of a macroblock and, in luma, to the edges inside it. Slices call
// one of the next two functions through deblockMb, right after reconstructing the macroblock.
void SVACDEC_DeblockMb(SvacDecoder& d, int mb_type);
// Does the same as SVACDEC_DeblockMb, with the thresholds that SvacSetSliceThresholds has derived from the slice's QP.
void SVACDEC_DeblockMbFixedQp(SvacDecoder& d, int mb_type);
void SvacSetSliceThresholds(SvacDecoder& d);

}  // namespace tessel
