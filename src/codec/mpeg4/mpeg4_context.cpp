#include "codec/mpeg4/mpeg4_context.h"

#include "codec/common/arena.h"

namespace tessel {
namespace {

Mpeg4FrameSet Mpeg4AllocFrame(const Mpeg4DecContext& context, Arena& arena) {
  const auto plane = [&](size_t bytes, ptrdiff_t origin) {
    uint8_t* const corner = arena.Take(bytes);
    return corner ? corner + origin : nullptr;
  };
  return {plane(context.luma_bytes(), context.luma_origin()), plane(context.chroma_bytes(), context.chroma_origin()),
          plane(context.chroma_bytes(), context.chroma_origin())};
}

void Mpeg4AllocBuffers(Mpeg4DecContext& context, Arena& arena) {
  for (Mpeg4FrameSet* set :
       {&context.frame_current, &context.frame_ref_new, &context.frame_ref_old, &context.frame_aux}) {
    *set = Mpeg4AllocFrame(context, arena);
  }
  const size_t count = context.mb_count();
  context.coef_buffer = arena.Take<int16_t>(kMpeg4Blocks * 64);
  context.mb_info_current = arena.Take<Mpeg4MbInfo>(count);
  context.mb_info_reference = arena.Take<Mpeg4MbInfo>(count);
  context.mv_current = arena.Take<Mpeg4MbVectors>(count);
  context.mv_reference = arena.Take<Mpeg4MbVectors>(count);
  for (Mpeg4MbAcDc*& row : context.acdc_rows) row = arena.Take<Mpeg4MbAcDc>(context.mb_cols);
  const size_t hidden = count / Mpeg4Watermark::kMacroblocksPerByte;
  if (uint8_t* const buffer = arena.Take(kWatermarkHeaderSize + hidden)) {  // PayloadPlace() must be inside the buffer
    context.watermark = Mpeg4Watermark({buffer, hidden});
  }
}

}  // namespace

size_t Mpeg4InitContext(uint8_t* memory, int width, int height) {
  Mpeg4DecContext context;
  context.width = width;
  context.height = height;
  context.mb_cols = (width + 15) / 16;
  context.mb_rows = (height + 15) / 16;
  context.coded_width = 16 * context.mb_cols;
  context.coded_height = 16 * context.mb_rows;
  context.stride = context.coded_width + 2 * kMpeg4Border;
  context.kernels = &MPEG4DEC_InitCpuKernels();

  Arena arena(memory);
  Mpeg4DecContext* const placed = arena.Take<Mpeg4DecContext>();
  Mpeg4AllocBuffers(context, arena);
  if (placed) *placed = context;
  return arena.used();
}

}  // namespace tessel
