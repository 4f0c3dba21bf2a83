// The JPEG decoder (ITU-T T.81), for sequential and progressive Huffman coding with 8-bit samples. All pictures are
// converted to 4:2:0. A decoder is created in memory that the caller allocates, and is used by one thread at a time.
//
// The player does not use MJPEGDEC_GetVersion or MJPEGDEC_MakeHeader; docs/architecture.md explains why they exist.
#pragma once

#include <cstdint>

#include "codec/common/video_dec.h"

namespace tessel {

// The sampling factors H and V of Y, Cb and Cr, with four bits for each. If all H or all V are 2, they are stored as 1.
enum JpegSamplingCode : uint32_t {
  kJpegGrey = 0x11000000,
  kJpeg444 = 0x11111100,
  kJpeg422 = 0x21111100,
  kJpeg440 = 0x12111100,
  kJpeg420 = 0x22111100,
  kJpegTallCbWideCr = 0x22122100,
  kJpegWideCbTallCr = 0x22211200,
};

// Return the size of an MCU, in luma samples.
constexpr int JpegMcuWidth(JpegSamplingCode code) { return 8 * (code >> 28); }
constexpr int JpegMcuHeight(JpegSamplingCode code) { return 8 * (code >> 24 & 15); }

// What VideoDecParam::stream_info points to.
struct JpegStreamInfo {
  JpegSamplingCode sampling_code{};
  uint32_t component_count = 0;
  uint32_t progressive = 0;
};

struct JpegImageInfo {
  uint32_t width = 0;
  uint32_t height = 0;
  JpegStreamInfo* stream_info = nullptr;  // provided by the caller
};

struct MjpegDecoder;

// Reads the frame header of a picture.
CodecResult MJPEGDEC_GetImageInfo(const uint8_t* data, uint32_t length, JpegImageInfo* info);

CodecResult MJPEGDEC_GetMemSize(VideoDecParam* param);
// Creates a decoder in memory of the size that MJPEGDEC_GetMemSize has returned. There is no function to destroy it;
// the caller just frees the memory.
CodecResult MJPEGDEC_Create(const VideoDecParam* param, MjpegDecoder** handle);

// Decodes the first picture of the input into io->planes[0]. The planes have packed rows, and the size for which the
// decoder was created, rounded down to even numbers. The picture is rejected if its own size differs, after rounding up
// to whole MCUs. A progressive picture needs a decoder that was created for progressive pictures with the same
// sampling.
//
// Tables remain valid for later pictures until they are replaced. After a failure, the planes contain what could be
// decoded. The input is not changed.
CodecResult MJPEGDEC_Decode(MjpegDecoder* handle, VideoDecIo* io);

// Sets whether watermarks are extracted. Only sequential 4:2:0 pictures without restart intervals contain them.
CodecResult MJPEGDEC_SetWatermarkEnable(MjpegDecoder* handle, uint32_t enable);
// Returns the length of the last picture's watermark block, including its header, 0 if there is none, or
// CODEC_ERR_NULL. The caller must check the name in the header.
uint32_t MJPEGDEC_GetWatermark(MjpegDecoder* handle, const uint8_t** block);

uint32_t MJPEGDEC_GetVersion();

inline constexpr uint32_t kJpegHeaderSize = 618;  // in bytes
// Writes the kJpegHeaderSize bytes that precede the coded data of a baseline 4:2:0 picture. `quality` is 0 to 99.
CodecResult MJPEGDEC_MakeHeader(int32_t quality, int32_t width, int32_t height, uint8_t* output, uint32_t* length);

}  // namespace tessel
