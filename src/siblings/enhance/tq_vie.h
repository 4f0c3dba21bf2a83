// The functions that libtq_vie.so exports, and their records. The library improves dark, hazy and noisy pictures.
//
// A context is stored in two memory blocks that the caller provides and frees; the library allocates nothing. Only one
// thread at a time may use a context. All functions return 0 on success. If they fail, they have changed nothing.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/media/picture_colours.h"
#include "tessel/tessel.h"

#define VIE_API extern "C" __attribute__((visibility("default")))

namespace tessel {

struct VieContext;

struct VieParameter {
  uint32_t module;
  uint32_t id;
  int32_t default_value;
  int32_t min;
  int32_t max;
  int place;  // the index of the value in _KAVRA_VIE_DYNPARAM_::values

  bool Takes(int32_t value) const { return value >= min && value <= max; }
};

// All parameters, in the order in which the player lists them.
inline constexpr VieParameter kVieParameters[KAVRA_VIE_VALUES] = {
    {KAVRA_VIE_ADJUST, 1, 0, -255, 255, KAVRA_VIE_ADJUST_BRIGHTNESS},
    {KAVRA_VIE_ADJUST, 3, 0, -256, 255, KAVRA_VIE_ADJUST_SATURATION},
    {KAVRA_VIE_ADJUST, 2, 0, -256, 255, KAVRA_VIE_ADJUST_CONTRAST},
    {KAVRA_VIE_DEHAZE, 513, 220, 0, 255, KAVRA_VIE_DEHAZE_STRENGTH},
    {KAVRA_VIE_DEHAZE, 514, 0, -255, 255, KAVRA_VIE_DEHAZE_BRIGHTNESS},
    {KAVRA_VIE_DEHAZE, 515, 26, 0, 255, KAVRA_VIE_DEHAZE_RESTRAINT},
    {KAVRA_VIE_SHADOWS, 257, 25, 0, 100, KAVRA_VIE_SHADOWS_LIFT},
    {KAVRA_VIE_SHADOWS, 258, 0, -256, 255, KAVRA_VIE_SHADOWS_CONTRAST},
    {KAVRA_VIE_SHADOWS, 259, 0, -255, 255, KAVRA_VIE_SHADOWS_BRIGHTNESS},
    {KAVRA_VIE_SHADOWS, 260, 0, -256, 255, KAVRA_VIE_SHADOWS_SATURATION},
    {KAVRA_VIE_DENOISE, 769, 60, 0, 255, KAVRA_VIE_DENOISE_STRENGTH},
    {KAVRA_VIE_SHARPEN, 1281, 80, 0, 255, KAVRA_VIE_SHARPEN_STRENGTH},
    {KAVRA_VIE_SHARPEN, 1282, 2, 1, 15, KAVRA_VIE_SHARPEN_RADIUS},
    {KAVRA_VIE_SHARPEN, 1283, 5, 0, 255, KAVRA_VIE_SHARPEN_THRESHOLD},
    {KAVRA_VIE_DEBLOCK, 1025, 50, 0, 100, KAVRA_VIE_DEBLOCK_STRENGTH},
    {KAVRA_VIE_TINT, 1537, 0, -256, 255, KAVRA_VIE_TINT_BLUE},
    {KAVRA_VIE_TINT, 1538, 0, -256, 255, KAVRA_VIE_TINT_RED},
};

inline constexpr uint32_t kVieConfigParameters = 2;  // the only kind of configuration, passed as a VieParamList

struct VieParamList {
  struct Entry {
    uint32_t id = 0;
    int32_t value = 0;
  };
  uint32_t count = 0;
  Entry entries[256];
};

struct VieCreateParams {
  uint32_t width = 0;   // of the largest picture
  uint32_t height = 0;  // of the largest picture
  uint32_t modules = KAVRA_VIE_ALL;
};

struct VieMemTab {
  struct Block {
    uint32_t size = 0;
    uint32_t alignment = 0;
    void* memory = nullptr;
  };
  Block blocks[2];
};

struct VieImage {
  static constexpr uint32_t kPlanar420 = 2;  // the only supported format

  uint32_t format = kPlanar420;
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t pitches[3] = {};
  uint8_t* planes[3] = {};  // Y, Cr, Cb
  // The position of the image in the whole picture, from which the edges of the coded blocks are computed.
  uint32_t left = 0;
  uint32_t top = 0;
  PictureColours colours{};
};

// Stores the size and alignment of the two blocks that a context needs in `table`.
VIE_API int TQ_VIE_GetMemSize(const VieCreateParams* params, VieMemTab* table);
VIE_API int TQ_VIE_Create(const VieCreateParams* params, const VieMemTab* table, VieContext** context);

// Sets the parameters in the list. `size` is the sizeof of the list, here and in TQ_VIE_GetConfig.
VIE_API int TQ_VIE_SetConfig(VieContext* context, uint32_t kind, const VieParamList* list, size_t size);
// Stores the current values of the parameters whose ids are in the list.
VIE_API int TQ_VIE_GetConfig(VieContext* context, uint32_t kind, VieParamList* list, size_t size);
// Runs the modules on a picture. Input and output have the same size, at most that of the context. They are the same
// picture or don't overlap. Each size parameter is the sizeof of the record before it.
VIE_API int TQ_VIE_Process(VieContext* context, uint32_t modules, const VieImage* input, size_t input_size,
                           const VieImage* output, size_t output_size);

}  // namespace tessel
