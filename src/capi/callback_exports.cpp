// Setting the application's functions.
#include "capi/port_call.h"
#include "capi/port_operations.h"

namespace tessel {
namespace {

constexpr uint32_t kPrivateKind = 6, kTextKind = 7;
constexpr uint32_t kSoundToCallbackOnly = 11, kSoundToOutputToo = 12;  // decode types
constexpr uint32_t kReadWatermarks = 13, kIgnoreWatermarks = 14;

// Puts the function in its place and lets `register_adapter(user)` tell the player, with null when there is none any
// more. A function that the player refuses does not replace the old one; removing one always succeeds.
template <class Function, class Register>
ResultCode Set(CPortRecord& record, AppCallback<Function>& callback, const typename AppCallback<Function>::Value& value,
               Register register_adapter) {
  const auto old = callback.Get();
  callback.Set(value);
  const ResultCode result = register_adapter(callback.IsSet() ? &record : nullptr);
  if (result == TQ_OK || !callback.IsSet()) return TQ_OK;
  callback.Set(old);
  return result;
}

// The usual export: TQ_Register...CB(player, adapter, record, more...).
template <class Function, class Adapter, class... Parameters, class... More>
KAVRA_BOOL Set(int32_t port, AppCallback<Function> AppCallbacks::*callback,
               const typename AppCallback<Function>::Value& value,
               ResultCode (*register_callback)(PlayerHandle, Adapter, void*, Parameters...),
               std::type_identity_t<Adapter> adapter, More... more) {
  return Do(port, kWaits, [&](CPortRecord& record) {
    return Set(record, record.callbacks.get()->*callback, value,
               [&](void* user) { return register_callback(record.player, user ? adapter : nullptr, user, more...); });
  });
}

// Only one form of display callback may be set.
template <class Function, class Adapter>
KAVRA_BOOL SetDisplay(int32_t port, AppCallback<Function> AppCallbacks::*callback,
                      const typename AppCallback<Function>::Value& value,
                      ResultCode (*register_callback)(PlayerHandle, Adapter, void*, uint32_t),
                      std::type_identity_t<Adapter> adapter) {
  return Do(port, kWaits, [&](CPortRecord& record) {
    AppCallbacks& callbacks = *record.callbacks;
    const int others = callbacks.display.IsSet() + callbacks.display_ex.IsSet() + callbacks.display_inner.IsSet() -
                       (callbacks.*callback).IsSet();
    if (others != 0) return TQ_ERR_ORDER;
    return Set(record, callbacks.*callback, value,
               [&](void* user) { return register_callback(record.player, user ? adapter : nullptr, user, 0); });
  });
}

// The player calls one adapter for each channel that is wanted, whatever functions are behind it.
ResultCode RegisterDecode(CPortRecord& record) {
  const bool wanted = record.callbacks->decode.IsSet() || record.callbacks->decode_time.IsSet();
  ResultCode result = TQ_OK;
  for (const uint32_t channel : {kPinVideo, kPinAudio}) {
    const bool on = wanted && (record.decode_channels >> channel & 1) != 0;
    result |= TQ_RegisterDecodeCB(record.player, on ? OnDecode : nullptr, &record, channel);
  }
  return result;
}

// Pictures go either to the window or, alone, to the decode callback.
ResultCode SetDecodeOnly(CPortRecord& record, bool on) {
  const ResultCode result = TQ_SetVideoWindow(record.player, on ? 0 : record.window, 0);
  if (result != TQ_OK) return result;
  record.decode_only = on;
  return TQ_SetDecodeType(record.player, on ? kSoundToCallbackOnly : kSoundToOutputToo, kPinAudio);
}

ResultCode SetDecode(CPortRecord& record, const DecodeTarget& target, void* user, bool in_place_of_window) {
  ResultCode result = TQ_OK;
  if (target ? in_place_of_window : record.decode_only) result = SetDecodeOnly(record, in_place_of_window && target);
  if (target && result != TQ_OK) return result;
  record.callbacks->decode.Set({target, user});
  return result | RegisterDecode(record);
}

ResultCode SetAdditionKind(CPortRecord& record, uint32_t kind, void* user) {
  if (user) record.callbacks->addition_kind = kind;
  return TQ_RegisterAdditionDataCB(record.player, kind, user ? OnAdditionData : nullptr, user);
}
ResultCode SetTextKind(CPortRecord& record, uint32_t kind, void* user) {
  return TQ_RegisterAdditionDataCB(record.player, kind, user ? OnTextData : nullptr, user);
}

}  // namespace

ResultCode SetDraw(CPortRecord& record, uint32_t region, const AppCallback<KAVRA_DRAW_CB>::Value& value) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  if (record.callbacks->ivs_draw.IsSet()) return TQ_ERR_ORDER;
  return Set(record, record.callbacks->draw[region], value,
             [&](void* user) { return TQ_RegisterDrawCB(record.player, user ? OnDraw : nullptr, user, region); });
}

ResultCode SetAddition(CPortRecord& record, uint32_t kind, const AppCallback<KAVRA_ADDITION_DATA_CB>::Value& value) {
  switch (kind) {
    case kPrivateKind:
    case 9:
    case 257:
    case 259:
      return Set(record, record.callbacks->addition_data, value,
                 [&](void* user) { return SetAdditionKind(record, kind, user); });
    case kTextKind:
    case 2049:
      return Set(record, record.callbacks->text_addition, value,
                 [&](void* user) { return SetTextKind(record, kind, user); });
    default:
      return TQ_ERR_NOT_SUPPORTED;
  }
}

ResultCode SetPrivateData(CPortRecord& record, const AppCallback<KAVRA_PRIVATE_DATA_CB>::Value& value) {
  return Set(record, record.callbacks->private_data, value,
             [&](void* user) { return SetAdditionKind(record, kPrivateKind, user); });
}

ResultCode SetText(CPortRecord& record, const AppCallback<KAVRA_TEXT_CB>::Value& value) {
  return Set(record, record.callbacks->text, value, [&](void* user) { return SetTextKind(record, kTextKind, user); });
}

}  // namespace tessel

using namespace tessel;

// ---- drawing and display

KAVRA_BOOL Kavra_RegisterDrawFunEx(int32_t port, uint32_t region, KAVRA_DRAW_CB function, void* user) {
  return Do(port, kWaits, [&](CPortRecord& record) { return SetDraw(record, region, {function, user}); });
}
KAVRA_BOOL Kavra_RegisterDrawFun(int32_t port, KAVRA_DRAW_CB function, void* user) {
  return Kavra_RegisterDrawFunEx(port, 0, function, user);
}
KAVRA_BOOL Kavra_RigisterDrawFun(int32_t port, KAVRA_DRAW_CB function, void* user) {
  return Kavra_RegisterDrawFunEx(port, 0, function, user);
}

KAVRA_BOOL Kavra_RegisterIVSDrawFunCB(int32_t port, KAVRA_IVS_DRAW_CB function, void* user) {
  return Do(port, kWaits, [&](CPortRecord& record) {
    if (record.callbacks->draw[0].IsSet()) return TQ_ERR_ORDER;
    return Set(record, record.callbacks->ivs_draw, {function, user}, [&](void* adapter_user) {
      return TQ_RegisterIVSDrawFunCB(record.player, adapter_user ? OnIVSDraw : nullptr, adapter_user, 0);
    });
  });
}

KAVRA_BOOL Kavra_SetDisplayCallBack(int32_t port, KAVRA_DISPLAY_CB function) {
  return SetDisplay(port, &AppCallbacks::display, {function}, TQ_RegisterDisplayCB, OnDisplay);
}
KAVRA_BOOL Kavra_SetDisplayCallBackEx(int32_t port, KAVRA_DISPLAY_EX_CB function, void* user) {
  return SetDisplay(port, &AppCallbacks::display_ex, {function, user}, TQ_RegisterDisplayCB, OnDisplay);
}
KAVRA_BOOL Kavra_SetDisplayInnerCB(int32_t port, KAVRA_DISPLAY_INNER_CB function, void* user) {
  return SetDisplay(port, &AppCallbacks::display_inner, {function, user}, TQ_RegisterDisplayInnerCB, OnDisplayInner);
}
KAVRA_BOOL Kavra_SetEncTypeChangeCallBack(int32_t port, KAVRA_PORT_CB function, void* user) {
  return Set(port, &AppCallbacks::size_change, {function, user}, TQ_RegisterVideoDimensionCB, OnVideoDimension);
}

// ---- decoded pictures and sound

KAVRA_BOOL Kavra_SetDecCallBack(int32_t port, KAVRA_DECODE_CB function) {
  return Kavra_SetDecCallBackMend(port, function, nullptr);
}
KAVRA_BOOL Kavra_SetDecCallBackMend(int32_t port, KAVRA_DECODE_CB function, void* user) {
  return Do(port, kWaits, [&](CPortRecord& record) { return SetDecode(record, function, user, true); });
}
KAVRA_BOOL Kavra_SetDecCallBackMendAbs(int32_t port, KAVRA_DECODE_CB function, void* user) {
  return Do(port, kWaits, [&](CPortRecord& record) {
    record.callbacks->absolute_time = true;
    return SetDecode(record, function, user, true);
  });
}
KAVRA_BOOL Kavra_SetDecCallBackEx(int32_t port, KAVRA_DECODE_CB function, uint8_t* buffer, int32_t size) {
  return Kavra_SetDecCallBackExMend(port, function, buffer, size, nullptr);
}
KAVRA_BOOL Kavra_SetDecCallBackExMend(int32_t port, KAVRA_DECODE_CB function, uint8_t* buffer, int32_t size,
                                      void* user) {
  return Do(port, kWaits, [&](CPortRecord& record) {
    return SetDecode(record, {function, buffer, size}, user, false);
  });
}
KAVRA_BOOL Kavra_RegisterDecCallBack(int32_t port, KAVRA_DECODE_TIME_CB function, void* user) {
  return Do(port, kWaits, [&](CPortRecord& record) {
    record.callbacks->decode_time.Set({function, user});
    return RegisterDecode(record);
  });
}
KAVRA_BOOL Kavra_SetDecCBStream(int32_t port, uint32_t streams) {
  return Do(port, kActs, [streams](CPortRecord& record) {
    if (streams < 1 || streams > 3) return TQ_ERR_PARAM;
    record.decode_channels = streams;
    return TQ_OK;
  });
}

// ---- files and streams

KAVRA_BOOL Kavra_SetFileRefCallBack(int32_t port, KAVRA_PORT_CB function, void* user) {
  return Set(port, &AppCallbacks::file_index, {function, user}, TQ_RegisterFileIndexCB, OnFileIndex);
}
KAVRA_BOOL Kavra_SetFileEndCallback(int32_t port, KAVRA_PORT_CB function, void* user) {
  return Set(port, &AppCallbacks::file_end, {function, user}, TQ_RegisterPlayEndCB, OnPlayEnd);
}
KAVRA_BOOL Kavra_SetSourceBufCallBack(int32_t port, uint32_t threshold, KAVRA_SOURCE_BUFFER_CB function, void* user,
                                      uint32_t) {
  return Do(port, kWaits, [&](CPortRecord& record) {
    return Set(record, record.callbacks->source_buffer, {function, user}, [&](void* adapter_user) {
      return TQ_RegisterSourceBufCB(record.player, threshold, adapter_user ? OnSourceBuffer : nullptr, adapter_user);
    });
  });
}

// ---- data beside the pictures

KAVRA_BOOL Kavra_SetCheckWatermarkCallBack(int32_t port, KAVRA_WATERMARK_CB function, void* user) {
  return Do(port, kWaits, [&](CPortRecord& record) {
    TQ_SetDecodeType(record.player, function ? kReadWatermarks : kIgnoreWatermarks, kPinVideo);
    return Set(record, record.callbacks->watermark, {function, user}, [&](void* adapter_user) {
      return TQ_RegisterWatermarkCB(record.player, adapter_user ? OnWatermark : nullptr, adapter_user);
    });
  });
}
KAVRA_BOOL Kavra_SetEncryptTypeCallBack(int32_t port, uint32_t kind, KAVRA_ENCRYPT_TYPE_CB function, void* user) {
  return Do(port, kWaits, [&](CPortRecord& record) {
    if (record.callbacks->display.IsSet()) return TQ_ERR_ORDER;
    return Set(record, record.callbacks->encrypt_type, {function, user}, [&](void* adapter_user) {
      return TQ_RegisterEncryptTypeCB(record.player, kind, adapter_user ? OnEncryptType : nullptr, adapter_user);
    });
  });
}
KAVRA_BOOL Kavra_SetAdditionDataCallBack(int32_t port, uint32_t kind, KAVRA_ADDITION_DATA_CB function, void* user) {
  return Do(port, kWaits, [&](CPortRecord& record) { return SetAddition(record, kind, {function, user}); });
}
KAVRA_BOOL Kavra_SetPrivateDataCallBack(int32_t port, KAVRA_PRIVATE_DATA_CB function, void* user) {
  return Do(port, kWaits, [&](CPortRecord& record) { return SetPrivateData(record, {function, user}); });
}
KAVRA_BOOL Kavra_SetTextCallBack(int32_t port, KAVRA_TEXT_CB function, void* user) {
  return Do(port, kWaits, [&](CPortRecord& record) { return SetText(record, {function, user}); });
}
KAVRA_BOOL Kavra_SetPreRecordCallBack(int32_t port, KAVRA_PRE_RECORD_CB function, void* user) {
  return Set(port, &AppCallbacks::pre_record, {function, user}, TQ_RegisterPreRecordCB, OnPreRecord);
}

KAVRA_BOOL Kavra_SetRunTimeInfoCallBack(int32_t port, KAVRA_RUNTIME_INFO_CB function, void* user) {
  return Do(port, kWaits, [&](CPortRecord& record) {
    record.callbacks->run_time.Set({function, user});
    return TQ_RegisterRunTimeInfoCB(record.player, OnRunTimeInfo, &record);
  });
}
KAVRA_BOOL Kavra_SetRunTimeInfoCallBackEx(int32_t port, int32_t module, KAVRA_RUNTIME_INFO_CB function, void* user) {
  return Do(port, kWaits, [&](CPortRecord& record) {
    const ResultCode result = TQ_RegisterRunTimeInfoCBEx(record.player, module, OnRunTimeInfo, &record);
    if (result != TQ_OK) return result;
    record.callbacks->run_time_module = module;
    record.callbacks->run_time_ex.Set({function, user});
    return TQ_OK;
  });
}
