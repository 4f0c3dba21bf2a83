#include "render/shown_part.h"

#include "picture/rotate.h"

namespace tessel {
namespace {

// Returns where `part` of a width x height picture is after rotation.
PicturePart RotatePart(const PicturePart& part, int32_t rotation, int32_t width, int32_t height) {
  switch (rotation) {
    case kRotateLeft:
      return {part.top, width - part.right, part.bottom, width - part.left};
    case kRotateRight:
      return {height - part.bottom, part.left, height - part.top, part.right};
    case kRotateHalf:
      return {width - part.right, height - part.bottom, width - part.left, height - part.top};
    default:
      return part;
  }
}

// The inverse of RotatePart. Returns where `part` of the rotated picture is in the decoded picture of width x height.
PicturePart RotateRegionRect(const PicturePart& part, int32_t rotation, int32_t width, int32_t height) {
  if (!SwapsWidthAndHeight(rotation)) return RotatePart(part, rotation, width, height);
  return RotatePart(part, rotation == kRotateLeft ? kRotateRight : kRotateLeft, height, width);
}

}  // namespace

bool SwapsWidthAndHeight(int32_t rotation) { return rotation == kRotateLeft || rotation == kRotateRight; }

// Maps the part back into the decoded picture, and then forward with the current rotation. So a part that was selected
// before the picture was rotated still shows the same content.
PicturePart ShownPart(const RegionSettings& settings, int32_t width, int32_t height) {
  const PicturePart whole = {0, 0, width, height};
  const PicturePart& part = settings.part;
  const PicturePart limits = RotatePart(whole, settings.part_rotation, width, height);
  const bool fits = part.IsLargeEnough() && part.left >= 0 && part.top >= 0 && part.right <= limits.right &&
                    part.bottom <= limits.bottom;
  return RotatePart(fits ? RotateRegionRect(part, settings.part_rotation, width, height) : whole, settings.rotation,
                    width, height);
}

}  // namespace tessel
