// Snapshots, conversions, and private data drawn over the pictures.
#include "capi/port_call.h"
#include "picture/convert.h"

namespace tessel {
namespace {

KAVRA_BOOL TakeSnapshot(int32_t port, _TQ_PICTURE_ format, uint8_t* buffer, uint32_t buffer_size,
                        uint32_t* picture_size) {
  return Do(port, kAsks, [=](CPortRecord& record) {
    if (!buffer || !picture_size) return TQ_ERR_PARAM;
    *picture_size = buffer_size;
    return TQ_GetPictureData(record.player, {format, record.jpeg_quality, buffer, picture_size});
  });
}

KAVRA_BOOL TakeCrop(int32_t port, _TQ_PICTURE_ format, ::TQ_CROP_PIC_INFO* info) {
  return Do(port, kAsks, [=](CPortRecord& record) {
    if (!info) return TQ_ERR_PARAM;
    _TQ_RECT_ rect;
    if (info->rect) rect = {info->rect->left, info->rect->top, info->rect->right, info->rect->bottom};
    TQ_CROP_PIC_INFO crop = {info->buffer, info->buffer_size, 0, 0, 0, info->rect ? &rect : nullptr};
    const ResultCode result = TQ_GetCropPictureData(record.player, format, record.jpeg_quality, &crop);
    if (result != TQ_OK) return result;
    info->picture_size = info->buffer_size = crop.picture_size;
    info->width = crop.width;
    info->height = crop.height;
    if (info->rect) *info->rect = {rect.left, rect.top, rect.right, rect.bottom};
    return TQ_OK;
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
KAVRA_BOOL Kavra_GetCropBMP(int32_t port, ::TQ_CROP_PIC_INFO* info) { return TakeCrop(port, kPictureBmp, info); }
KAVRA_BOOL Kavra_GetCropJPEG(int32_t port, ::TQ_CROP_PIC_INFO* info) { return TakeCrop(port, kPictureJpeg, info); }

KAVRA_BOOL Kavra_SetJpegQuality(int32_t quality) {
  for (CPortRecord& record : CPortTable::Get().Records()) record.SetJpegQuality(quality);
  return 1;
}

KAVRA_BOOL Kavra_ConvertToBmp(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height,
                              int32_t type, uint8_t* bmp, int32_t bmp_room, uint32_t* bmp_size) {
  return ConvertToBmp(picture, picture_size, width, height, type, bmp, bmp_room, bmp_size);
}
KAVRA_BOOL Kavra_ConvertToBmpFile(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height,
                                  int32_t type, const char* path) {
  return ConvertToBmpFile(picture, picture_size, width, height, type, path);
}
KAVRA_BOOL KAvra_ConvertToBmpFile(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height,
                                  int32_t type, const char* path) {
  return ConvertToBmpFile(picture, picture_size, width, height, type, path);
}
KAVRA_BOOL Kavra_ConvertToJpeg(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height,
                               int32_t type, uint8_t* jpeg, uint32_t jpeg_room, uint32_t* jpeg_size) {
  return ConvertToJpeg(picture, picture_size, width, height, type, jpeg, jpeg_room, jpeg_size);
}
KAVRA_BOOL Kavra_ConvertToJpegFile(const uint8_t* picture, uint32_t picture_size, int32_t width, int32_t height,
                                   int32_t type, const char* path) {
  return ConvertToJpegFile(picture, picture_size, width, height, type, path);
}

KAVRA_BOOL Kavra_RenderPrivateData(int32_t port, uint32_t types, uint32_t on) {
  return Forward(port, kActs, TQ_RenderPrivateData, types, static_cast<int32_t>(on));
}
KAVRA_BOOL Kavra_RenderPrivateDataEx(int32_t port, uint32_t type, uint32_t part, uint32_t on) {
  return Forward(port, kActs, TQ_RenderPrivateDataEx, type, static_cast<int32_t>(part), on);
}
KAVRA_BOOL Kavra_EnableIVS(int32_t port, uint32_t on) { return Kavra_RenderPrivateData(port, KAVRA_DRAW_TEXT, on); }
KAVRA_BOOL Kavra_ClearIVS(int32_t port) {
  return Kavra_RenderPrivateData(port, KAVRA_DRAW_ANALYSIS | KAVRA_DRAW_MOTION, 0);
}
KAVRA_BOOL Kavra_EnableMD(int32_t port, uint32_t on) { return Kavra_RenderPrivateData(port, KAVRA_DRAW_MOTION, on); }
KAVRA_BOOL Kavra_SetOverlayPriInfoFlag(int32_t port, uint32_t types, uint32_t on) {
  return Forward(port, kActs, TQ_SetOverlayPriInfoFlag, types, static_cast<int32_t>(on));
}
KAVRA_BOOL Kavra_SetPreRecordFlag(int32_t port, int32_t on) {
  return Forward(port, kEnds, TQ_SetPreRecordFlag, static_cast<uint32_t>(on));
}
