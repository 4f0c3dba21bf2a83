// The callbacks that an application has registered for a player, and the records passed to them. Stages call them
// through slots. A slot outlives every stage, so nothing has to be registered again when a stage is replaced.
#pragma once

#include <atomic>
#include <cstdint>

#include "base/media/decoded_frame.h"
#include "base/os/callback_slot.h"

struct _cairo;

namespace tessel {

using PlayerHandle = void*;

struct _TQ_FRAME_INFO_ {
  uint32_t type = 0;  // a FrameKind
  bool key_frame = false;
  bool computed = false;  // the picture was computed by motion flow
  uint32_t data_size = 0;
  uint32_t frame_number = 0;
  uint32_t absolute_frame_number = 0;
  uint32_t further_pictures = 0;
  uint32_t stamp_ms = 0;
  uint32_t second_stamp_ms = 0;
  uint32_t frame_interval_ms = 0;
  uint32_t time_zone_minutes = 0;
  uint32_t absolute_stamp_ms = 0;
  uint32_t width = 0;             // for sound, the number of channels
  uint32_t height = 0;            // for sound, the sample rate
  uint32_t bits_per_sample = 0;   // sound only
  const uint8_t* data = nullptr;  // valid during the call
  _TQ_SYSTEM_TIME_ time;
  ByteSpan extra;           // the watermark or the private data, depending on the callback
  uint32_t extra_kind = 0;  // 1 for the watermark of a picture that is being shown, 2 for analysis data to be drawn
};

struct _TQ_ENCRYPT_INFO_ {
  uint32_t video_type = 0;
  uint32_t audio_type = 0;
  uint32_t key_set = 0;  // 1 if a decryption key is set
};

struct TQ_RECORD_DATA_INFO {
  uint32_t kind = 0;  // 1 for the media header, 2 for a picture, 3 for sound, 4 for private data
  uint32_t stamp_45k = 0;
  uint32_t frame_number = 0;
  uint32_t data_size = 0;
  const uint8_t* data = nullptr;
  _TQ_SYSTEM_TIME_ time;
};

struct TQ_ADDITION_DATA {
  uint32_t type = 0;
  uint32_t reserved = 0;
  uint32_t stamp_ms = 0;
  uint32_t data_size = 0;
  const uint8_t* data = nullptr;  // valid during the call
};

struct TQ_RUNTIME_INFO {
  uint32_t module = 0;  // 0 for the source, 2 for the decoder
  uint32_t kind = 0;
  uint32_t value1 = 0;
  uint32_t value2 = 0;
  uint32_t code = 0;
};

using DrawingContext = struct _cairo*;

using FileIndexCB = void (*)(PlayerHandle, int32_t state, void* user);
using PlayEndCB = void (*)(PlayerHandle, void* user, int32_t channel);
using SourceBufCB = void (*)(PlayerHandle, uint32_t remaining, void* user);
using DecodeCB = void (*)(PlayerHandle, const _TQ_FRAME_INFO_*, void* user, int32_t channel);
using DisplayCB = void (*)(PlayerHandle, const _TQ_FRAME_INFO_*, void* user, int32_t region, int32_t channel);
using DisplayInnerCB = void (*)(PlayerHandle, const _TQ_FRAME_INFO_*, const uint8_t* info, uint32_t info_size,
                                void* user, int32_t region, int32_t channel);
using WatermarkCB = void (*)(PlayerHandle, const _TQ_FRAME_INFO_*, void* user, int32_t channel);
using EncryptTypeCB = void (*)(PlayerHandle, const _TQ_ENCRYPT_INFO_*, void* user, int32_t channel);
using DrawCB = void (*)(PlayerHandle, DrawingContext, void* user, int32_t region, int32_t channel);
using IVSDrawCB = void (*)(PlayerHandle, DrawingContext, const _TQ_FRAME_INFO_*, void* user, int32_t region,
                           int32_t channel);
using VideoDimensionCB = void (*)(PlayerHandle, void* user, uint32_t width, uint32_t height, int32_t channel);
using PreRecordCB = void (*)(PlayerHandle, const TQ_RECORD_DATA_INFO*, void* user, int32_t channel);
using AdditionDataCB = void (*)(PlayerHandle, const TQ_ADDITION_DATA*, void* user, int32_t channel);
using RunTimeInfoCB = void (*)(PlayerHandle, const TQ_RUNTIME_INFO*, void* user, int32_t channel);

struct PlayerCallbacks {
  CallbackSlot<FileIndexCB> file_index;
  CallbackSlot<PlayEndCB> play_end;
  CallbackSlot<SourceBufCB> source_buffer;
  std::atomic<uint32_t> source_buffer_threshold{0};  // in bytes
  CallbackSlot<DecodeCB> decode[kMaxChannels];
  CallbackSlot<DisplayCB> display[kMaxRegions];
  CallbackSlot<DisplayInnerCB> display_inner[kMaxRegions];
  CallbackSlot<WatermarkCB> watermark;
  CallbackSlot<EncryptTypeCB> encrypt_type;
  std::atomic<uint32_t> encrypt_type_kind{0};  // 0 to report every change, 1 to report only when encryption begins
  CallbackSlot<DrawCB> draw[kMaxRegions];
  CallbackSlot<IVSDrawCB> ivs_draw[kMaxRegions];
  CallbackSlot<VideoDimensionCB> video_dimension;
  CallbackSlot<PreRecordCB> pre_record;
  CallbackSlot<AdditionDataCB> addition_data;  // called by the splitter, for the types 6, 9, 257 and 259
  std::atomic<uint32_t> addition_data_type{0};
  CallbackSlot<AdditionDataCB> text_data;  // called by the renderer, for the types 7 and 2049
  std::atomic<uint32_t> text_data_type{0};
  CallbackSlot<RunTimeInfoCB> source_run_time;
  CallbackSlot<RunTimeInfoCB> decoder_run_time;

  void Clear();  // removes all callbacks, and returns once no other thread is inside one
};

}  // namespace tessel
