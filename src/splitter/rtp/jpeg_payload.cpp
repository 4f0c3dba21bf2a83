#include "splitter/rtp/jpeg_payload.h"

#include <algorithm>

#include "codec/mjpeg/header_writer.h"

namespace tessel {
namespace {

// Senders may bring tables of their own, with 8-bit steps; a single one is for both.
bool ReadSteps(ByteReader* payload, JpegEncTables* steps) {
  ByteReader tables = *payload;
  const uint32_t precision = tables.U16(), length = tables.U16();
  const ByteSpan own = tables.Take(length);
  if (!tables.Ok() || precision != 0 || (length != 64 && length != 128)) return false;
  std::copy_n(own.begin(), 64, steps->luma.begin());
  std::copy_n(own.end() - 64, 64, steps->chroma.begin());
  *payload = tables;
  return true;
}

}  // namespace

bool AppendJpegPayload(ByteSpan payload, const DescriptorTrackInfo& info, RtpFrame* frame) {
  ByteReader bytes(payload);
  bytes.Skip(1);
  const uint32_t offset = bytes.U24(), type = bytes.U8(), quality = bytes.U8();
  uint32_t width = bytes.U8() * 8, height = bytes.U8() * 8;
  if (!bytes.Ok()) return false;
  if (offset == 0) {
    if (width == 0 || height == 0) {  // more than 2040 pixels
      width = info.width;
      height = info.height;
    }
    JpegEncTables steps = MJPEGDEC_ScaleQuantTables(quality);
    const bool own_steps = quality >= 128 && ReadSteps(&bytes, &steps);
    // Cameras that count on the standard tables leave the type unset and send 4:2:0.
    const JpegSamplingCode sampling = own_steps && type == 0 ? kJpeg422 : kJpeg420;
    if (!frame->bytes.Append(MJPEGDEC_WriteHeaders(steps, width, height, sampling))) return false;
    frame->has_picture = true;
  } else if (frame->bytes.empty()) {
    frame->damaged = true;  // its beginning is missing
    return true;
  }
  return frame->bytes.Append(bytes.Rest());
}

}  // namespace tessel
