#include "capi/port_record.h"

namespace tessel {
namespace {

// Maps `count` consecutive result codes to the same number of consecutive public error codes.
struct ErrorRow {
  ResultCode first;
  PublicError error;
  uint32_t count = 1;
};
constexpr ErrorRow kErrors[] = {
    {TQ_OK, KAVRA_NO_ERROR},
    {TQ_ERR_HANDLE, KAVRA_ERR_PORT},
    {TQ_ERR_END_OF_DATA, KAVRA_ERR_END_OF_DATA},
    {TQ_ERR_ALLOC, KAVRA_ERR_MEMORY},
    {TQ_ERR_ORDER, KAVRA_ERR_ORDER},
    {TQ_ERR_NEED_DATA, KAVRA_ERR_NEED_DATA},
    {TQ_ERR_NO_ROOM, KAVRA_ERR_FULL},
    {TQ_ERR_PARAM, KAVRA_ERR_PARAM},
    {TQ_ERR_AUDIO_CODEC, KAVRA_ERR_AUDIO_CODEC},
    {TQ_ERR_DECODE, KAVRA_ERR_DECODE},
    {TQ_ERR_DISPLAY, KAVRA_ERR_DISPLAY},
    {TQ_ERR_AUDIO_DEVICE, KAVRA_NO_ERROR},  // applications don't expect a code for a failure of the sound device
    {TQ_ERR_NO_OBJECT, KAVRA_ERR_ORDER},
    {TQ_ERR_VIDEO_OUT_FULL, KAVRA_ERR_FULL},
    {TQ_ERR_AUDIO_OUT_FULL, KAVRA_ERR_FULL},
    {TQ_ERR_NO_KEY_FRAME, KAVRA_ERR_NO_KEY_FRAME},
    {TQ_ERR_BUFFER_SMALL, KAVRA_ERR_BUFFER_SMALL},
    {0x500, KAVRA_ERR_FISHEYE_FIRST, 10},  // fisheye results, numbered in decimal digits: 0x510 follows 0x509
    {0x510, KAVRA_ERR_FISHEYE_FIRST + 10, 6},
};

}  // namespace

void CPortRecord::SetJpegQuality(int32_t quality) {
  jpeg_quality = quality >= 0 && quality <= 100 ? quality : kDefaultJpegQuality;
}

ResultCode CPortRecord::SetDecCBStream(uint32_t streams) {
  if (streams == 0 || streams > kBothStreams) return TQ_ERR_PARAM;
  decode_streams = streams;
  return TQ_OK;
}

bool CPortRecord::DecodeCallbackIncludes(uint32_t channel) const {
  return (decode_streams & (channel == kPinVideo ? KAVRA_STREAM_PICTURES : KAVRA_STREAM_SOUND)) != 0;
}

PublicError CPortRecord::MapLastError() const {
  const ResultCode result = last_result;
  for (const ErrorRow& row : kErrors) {
    if (result - row.first < row.count) return row.error + (result - row.first);
  }
  return KAVRA_ERR_NOT_SUPPORTED;
}

void CPortRecord::EndCallbacks() {
  callbacks->Clear();
  picture_size = PictureSize{};
  decode_only = false;
}

void CPortRecord::ResetCallbacks() {
  EndCallbacks();
  jpeg_quality = kDefaultJpegQuality;
  window = 0;
  decode_streams = kBothStreams;
}

void CPortRecord::Reset() {
  ResetCallbacks();
  callbacks.reset();
  open_mode = OpenMode::kNothing;
  sound_on = false;
}

}  // namespace tessel
