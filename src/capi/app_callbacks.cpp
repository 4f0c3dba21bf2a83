#include "capi/app_callbacks.h"

#include <cstring>

#include "capi/port_table.h"
#include "capi/public_time.h"

namespace tessel {
namespace {

constexpr uint32_t kPrivateKind = 6;
constexpr uint32_t kTextKind = 7;
constexpr uint32_t kRunTimeDecoder = 2;

CPortRecord& RecordOf(void* record) { return *static_cast<CPortRecord*>(record); }

_KAVRA_FRAME_INFO_ PublicFrame(const _TQ_FRAME_INFO_& info, bool absolute) {
  const bool sound = info.type == kKindAudio;
  return {
      .width = info.width,
      .height = sound ? info.bits_per_sample : info.height,
      .stamp_ms = absolute ? info.second_stamp_ms : info.stamp_ms,
      .type = info.type,
      .frame_rate = sound                    ? info.height
                    : info.frame_interval_ms ? 1000 / info.frame_interval_ms
                                             : 25,
      .frame_number = absolute ? info.absolute_frame_number : info.frame_number,
  };
}

_KAVRA_ADDITION_DATA_ PublicAddition(const TQ_ADDITION_DATA& data) {
  return {data.type, data.reserved, data.stamp_ms, data.data_size, data.data};
}

}  // namespace

void AppCallbacks::Clear() {
  const auto clear = [](auto&... callbacks) { (callbacks.Set({}), ...); };
  clear(decode, decode_time, display, display_ex, display_inner, ivs_draw, file_index, file_end, size_change,
        source_buffer, watermark, encrypt_type, pre_record, addition_data, private_data, text_addition, text, run_time,
        run_time_ex);
  for (auto& callback : draw) clear(callback);
}

void OnDecode(PlayerHandle player, const _TQ_FRAME_INFO_* info, void* user, int32_t) {
  const int32_t port = RecordOf(user).port;
  AppCallbacks& callbacks = *RecordOf(user).callbacks;
  const _KAVRA_FRAME_INFO_ frame = PublicFrame(*info, callbacks.absolute_time);
  callbacks.decode.Call(player, [&](const DecodeTarget& target, void* app_user) {
    const uint8_t* data = info->data;
    if (data && target.buffer && int64_t{target.buffer_size} >= info->data_size) {
      std::memcpy(target.buffer, data, info->data_size);
      data = target.buffer;
    }
    target.function(port, data, info->data_size, &frame, app_user, 0);
  });
  callbacks.decode_time.Call(player, [&](auto function, void* app_user) {
    const _KAVRA_SYSTEM_TIME_ time = PublicTime(info->time);
    function(port, info->data, info->data_size, &frame, &time, app_user);
  });
}

void OnDisplay(PlayerHandle player, const _TQ_FRAME_INFO_* info, void* user, int32_t, int32_t) {
  const int32_t port = RecordOf(user).port;
  AppCallbacks& callbacks = *RecordOf(user).callbacks;
  callbacks.display.Call(player, [&](auto function, void*) {
    function(port, info->data, info->data_size, info->width, info->height, info->stamp_ms, info->type, 0);
  });
  callbacks.display_ex.Call(player, [&](auto function, void* app_user) {
    const _KAVRA_DISPLAY_INFO_ picture = {port,         info->data,     info->data_size, info->width,
                                          info->height, info->stamp_ms, info->type,      app_user};
    function(&picture);
  });
}

void OnDisplayInner(PlayerHandle player, const _TQ_FRAME_INFO_* info, const uint8_t* analysis, uint32_t analysis_size,
                    void* user, int32_t, int32_t) {
  RecordOf(user).callbacks->display_inner.Call(player, [&](auto function, void* app_user) {
    const _KAVRA_DISPLAY_INNER_INFO_ picture = {RecordOf(user).port, info->data,  info->data_size, analysis,
                                                analysis_size,       info->width, info->height,    info->stamp_ms,
                                                info->type,          app_user};
    function(&picture);
  });
}

void OnDraw(PlayerHandle player, DrawingContext context, void* user, int32_t region, int32_t) {
  RecordOf(user).callbacks->draw[region].Call(
      player, [&](auto function, void* app_user) { function(RecordOf(user).port, context, app_user); });
}

void OnIVSDraw(PlayerHandle player, DrawingContext context, const _TQ_FRAME_INFO_* info, void* user, int32_t, int32_t) {
  RecordOf(user).callbacks->ivs_draw.Call(player, [&](auto function, void* app_user) {
    const _KAVRA_FRAME_INFO_ frame = PublicFrame(*info, RecordOf(user).callbacks->absolute_time);
    const _KAVRA_IVS_INFO_ analysis = {info->extra_kind, static_cast<uint32_t>(info->extra.size()), info->extra.data()};
    function(RecordOf(user).port, context, &frame, &analysis, app_user);
  });
}

void OnFileIndex(PlayerHandle player, int32_t state, void* user) {
  if (state != 0) return;  // not complete, or there is none
  RecordOf(user).callbacks->file_index.Call(
      player, [&](auto function, void* app_user) { function(RecordOf(user).port, app_user); });
}

void OnPlayEnd(PlayerHandle player, void* user, int32_t) {
  RecordOf(user).callbacks->file_end.Call(
      player, [&](auto function, void* app_user) { function(RecordOf(user).port, app_user); });
}

void OnVideoDimension(PlayerHandle player, void* user, uint32_t width, uint32_t height, int32_t) {
  CPortRecord& record = RecordOf(user);
  record.picture_width = width;
  record.picture_height = height;
  record.callbacks->size_change.Call(player, [&](auto function, void* app_user) { function(record.port, app_user); });
}

void OnSourceBuffer(PlayerHandle player, uint32_t remaining, void* user) {
  RecordOf(user).callbacks->source_buffer.Call(
      player, [&](auto function, void* app_user) { function(RecordOf(user).port, remaining, app_user, 0); });
}

void OnWatermark(PlayerHandle player, const _TQ_FRAME_INFO_* info, void* user, int32_t) {
  if (info->extra.empty()) return;
  RecordOf(user).callbacks->watermark.Call(player, [&](auto function, void* app_user) {
    const _KAVRA_WATERMARK_INFO_ watermark = {info->extra.data(), static_cast<uint32_t>(info->extra.size()),
                                              info->frame_number, info->extra_kind};
    function(RecordOf(user).port, &watermark, app_user);
  });
}

void OnEncryptType(PlayerHandle player, const _TQ_ENCRYPT_INFO_* info, void* user, int32_t) {
  RecordOf(user).callbacks->encrypt_type.Call(player, [&](auto function, void* app_user) {
    const _KAVRA_ENCRYPT_INFO_ types = {info->video_type, info->audio_type, info->key_set};
    function(RecordOf(user).port, &types, app_user, 0);
  });
}

void OnPreRecord(PlayerHandle player, const TQ_RECORD_DATA_INFO* info, void* user, int32_t) {
  RecordOf(user).callbacks->pre_record.Call(player, [&](auto function, void* app_user) {
    const _KAVRA_RECORD_DATA_INFO_ data = {info->kind,      info->stamp_45k, info->frame_number,
                                           info->data_size, info->data,      PublicTime(info->time)};
    function(RecordOf(user).port, &data, app_user);
  });
}

void OnAdditionData(PlayerHandle player, const TQ_ADDITION_DATA* data, void* user, int32_t) {
  const int32_t port = RecordOf(user).port;
  AppCallbacks& callbacks = *RecordOf(user).callbacks;
  const bool taken =
      data->type == kPrivateKind && callbacks.private_data.Call(player, [&](auto function, void* app_user) {
        const _KAVRA_PRIVATE_DATA_ part = {1, data->data, data->data_size};
        function(port, &part, app_user);
      });
  if (taken) return;
  callbacks.addition_data.Call(player, [&](auto function, void* app_user) {
    const _KAVRA_ADDITION_DATA_ addition = PublicAddition(*data);
    function(port, &addition, app_user);
  });
}

void OnTextData(PlayerHandle player, const TQ_ADDITION_DATA* data, void* user, int32_t) {
  const int32_t port = RecordOf(user).port;
  AppCallbacks& callbacks = *RecordOf(user).callbacks;
  const bool taken = data->type == kTextKind && callbacks.text.Call(player, [&](auto function, void* app_user) {
    const _KAVRA_TEXT_DATA_ text = {data->reserved, data->data, data->data_size, {}};
    function(port, &text, app_user);
  });
  if (taken) return;
  callbacks.text_addition.Call(player, [&](auto function, void* app_user) {
    const _KAVRA_ADDITION_DATA_ addition = PublicAddition(*data);
    function(port, &addition, app_user);
  });
}

// The player has one place for reports of its decoder; the application may have set two functions for them.
void OnRunTimeInfo(PlayerHandle player, const TQ_RUNTIME_INFO* info, void* user, int32_t) {
  AppCallbacks& callbacks = *RecordOf(user).callbacks;
  const auto report = [&](KAVRA_RUNTIME_INFO_CB function, void* app_user) {
    const _KAVRA_RUNTIME_INFO_ item = {info->module, info->kind, info->word2, info->word3, info->code, {}};
    function(RecordOf(user).port, &item, app_user);
  };
  if (info->module == kRunTimeDecoder) callbacks.run_time.Call(player, report);
  if (static_cast<int32_t>(info->module) == callbacks.run_time_module) callbacks.run_time_ex.Call(player, report);
}

}  // namespace tessel
