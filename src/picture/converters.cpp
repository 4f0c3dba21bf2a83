#include "picture/converters.h"

#include "base/os/memory.h"

namespace tessel {
namespace {

bool ConvertYV12ToRgb32(uint8_t* out, const SnapshotPicture& picture) {
  if (!picture.IsWholeYv12()) return false;
  const Yv12Layout layout(picture.width, picture.height);
  IMG_YV12ToRGB32(picture.data, picture.data + layout.cb, picture.data + layout.cr, out, size_t{picture.width} * 4,
                  picture.width, picture.height, picture.colours);
  return true;
}

// Converts the picture by way of a planar copy, which has only the chroma of the even rows.
bool ConvertPacked422ToRgb32(uint8_t* out, const SnapshotPicture& picture) {
  const uint32_t width = picture.width;
  const uint32_t height = picture.height;
  if (!kDefaultSizes.Hold(picture) || width % 2 != 0 || height % 2 != 0) return false;
  if (!picture.data || picture.length != size_t{width} * height * 2) return false;
  const Yv12Layout layout(width, height);
  const AlignedBytes planar = AllocAligned(layout.size);
  if (!planar) return false;
  uint8_t* y = planar.get();
  uint8_t* cb = planar.get() + layout.cb;
  uint8_t* cr = planar.get() + layout.cr;
  const uint8_t* pair = picture.data;
  for (uint32_t row = 0; row < height; ++row) {
    for (uint32_t x = 0; x < width / 2; ++x, pair += 4) {
      *y++ = pair[1];
      *y++ = pair[3];
      if (row % 2 != 0) continue;
      *cb++ = pair[0];
      *cr++ = pair[2];
    }
  }
  return ConvertYV12ToRgb32(out, {kPictureYv12, planar.get(), layout.size, width, height});
}

}  // namespace

bool ConvertYuvToRgb32(uint8_t* out, const SnapshotPicture& picture) {
  switch (picture.type) {
    case kPicturePacked422:
      return ConvertPacked422ToRgb32(out, picture);
    case kPictureYv12:
      return ConvertYV12ToRgb32(out, picture);
    default:
      return picture.type == kPictureUnconverted;
  }
}

}  // namespace tessel
