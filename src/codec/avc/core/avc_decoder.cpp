#include "codec/avc/core/avc_decoder.h"

#include <cstring>

namespace tessel {

bool AvcDecoder::Start(int thread_count) {
  threads = thread_count;
  return pool.Init(thread_count, 2 * thread_count,
                   [this](int thread, JobNode job) { AVCDEC_DecodePictureJob(thread, job); });
}

void AvcDecoder::AVCDEC_DecodePictureJob(int thread, JobNode job) {
  Context& context = *contexts[thread];
  AvcPictureDecoder& picture = context.picture;
  VideoDecIo& io = *job.io;
  context.watermark.Clear();
  picture.SetWatermark(watermark_on ? &context.watermark : nullptr);
  if (!parse_turn.Await(job.number)) return;
  CodecResult result = picture.Decode(job.number, io.input, io.input_length);
  if (result != CODEC_OK && result != kAvcNoPicture) result = tolerate_errors ? CODEC_ERR_BITSTREAM : kAvcStopped;
  const bool has_picture = result != kAvcStopped && picture.picture() != nullptr;
  if (has_picture) {
    Output(picture, io);
  } else {
    io.out_width = io.out_height = 0;
  }

  if (!output_turn.Await(job.number)) return;
  if (callback != nullptr) callback(result, &io, this, thread, callback_user);
  if (result == kAvcStopped) {
    AVCDEC_AbortAll();
    return;
  }
  for (int i = 0; i < store_count; ++i) {
    if (picture.released_stores() >> i & 1) stores[i].in_use.store(false, std::memory_order_release);
  }
  output_turn.Pass(job.number);
}

int AvcDecoder::AVCDEC_ClaimFrameStore() {
  for (int i = 0; i < store_count; ++i) {
    if (stores[i].in_use.load(std::memory_order_acquire)) continue;
    stores[i].in_use.store(true, std::memory_order_relaxed);
    for (AvcRowProgress& progress : stores[i].progress) progress.Reset();
    return i;
  }
  return -1;
}

// Nobody is left waiting: who waits for a turn is sent home, and who waits for rows gets them, because each picture
// announces all of its rows when it leaves, which it does at its next row.
void AvcDecoder::AVCDEC_AbortAll() {
  stop = true;
  pool.Stop();
  parse_turn.Stop();
  output_turn.Stop();
}

void AvcDecoder::Output(const AvcPictureDecoder& picture, VideoDecIo& io) const {
  const AvcPicture& from = *picture.picture();
  const int fields = picture.field_picture() ? 2 : 1;
  const ptrdiff_t frame_step = width + 2 * kAvcBorderBytes;
  const ptrdiff_t step = fields * frame_step;
  const int luma_rows = height / fields;
  const int chroma_rows = luma_rows / 2;
  for (int field = 0; field < fields; ++field) {
    const uint8_t* luma = from.luma + field * frame_step;
    uint8_t* to = io.planes[0].y + ptrdiff_t{width} * luma_rows * field;
    for (int row = 0; row < luma_rows; ++row, luma += step, to += width) std::memcpy(to, luma, width);

    const uint8_t* chroma = from.chroma + field * frame_step;
    if (io.output_format == 0) {
      const ptrdiff_t offset = ptrdiff_t{width} / 2 * chroma_rows * field;
      AvcGetKernels().dsp.AvcSplitChromaPlanes(chroma, step, io.planes[0].cb + offset, io.planes[0].cr + offset,
                                               width / 2, chroma_rows);
    } else {
      to = io.planes[0].cb + ptrdiff_t{width} * chroma_rows * field;
      for (int row = 0; row < chroma_rows; ++row, chroma += step, to += width) std::memcpy(to, chroma, width);
    }
  }
  io.out_width = width;
  io.out_height = height;
  io.picture_order = picture.picture_order();
  auto& report = *static_cast<AvcPictureReport*>(io.frame_record);
  report.field_picture = picture.field_picture();
  report.missing_field = static_cast<uint8_t>(kAvcFrame - picture.fields_seen());
  report.order_restart = picture.order_restart();
}

}  // namespace tessel
