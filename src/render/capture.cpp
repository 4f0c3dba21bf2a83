#include "render/capture.h"

#include <algorithm>
#include <cstring>

namespace tessel {
namespace {

constexpr uint32_t kBlock = 16;

void CopyPlane(const uint8_t* from, uint32_t step, const PicturePart& part, uint8_t* to) {
  from += size_t{part.top} * step + part.left;
  for (uint32_t row = 0; row < part.height; ++row, from += step, to += part.width) std::memcpy(to, from, part.width);
}

}  // namespace

bool CropPicture(uint32_t width, uint32_t height, _TQ_RECT_* rect, PicturePart* part) {
  // As unsigned numbers, what lies left of the picture or above it is too large as well.
  const auto cut = [](int32_t* first, int32_t* last, uint32_t size, uint32_t* start, uint32_t* length) {
    if (size < kBlock || static_cast<uint32_t>(*first) >= size || static_cast<uint32_t>(*last) >= size) return false;
    if (*first > *last) return false;
    *first &= ~1;  // a whole chroma sample
    if (static_cast<uint32_t>(*first) + kBlock > size) {
      *first = static_cast<int32_t>(size - kBlock);
      *last = static_cast<int32_t>(size - 1);
    }
    *start = static_cast<uint32_t>(*first);
    *length = static_cast<uint32_t>(*last - *first + 1) / kBlock * kBlock;
    return true;
  };
  _TQ_RECT_ cropped = *rect;
  if (!cut(&cropped.left, &cropped.right, width, &part->left, &part->width)) return false;
  if (!cut(&cropped.top, &cropped.bottom, height, &part->top, &part->height)) return false;
  *rect = cropped;
  return true;
}

ResultCode Snapshot::Take(const FrameNode& frame, _TQ_RECT_* rect) {
  const uint32_t width = frame.record.width, height = frame.record.height;
  PicturePart part = {0, 0, width, height};
  if (rect && !CropPicture(width, height, rect, &part)) return TQ_ERR_PARAM;
  const size_t size = PictureBytes(part.width, part.height);
  if (size == 0) return TQ_ERR_PARAM;
  bytes_ = AllocAligned(size);
  if (!bytes_) return TQ_ERR_ALLOC;
  picture_ = {.data = bytes_.get(), .length = size, .width = part.width, .height = part.height};
  if (!rect) {
    std::memcpy(bytes_.get(), frame.data(), size);
    return TQ_OK;
  }
  const uint8_t* from = frame.data();
  uint8_t* to = bytes_.get();
  CopyPlane(from, width, part, to);
  from += size_t{width} * height;
  to += size_t{part.width} * part.height;
  const PicturePart chroma = {part.left / 2, part.top / 2, part.width / 2, part.height / 2};
  for (int plane = 0; plane < 2; ++plane) {
    CopyPlane(from, width / 2, chroma, to);
    from += size_t{width / 2} * (height / 2);
    to += size_t{chroma.width} * chroma.height;
  }
  return TQ_OK;
}

ResultCode Snapshot::Encode(const PictureRequest& request) const {
  if (!request.buffer || !request.length) return TQ_ERR_PARAM;
  CPictureTools tools;
  ResultCode result = TQ_ERR_NOT_SUPPORTED;
  if (request.format == kPictureJpeg) {
    tools.SetJpegQuality(request.jpeg_quality);
    result = tools.EncodeJpeg(picture_, request.buffer, request.length);
  } else if (request.format == kPictureBmp) {
    result = tools.EncodeBmp(picture_, request.buffer, request.length);
  }
  return result == TQ_ERR_NO_ROOM ? TQ_ERR_BUFFER_SMALL : result;
}

ResultCode Snapshot::Save(_TQ_PICTURE_ format, int32_t quality, const char* path) const {
  CPictureTools tools;
  if (format == kPictureBmp) return tools.SaveBmpFile(picture_, path);
  if (format != kPictureJpeg) return TQ_ERR_NOT_SUPPORTED;
  tools.SetJpegQuality(quality);
  return tools.SaveJpegFile(picture_, path);
}

}  // namespace tessel
