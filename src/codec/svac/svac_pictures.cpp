#include "codec/svac/svac_pictures.h"

#include <cstring>

#include "codec/common/borders.h"
#include "codec/common/paired_chroma.h"
#include "codec/common/rows.h"
#include "codec/svac/svac_decoder.h"

namespace tessel {
namespace {

void PadOnce(const SvacLayout& layout, SvacPlanes& planes) {
  const uint32_t part = !layout.fieldPicFlag     ? kSvacPaddedFrame
                        : layout.bottomFieldFlag ? kSvacBottomField
                                                 : kSvacTopField;
  if (planes.paddedFieldMask & part) return;
  planes.paddedFieldMask = layout.fieldPicFlag ? (planes.paddedFieldMask & kSvacBothFields) | part : part;
  const SvacSamples origin = layout.Origin(planes);
  PadTopAndBottom(origin.luma - kSvacSideBorder, layout.picStride(), layout.rows(), kSvacBorderRows);
  PadTopAndBottom(origin.chroma - kSvacSideBorder, layout.picStride(), layout.rows() / 2, kSvacBorderRows / 2);
}

// Fills the last row if the number of rows is odd, because two fields leave it unwritten.
void RepeatLastRow(uint8_t* plane, size_t width, int rows) {
  if (rows > 1 && rows % 2 != 0) std::memcpy(plane + (rows - 1) * width, plane + (rows - 2) * width, width);
}

}  // namespace

void SvacPadPictureSides(SvacDecoder& d) {
  const SvacSlice& slice = d.slice;
  const ptrdiff_t stride = slice.picStride();
  const auto width = static_cast<int>(stride);
  lanes::PadSides<1, kSvacSideBorder>(d.target.luma - kSvacSideBorder, width, stride, slice.rows());
  lanes::PadSides<lanes::kPair, kSvacSideBorder>(d.target.chroma - kSvacSideBorder, width, stride, slice.rows() / 2);
}

void SvacPadReferences(SvacDecoder& d) {
  const SvacSlice& slice = d.slice;
  for (SvacPicture& picture : d.pictures) {
    SvacPlanes& planes = picture.layers[slice.layer];
    if (!slice.fieldPicFlag) {
      if (picture.refFieldMask == kSvacBothFields) PadOnce(slice, planes);
      continue;
    }
    if (picture.refFieldMask & kSvacTopField) PadOnce(slice.Field(false), planes);
    if (picture.refFieldMask & kSvacBottomField) PadOnce(slice.Field(true), planes);
  }
  if (slice.layer == kSvacEnhancementLayer) {
    PadOnce(d.Layout(kSvacBaseLayer), d.pictures[kSvacCurrent].layers[kSvacBaseLayer]);
  }
}

void SvacOutputPicture(const SvacDecoder& d, const SvacPicture& picture, SvacLayer layer, VideoDecIo& io) {
  const int halved = d.spatialLayersFlag && layer == kSvacBaseLayer;
  io.out_width = d.outputWidth >> halved;
  io.out_height = d.outputHeight >> halved;
  SvacLayout layout = d.Layout(layer);
  const ptrdiff_t stride = layout.picStride();
  const int parts = layout.fieldPicFlag ? 2 : 1, rows = io.out_height / parts, pairs = io.out_width / 2;
  const bool interleaved = io.output_format != 0;
  const size_t width = io.out_width, chroma_width = interleaved ? 2 * pairs : pairs;
  const size_t chroma_bytes = chroma_width * (rows / 2);
  const PicturePlanes& out = io.planes[0];
  for (int part = 0; part < parts; ++part) {
    layout.bottomFieldFlag = part == 1;
    const SvacSamples origin = layout.Origin(picture.layers[layer]);
    CopyRows(out.y + part * rows * width, width, origin.luma, stride, width, rows);
    uint8_t* const cb = out.cb + part * chroma_bytes;
    if (!d.slice.hasChroma()) {
      std::memset(cb, 128, chroma_bytes);
      if (!interleaved) std::memset(out.cr + part * chroma_bytes, 128, chroma_bytes);
    } else if (interleaved) {
      CopyRows(cb, chroma_width, origin.chroma, stride, chroma_width, rows / 2);
    } else {
      lanes::SplitChromaPlanes(origin.chroma, stride, cb, out.cr + part * chroma_bytes, pairs, rows / 2);
    }
  }
  if (!layout.fieldPicFlag) return;
  RepeatLastRow(out.y, width, io.out_height);
  RepeatLastRow(out.cb, chroma_width, io.out_height / 2);
  if (!interleaved) RepeatLastRow(out.cr, chroma_width, io.out_height / 2);
}

}  // namespace tessel
