#include "render/surface_reader.h"

#include "platform/surface_read_back.h"

namespace tessel {

VideoSurface* SurfaceOf(const FrameNode& frame) {
  if (frame.record.kind != kKindSurface) return nullptr;
  return reinterpret_cast<VideoSurface*>(const_cast<uint8_t*>(frame.data()));
}

ResultCode GetPicture(const FrameNode& frame, NodeBuffer* buffer, const uint8_t** picture) {
  VideoSurface* const surface = SurfaceOf(frame);
  if (!surface) {
    *picture = frame.data();
    return TQ_OK;
  }
  const uint32_t width = frame.record.width, height = frame.record.height;
  if (!buffer->Resize(static_cast<uint32_t>(PictureBytes(width, height)))) return TQ_ERR_ALLOC;
  if (!ReadBackSurface(*surface, width, height, buffer->data())) return TQ_ERR_PARAM;
  *picture = buffer->data();
  return TQ_OK;
}

}  // namespace tessel
