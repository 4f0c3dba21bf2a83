// The functions that the application has set on one port. The player calls our adapters (app_callbacks.cpp), which
// build the public records and call these.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "core/handle/tq.h"
#include "core/os/callback_slot.h"
#include "tessel/tessel.h"

namespace tessel {

// A function of the application with its user value. Get and Set expect the port lock; the player's threads Call.
template <class Function>
class AppCallback {
 public:
  struct Value {
    Function function = nullptr;
    void* user = nullptr;
  };

  const Value& Get() const { return value_; }
  bool IsSet() const { return value_.function != nullptr; }
  void Set(const Value& value) {  // returns when no other thread is inside the old function
    value_ = value;
    slot_.Set(value.function, value.user);
  }
  template <class Invoke>
  bool Call(PlayerHandle player, Invoke&& invoke) {
    return slot_.Call(player, invoke);
  }

 private:
  Value value_;
  CallbackSlot<Function> slot_;
};

// A decode callback together with the buffer it may have lent: who replaces it gets the buffer back.
struct DecodeTarget {
  DecodeTarget(std::nullptr_t = nullptr) {}
  DecodeTarget(KAVRA_DECODE_CB the_function, uint8_t* the_buffer = nullptr, int32_t the_size = 0)
      : function(the_function), buffer(the_buffer), buffer_size(the_size) {}
  explicit operator bool() const { return function != nullptr; }
  bool operator==(std::nullptr_t) const { return function == nullptr; }

  KAVRA_DECODE_CB function = nullptr;
  uint8_t* buffer = nullptr;
  int32_t buffer_size = 0;
};

struct AppCallbacks {
  AppCallback<DecodeTarget> decode;
  AppCallback<KAVRA_DECODE_TIME_CB> decode_time;
  AppCallback<KAVRA_DISPLAY_CB> display;
  AppCallback<KAVRA_DISPLAY_EX_CB> display_ex;
  AppCallback<KAVRA_DISPLAY_INNER_CB> display_inner;
  AppCallback<KAVRA_DRAW_CB> draw[kMaxRegions];
  AppCallback<KAVRA_IVS_DRAW_CB> ivs_draw;
  AppCallback<KAVRA_PORT_CB> file_index;
  AppCallback<KAVRA_PORT_CB> file_end;
  AppCallback<KAVRA_PORT_CB> size_change;
  AppCallback<KAVRA_SOURCE_BUFFER_CB> source_buffer;
  AppCallback<KAVRA_WATERMARK_CB> watermark;
  AppCallback<KAVRA_ENCRYPT_TYPE_CB> encrypt_type;
  AppCallback<KAVRA_PRE_RECORD_CB> pre_record;
  AppCallback<KAVRA_ADDITION_DATA_CB> addition_data;  // kinds 6, 9, 257 and 259
  AppCallback<KAVRA_PRIVATE_DATA_CB> private_data;    // kind 6 first
  AppCallback<KAVRA_ADDITION_DATA_CB> text_addition;  // kinds 7 and 2049
  AppCallback<KAVRA_TEXT_CB> text;                    // kind 7 first
  AppCallback<KAVRA_RUNTIME_INFO_CB> run_time;
  AppCallback<KAVRA_RUNTIME_INFO_CB> run_time_ex;
  uint32_t addition_kind = 0;                // of addition_data; with the port lock
  std::atomic<int32_t> run_time_module{-1};  // of run_time_ex
  std::atomic<bool> absolute_time = false;   // decode callbacks report the device's own stamps and numbers

  void Clear();  // returns when no other thread is inside any of them
};

// What the player calls. The user value is the port's CPortRecord.
void OnDecode(PlayerHandle player, const _TQ_FRAME_INFO_* info, void* record, int32_t channel);
void OnDisplay(PlayerHandle player, const _TQ_FRAME_INFO_* info, void* record, int32_t region, int32_t channel);
void OnDisplayInner(PlayerHandle player, const _TQ_FRAME_INFO_* info, const uint8_t* analysis, uint32_t analysis_size,
                    void* record, int32_t region, int32_t channel);
void OnDraw(PlayerHandle player, DrawingContext context, void* record, int32_t region, int32_t channel);
void OnIVSDraw(PlayerHandle player, DrawingContext context, const _TQ_FRAME_INFO_* info, void* record, int32_t region,
               int32_t channel);
void OnFileIndex(PlayerHandle player, int32_t state, void* record);
void OnPlayEnd(PlayerHandle player, void* record, int32_t channel);
void OnVideoDimension(PlayerHandle player, void* record, uint32_t width, uint32_t height, int32_t channel);
void OnSourceBuffer(PlayerHandle player, uint32_t remaining, void* record);
void OnWatermark(PlayerHandle player, const _TQ_FRAME_INFO_* info, void* record, int32_t channel);
void OnEncryptType(PlayerHandle player, const _TQ_ENCRYPT_INFO_* info, void* record, int32_t channel);
void OnPreRecord(PlayerHandle player, const TQ_RECORD_DATA_INFO* info, void* record, int32_t channel);
void OnAdditionData(PlayerHandle player, const TQ_ADDITION_DATA* data, void* record, int32_t channel);
void OnTextData(PlayerHandle player, const TQ_ADDITION_DATA* data, void* record, int32_t channel);
void OnRunTimeInfo(PlayerHandle player, const TQ_RUNTIME_INFO* info, void* record, int32_t channel);

}  // namespace tessel
