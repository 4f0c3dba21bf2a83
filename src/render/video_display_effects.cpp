// Where the video renderer's pictures meet fisheye views and image enhancement.
#include "render/video_display.h"

namespace tessel {

// Others may hold the decoder's picture too, so the result goes into the node's own memory.
void CVideoDisplay::Enhance(FrameNode& frame) {
  if (frame.record.kind == kKindSurface) return;
  const std::shared_ptr<const uint8_t[]> shared = frame.record.storage;  // until it has been copied
  enhancement_.EnhanceFrame({frame.data(), frame.record.width, frame.record.height, frame.record.colours},
                            [&] { return pictures_.Unshare(frame); });
}

void CVideoDisplay::ShowViews(const FrameNode& frame) {
  fisheye_.Take(frame, picture_count_);
  fisheye_.DrawViews();
}

// A new view has the picture that stands, and does not wait for the next.
ResultCode CVideoDisplay::FEC_GetPort(uint32_t place, uint32_t correction, int32_t* sub_port) {
  if (const ResultCode result = fisheye_.GetPort(place, correction, sub_port); result != TQ_OK) return result;
  if (const FrameNode* const shown = pictures_.BorrowShown()) fisheye_.Take(*shown, picture_count_);
  pictures_.GiveBack();
  return TQ_OK;
}

ResultCode CVideoDisplay::GetFECCaptureData(uint32_t sub_port, uint32_t mode, char* buffer) {
  return pictures_.Exists() ? fisheye_.Capture(sub_port, mode, buffer) : TQ_ERR_ORDER;
}

ResultCode CVideoDisplay::VIE_SetRegion(int32_t region, _TQ_RECT_* rect) {
  PictureInfo shown;
  pictures_.ReadShown([&](const FrameNode& frame) { shown = frame.record; });
  return enhancement_.SetRegion(region, rect, shown.width, shown.height);
}

}  // namespace tessel
