#include "picture/convert.h"

#include "core/os/memory.h"
#include "picture/picture_tools.h"
#include "picture/snapshot_file.h"

namespace tessel {
namespace {

bool IsBetween(int32_t value, int32_t low, int32_t high) { return value >= low && value <= high; }

SnapshotPicture MakePicture(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height,
                            int32_t type) {
  return {static_cast<uint32_t>(type), picture, picture_size, static_cast<uint32_t>(width),
          static_cast<uint32_t>(height)};
}

}  // namespace

bool ConvertToBmp(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height, int32_t type,
                  uint8_t* bmp, int32_t bmp_capacity, uint32_t* bmp_size) {
  if (!bmp_size || bmp_capacity < 0) return false;
  if (!IsBetween(width, 32, 6000) || !IsBetween(height, 32, 6000)) return false;
  if (type == kPicturePacked422 && !(IsBetween(width, 96, 3840) && IsBetween(height, 64, 3072))) return false;
  uint32_t length = static_cast<uint32_t>(bmp_capacity);
  const SnapshotPicture source = MakePicture(picture, picture_size, width, height, type);
  if (CPictureTools().EncodeBmp(source, bmp, &length) != TQ_OK) return false;
  *bmp_size = length;
  return true;
}

bool ConvertToBmpFile(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height, int32_t type,
                      const char* path) {
  if (!path || type == kPictureUnconverted) return false;
  if (!IsBetween(width, 32, 6000) || !IsBetween(height, 32, 6000)) return false;
  uint32_t size = static_cast<uint32_t>(CPictureTools::BmpSize(width, height));
  const AlignedBytes bmp = AllocAligned(size);
  return bmp &&
         ConvertToBmp(picture, picture_size, width, height, type, bmp.get(), static_cast<int32_t>(size), &size) &&
         WriteSnapshotFile(path, bmp.get(), size) == TQ_OK;
}

bool ConvertToJpeg(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height, int32_t type,
                   uint8_t* jpeg, uint32_t jpeg_capacity, uint32_t* jpeg_size) {
  if (!jpeg_size || !IsBetween(width, 32, 6000) || !IsBetween(height, 32, 6000)) return false;
  uint32_t length = jpeg_capacity;
  const SnapshotPicture source = MakePicture(picture, picture_size, width, height, type);
  const ResultCode result = CPictureTools().EncodeJpeg(source, jpeg, &length);
  if (result == TQ_ERR_PARAM) return false;  // refused arguments leave the caller's size alone
  *jpeg_size = result == TQ_OK ? length : 0;
  return result == TQ_OK;
}

bool ConvertToJpegFile(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height, int32_t type,
                       const char* path) {
  return CPictureTools().SaveJpegFile(MakePicture(picture, picture_size, width, height, type), path) == TQ_OK;
}

}  // namespace tessel
