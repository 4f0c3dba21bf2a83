// The decoder of codec 1, the dialect of H.264 that our older devices record. It lives in one block of memory that the
// caller supplies, has no threads and needs no destruction.
//
//   GetMemSize -> the caller allocates -> Create -> setters, between frames -> DecodeFrame, GetWatermark, ...
//
// A frame is an I picture, or a P picture and up to two B pictures that are shown before it. Each picture is a header
// of 20 bytes and a payload, without start codes or parameter sets. An I picture chooses the syntax for those after
// it: 90 is a slice of H.264 with CAVLC, one reference and one vector a macroblock; 20 is older and codes modes and
// levels in its own way.
#pragma once

#include <cstdint>

#include "codec/common/video_dec.h"

namespace tessel {

struct H264DecContext;

// What VideoDecIo::frame_record points to.
struct H264FrameRecord {
  uint32_t frame_type = 0;     // 0x1001 I, 0x1003 P, 0x1004 P and B, 0x1005 P and two B
  uint32_t picture_count = 0;  // written: the plane sets that were filled, in display order
  uint32_t interlaced = 0;     // written: each plane holds the top field's rows, then the bottom field's
};

// VideoDecParam::stream_info points to a uint32_t that is not 0 for an interlaced stream, which needs 350 lines or
// more. The width must be a multiple of 16.
CodecResult H264DEC_GetMemSize(VideoDecParam* param);
CodecResult H264DEC_Create(const VideoDecParam* param, H264DecContext** decoder);

// Needs a set of planes, aligned to 16 bytes, for each picture that the frame holds. After CODEC_ERR_BITSTREAM the next
// frame is decoded from what there is.
CodecResult H264DEC_DecodeFrame(H264DecContext* decoder, VideoDecIo* io);

// Not 0: B pictures are deblocked too.
CodecResult H264DEC_SetPicQuality(H264DecContext* decoder, uint32_t on);
// Not 0: what stands still in the pictures is smoothed over time.
CodecResult H264DEC_SetDeflash(H264DecContext* decoder, uint32_t on);
// How many B pictures of a frame are decoded; at first 2.
CodecResult H264DEC_SetMaxBPictures(H264DecContext* decoder, int32_t count);
// Not 0: where a stream sends first fields only, no second one is made up, and none is expected again.
CodecResult H264DEC_SetFieldMode(H264DecContext* decoder, uint32_t no_synthesis);
CodecResult H264DEC_SetWatermarkEnable(H264DecContext* decoder, uint32_t on);

// The length of the last frame's watermark, 0 for none, or CODEC_ERR_NULL. The payload stays until the next frame.
uint32_t H264DEC_GetWatermark(const H264DecContext* decoder, const uint8_t** payload);

// The newest reference picture, from which another instance of the same size can go on with a P picture.
CodecResult H264DEC_GetFrameBufferSize(const H264DecContext* decoder, uint32_t* size);
CodecResult H264DEC_SaveReferences(const H264DecContext* decoder, uint8_t* buffer);
CodecResult H264DEC_LoadReferences(H264DecContext* decoder, const uint8_t* buffer);

inline uint32_t H264DEC_GetVersion() { return 0x0C401C54; }

}  // namespace tessel
