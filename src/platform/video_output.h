// Shows pictures in windows of the application.
//
// A handle belongs to one thread at a time. Nothing here fails loudly: a window that is gone, hidden or tiny, or a
// display server that went away, only means that a picture is not seen. When a server is there again, the next picture
// is.
#pragma once

#include <cstdint>

#include "base/media/picture_colours.h"

struct _cairo;  // the drawing context, a cairo_t

namespace tessel {

struct VideoOutput;

// A small picture that is laid over the video.
struct OverlayPictureParam {
  uint8_t enable = 0;
  // {top, bottom, left, right} in fractions of the video picture. A bottom or right of 0 stands for the overlay's own
  // size; what leaves the picture is cut off.
  const float* rect = nullptr;
  const void* data = nullptr;  // packed rows of 16-bit little-endian pixels: 1 bit opaque, 5 red, 5 green, 5 blue
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t size = 0;  // bytes at `data`; an overlay that needs more is left out
};

// A decoded picture (NV12) in the memory of a graphics card, as a hardware decoder hands it out.
class VideoSurface {
 public:
  virtual bool GetDesc(uint32_t* width, uint32_t* height) = 0;
  // The whole surface, read only: as many rows of luma as GetDesc tells, then half as many of chroma pairs.
  virtual bool LockRect(const uint8_t** bits, uint32_t* pitch) = 0;
  virtual void UnlockRect() = 0;

 protected:
  ~VideoSurface() = default;
};

// Called inside OV_Display with the scaled picture before it is shown. `context` draws on it in window pixels and is
// valid only during the call.
using OvDrawCallback = void (*)(void* user, int port, int flag, _cairo* context, int width, int height);

VideoOutput* OV_CreateHandle();  // null when memory runs out
void OV_DestroyHandle(VideoOutput* output);

inline constexpr int kOvConfigSurfaces = 0x400;  // The value 1 tells that surfaces will be shown.

// These prepare a handle. The picture is copied to the server at once and no surface is held back, so there is nothing
// to choose; `output` may be null for OV_SetConfig.
void OV_SetConfig(VideoOutput* output, int key, const int* value);
void OV_Init(VideoOutput* output, int a, int b, int c);
void OV_AddSubPort(VideoOutput* output, int port, int kind);
void OV_DelSubPort(VideoOutput* output, int port);
void OV_SetVerticalSyncPeriod(VideoOutput* output, int port, int period);

// `callback` is called for every picture whatever the flag says, which is only handed on to it. Null clears it.
void OV_SetCallBack(VideoOutput* output, int port, int flag, OvDrawCallback callback, void* user);

// Borrows a planar 4:2:0 picture (planes Y, Cr, Cb, rows packed): it is read inside OV_Display and nowhere else, and
// must then be as it is now, with 64 bytes after it that may be read too. The overlay is copied. Non-zero on success.
int OV_UpdateFrameDataEx(VideoOutput* output, const uint8_t* picture, int width, int height,
                         const OverlayPictureParam* overlay, int reserved);

// The part of the picture to show: {top, bottom, left, right} in fractions of it. Stays until it is set again. Non-zero
// on success.
int OV_SetDisplayRect(VideoOutput* output, int port, const float rect[4], int reserved);

// What the samples of the pictures and surfaces mean that are shown from now on.
void OV_SetColours(VideoOutput* output, PictureColours colours);

// Shows the picture handed last, filling the window's client area. 0 when there is none yet, or the window did not get
// it.
int OV_Display(VideoOutput* output, int port, uintptr_t window);
int OV_DisplaySurface(VideoOutput* output, int port, uintptr_t window, VideoSurface* surface);

// Drawing on the picture, only inside the callback. Points are {x, y} in window pixels, colours {red, green, blue,
// alpha} from 0 to 1.
void OV_DrawLines(VideoOutput* output, const float* const* points, int count, int reserved, const float colour[4],
                  int line_width);
void OV_DrawPolygon(VideoOutput* output, const float* const* points, int count, int filled, const float colour[4],
                    int line_width);
// `text` is GBK, each '\n' ends a line. `rect` is {top, bottom, left, right} in fractions of the client area: the text
// starts at its left top and is cut at its edges. A Chinese character takes font_width x font_height pixels, a letter
// half the width.
void OV_DrawFont(VideoOutput* output, const float rect[4], const char* text, int font_width, int font_height,
                 const float colour[4], int reserved);

}  // namespace tessel
