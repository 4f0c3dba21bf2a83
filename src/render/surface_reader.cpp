#include "render/surface_reader.h"

#include <cstring>

namespace tessel {
namespace {

// A surface is often larger than its picture, and its chroma samples stand in pairs: Cb, Cr.
bool ReadBackSurface(VideoSurface& surface, uint32_t width, uint32_t height, uint8_t* picture) {
  uint32_t surface_width, surface_height, pitch;
  const uint8_t* bits;
  if (!surface.GetDesc(&surface_width, &surface_height) || surface_width < width || surface_height < height)
    return false;
  if (!surface.LockRect(&bits, &pitch)) return false;

  for (size_t row = 0; row < height; ++row) std::memcpy(picture + row * width, bits + row * pitch, width);
  uint8_t* cr = picture + size_t{width} * height;
  uint8_t* cb = cr + size_t{width / 2} * (height / 2);
  for (size_t row = 0; row < height / 2; ++row) {
    const uint8_t* pair = bits + (surface_height + row) * pitch;
    for (uint32_t column = 0; column < width / 2; ++column) {
      *cb++ = *pair++;
      *cr++ = *pair++;
    }
  }
  surface.UnlockRect();
  return true;
}

}  // namespace

VideoSurface* SurfaceOf(const FrameNode& frame) {
  if (frame.record.kind != kKindSurface) return nullptr;
  return reinterpret_cast<VideoSurface*>(const_cast<uint8_t*>(frame.data()));
}

ResultCode GetPicture(const FrameNode& frame, NodeBuffer* room, const uint8_t** picture) {
  VideoSurface* const surface = SurfaceOf(frame);
  if (!surface) {
    *picture = frame.data();
    return TQ_OK;
  }
  const uint32_t width = frame.record.width, height = frame.record.height;
  if (!room->Resize(static_cast<uint32_t>(PictureBytes(width, height)))) return TQ_ERR_ALLOC;
  if (!ReadBackSurface(*surface, width, height, room->data())) return TQ_ERR_PARAM;
  *picture = room->data();
  return TQ_OK;
}

}  // namespace tessel
