// The H.264 decoder (codec 0x100). It lives in memory that the caller supplies and decodes access units on threads of
// its own; pictures come back through a callback, one for each unit, in the order in which the units were given.
//
//   GetMemSize -> the caller allocates each block of non-zero size, aligned to 64 bytes -> Create -> SetOutputCallback
//   -> Decode for every unit ... -> Flush to wait for the pictures -> Destroy -> the caller frees the blocks.
//
// 8-bit 4:2:0 streams of frames or of field pairs: no macroblock-adaptive frame/field coding, no frames in interlaced
// sequences, no slice groups, no arbitrary slice order, no data partitions.
//
// A stream may be joined at any I picture. B pictures that come after it but are shown before it decode without an
// error and look wrong, since their references are missing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

#include "base/media/picture_colours.h"
#include "codec/common/video_dec.h"

namespace tessel {

struct AvcDecoder;
struct AvcKernels;

inline constexpr int kAvcMemBlocks = 50;

struct AvcDecParams {
  int32_t width = 0;  // luma samples, rounded up to whole macroblocks; other sizes in the stream are refused
  int32_t height = 0;
  int32_t ref_count = 0;  // the stream's max_num_ref_frames, 0 to 32
  int32_t threads = 1;    // 1 to 8 pictures at once
  // False: the first picture that is not whole stops the decoder, unless no other picture may refer to it. True:
  // damaged or missing macroblocks are reported and decoding goes on; a damaged slice header or a lost reference
  // picture still stops it.
  bool tolerate_errors = false;
  const AvcKernels* kernels = nullptr;   // must outlive the decoder; null: those of AVCDEC_InitDsp
  size_t mem_sizes[kAvcMemBlocks] = {};  // written by GetMemSize; 0: block not needed
  uint8_t* mem_blocks[kAvcMemBlocks] = {};
};

// AVCDEC_Create: the threads could not be started.
inline constexpr CodecResult kAvcNoThreads = 0x80000008;

// What VideoDecIo::frame_record points to; written before the callback.
struct AvcPictureReport {
  bool field_picture = false;  // each plane holds the top field's rows, then the bottom field's
  uint8_t missing_field = 0;   // 1 top, 2 bottom
  bool order_restart = false;  // picture_order counts anew from here (IDR and the like)
};

// Result of a picture, in the callback.
//   CODEC_OK                the picture is in the planes
//   kAvcNoPicture           the unit held no slice, parameter sets for example, or only useless ones of a picture to
//                           which no other refers; the planes are untouched
//   CODEC_ERR_BITSTREAM     the picture is in the planes, but parts of it are damaged, and decoding goes on
//   kAvcStopped             the picture failed and the decoder has stopped: Decode takes nothing more, the units after
//                           this one get no callback; destroy it and start anew at a key frame
inline constexpr CodecResult kAvcNoPicture = 0;
inline constexpr CodecResult kAvcStopped = CODEC_ERR_NO_PICTURE;

// Runs on a thread of the decoder. It may call GetWatermark, but not Flush or Destroy, which wait for it.
using AvcOutputCallback = void (*)(CodecResult result, VideoDecIo* io, AvcDecoder* decoder, int32_t context_index,
                                   void* user);

struct AvcSpsInfo {
  int32_t width = 0;  // coded size in luma samples
  int32_t height = 0;
  bool interlaced = false;
  uint32_t profile_idc = 0;
  uint32_t level_idc = 0;
  uint32_t log2_max_frame_num = 0;
  uint32_t max_num_ref_frames = 0;
  uint32_t crop_left = 0;  // luma samples
  uint32_t crop_right = 0;
  uint32_t crop_top = 0;
  uint32_t crop_bottom = 0;
  PictureColours colours;
  // How many frames may come before one that is shown before them; none when the stream does not say.
  std::optional<uint32_t> max_num_reorder_frames;
  bool operator==(const AvcSpsInfo&) const = default;
};

// AVCDEC_GetSpsInfo: anything but 8 bits, 4:2:0 and lossy.
inline constexpr CodecResult kAvcOtherSampleFormat = 0;

enum class AvcFrameType : uint8_t { kI = 0, kP = 1, kB = 2 };

CodecResult AVCDEC_GetMemSize(AvcDecParams* params);
CodecResult AVCDEC_Create(const AvcDecParams* params, AvcDecoder** decoder);
CodecResult AVCDEC_Destroy(AvcDecoder* decoder);

// Call it before the first AVCDEC_Decode.
CodecResult AVCDEC_SetOutputCallback(AvcDecoder* decoder, AvcOutputCallback callback, void* user);
// Both take effect with the next picture that starts.
CodecResult AVCDEC_EnableWatermark(AvcDecoder* decoder, bool on);
// Off: B pictures that no other picture refers to are not deblocked, which is faster.
CodecResult AVCDEC_SetBSliceDeblocking(AvcDecoder* decoder, bool on);

// One access unit (for field pairs both fields) as a byte stream with start codes. `io` with its input, planes and
// frame_record belongs to the decoder until the callback (after kAvcStopped: until Flush or Destroy), and the input is
// changed. The planes get the coded size, without gaps or cropping. CODEC_BUSY: nothing was taken, because two units
// for each thread are waiting for their callback, or because the decoder has stopped.
CodecResult AVCDEC_Decode(AvcDecoder* decoder, VideoDecIo* io);
// Waits until every unit has been called back.
CodecResult AVCDEC_Flush(AvcDecoder* decoder);

// Inside the callback, with its context index: the hidden block of the picture, `block` points to it. Returns its size,
// 0 for none, or an error. An I picture without a block gives the bytes that its coefficients happen to spell.
uint32_t AVCDEC_GetWatermark(AvcDecoder* decoder, int32_t context_index, const uint8_t** block);

// Reads one SPS unit, from its header byte on. Anything but CODEC_OK: this decoder cannot decode the stream.
CodecResult AVCDEC_GetSpsInfo(const uint8_t* unit, size_t size, AvcSpsInfo* info);
// Reads the type of the first slice of an access unit. IDR pictures are kI.
CodecResult AVCDEC_GetFrameType(const uint8_t* stream, size_t size, AvcFrameType* type);
uint32_t AVCDEC_GetVersion();

// For pictures that something else decodes: their place in display order, as the callback would tell it.
struct AvcOrderReader;
struct AvcPictureOrder {
  int32_t picture_order = 0;
  bool order_restart = false;
};
std::shared_ptr<AvcOrderReader> AVCDEC_CreateOrderReader();  // throws std::bad_alloc
// Call it once for every access unit, in decoding order. CODEC_ERR_BITSTREAM: it has no slice header that can be read.
CodecResult AVCDEC_GetPictureOrder(AvcOrderReader* reader, const uint8_t* stream, size_t size, AvcPictureOrder* order);

}  // namespace tessel
