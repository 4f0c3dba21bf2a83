// Snapshots of the current picture.
#include "capi/port_call.h"

namespace tessel {
namespace {

KAVRA_BOOL TakeSnapshot(int32_t port, _TQ_PICTURE_ format, uint8_t* buffer, uint32_t buffer_size,
                        uint32_t* picture_size) {
  return Do(port, kQuery, [=](CPortRecord& record) {
    if (!buffer || !picture_size) return TQ_ERR_PARAM;
    *picture_size = buffer_size;
    return TQ_GetPictureData(record.player, {format, record.jpeg_quality, buffer, picture_size});
  });
}

KAVRA_BOOL TakeCrop(int32_t port, _TQ_PICTURE_ format, TQ_CROP_PIC_INFO* info) {
  return Do(port, kQuery, [=](CPortRecord& record) {
    return info ? TQ_GetCropPictureData(record.player, format, record.jpeg_quality, info) : TQ_ERR_PARAM;
  });
}

}  // namespace
}  // namespace tessel

using namespace tessel;

KAVRA_BOOL Kavra_GetBMP(int32_t port, uint8_t* buffer, uint32_t buffer_size, uint32_t* picture_size) {
  return TakeSnapshot(port, kPictureBmp, buffer, buffer_size, picture_size);
}
KAVRA_BOOL Kavra_GetJPEG(int32_t port, uint8_t* buffer, uint32_t buffer_size, uint32_t* picture_size) {
  return TakeSnapshot(port, kPictureJpeg, buffer, buffer_size, picture_size);
}
KAVRA_BOOL Kavra_GetCropBMP(int32_t port, TQ_CROP_PIC_INFO* info) { return TakeCrop(port, kPictureBmp, info); }
KAVRA_BOOL Kavra_GetCropJPEG(int32_t port, TQ_CROP_PIC_INFO* info) { return TakeCrop(port, kPictureJpeg, info); }

KAVRA_BOOL Kavra_SetJpegQuality(int32_t quality) {
  for (CPortRecord& record : CPortTable::Get().Records()) record.SetJpegQuality(quality);
  return 1;
}
