// What a libtarnel.so must export to decode H.264 on a graphics card. It is looked for beside libtessel.so; the project
// ships none, and its tests have a double.
//
// A handle is used by one thread at a time, but TNL_ReturnSurface may come from any thread meanwhile. It and
// TNL_DestroyHandle are called with locks of the player held, and must not call the player.
#pragma once

#include <cstdint>

#include "platform/video_output.h"

// Belongs before the definitions too: without it C++ takes each for another function, which is then not found.
#define TNL_API extern "C" __attribute__((visibility("default")))

namespace tessel {

struct TnlHandle;

// Any other result is a failure. One of TNL_DecodeFrame is final: the handle gets no further unit.
enum TnlResult : int {
  kTnlOk = 1,
  kTnlNeedsReset = 7,  // the unit is lost; TNL_Reset follows, then a key frame
  kTnlBusy = 17,       // Nothing was taken. The player brings the same unit again, unless it resets the handle first.
  kTnlNoSurface = 20,  // As kTnlBusy.
};

inline constexpr uint32_t kTnlMostSurfaces = 32;  // One handle must be able to lend so many surfaces at once.

struct TnlCapability {
  uint32_t available = 0;  // Any value but 0: this machine can decode.
  uint32_t reserved[19] = {};
};

struct TnlCreateParam {
  uint32_t width = 0;  // coded size in luma samples; another size gets another handle
  uint32_t height = 0;
  uint32_t codec = 1;  // H.264, the only one
  uint32_t reserved[17] = {};
};
static_assert(sizeof(TnlCapability) == 80 && sizeof(TnlCreateParam) == 80);

TNL_API int TNL_GetCapability(TnlCapability* capability);
TNL_API int TNL_CreateHandle(TnlHandle** handle, const TnlCreateParam* param);
// Called once, after creation, with the id of an X11 window or 0.
TNL_API int TNL_SetWnd(TnlHandle* handle, uintptr_t window);

// Decodes one access unit (of a field pair both fields), a byte stream with start codes; key frames bring their
// parameter sets. Frames of interlaced sequences come too (PAFF, MBAFF). With kTnlOk it lends the surface of this very
// picture: pictures come in decoding order. The part that is to be shown stands in the surface's top left corner,
// fields woven.
//
// A surface stays valid and unchanged until it is returned, also across TNL_Reset. Several threads may lock it at once.
TNL_API int TNL_DecodeFrame(TnlHandle* handle, const uint8_t* unit, uint32_t length, VideoSurface** surface);
// The player calls this once for each surface that it was lent.
TNL_API int TNL_ReturnSurface(TnlHandle* handle, VideoSurface* surface);

TNL_API int TNL_Reset(TnlHandle* handle);          // forgets the reference pictures
TNL_API int TNL_DestroyHandle(TnlHandle* handle);  // on any thread, when the last surface is back

}  // namespace tessel
