// Registers the application's callbacks.
#include "capi/callback_adapters.h"
#include "capi/port_call.h"
#include "capi/port_operations.h"

namespace tessel {
namespace {

// Stores the application's function, even if the player then refuses it, and calls set_in_player(adapter, user) to
// register the adapter. If there is no function, null is registered.
template <class Function, class Adapter, class SetInPlayer>
ResultCode Set(CPortRecord& record, AppCallback<Function>& callback, const typename AppCallback<Function>::Value& value,
               Adapter adapter, SetInPlayer set_in_player) {
  callback.Set(value);
  return callback.IsSet() ? set_in_player(adapter, &record) : set_in_player(Adapter{}, nullptr);
}

// Returns a `set_in_player` for registrations that take further values after the function.
template <class Register, class... More>
auto WithValuesAfter(const CPortRecord& record, Register register_callback, More... more) {
  return [=, player = record.player.load()](auto adapter, void* user) {
    return register_callback(player, adapter, user, more...);
  };
}
// Returns a `set_in_player` for registrations that take a value before the function.
template <class Register, class First>
auto WithValueBefore(const CPortRecord& record, Register register_callback, First first) {
  return [=, player = record.player.load()](auto adapter, void* user) {
    return register_callback(player, first, adapter, user);
  };
}

// Registers a callback, for exported functions that do nothing else.
template <class Function, class Adapter, class Register>
KAVRA_BOOL SetPlain(int32_t port, AppCallback<Function> AppCallbacks::*callback,
                    const typename AppCallback<Function>::Value& value, Adapter adapter, Register register_callback) {
  return Do(port, kRegister, [&](CPortRecord& record) {
    return Set(record, (*record.callbacks).*callback, value, adapter, WithValuesAfter(record, register_callback));
  });
}

// Registers one of the three forms of display callback. Fails while another form is set.
template <class Function, class Adapter, class Register>
KAVRA_BOOL SetDisplay(int32_t port, AppCallback<Function> AppCallbacks::*callback,
                      const typename AppCallback<Function>::Value& value, Adapter adapter, Register register_callback) {
  return Do(port, kRegister, [&](CPortRecord& record) {
    AppCallbacks& callbacks = *record.callbacks;
    const int others = callbacks.display.IsSet() + callbacks.display_ex.IsSet() + callbacks.display_inner.IsSet() -
                       (callbacks.*callback).IsSet();
    if (others != 0) return TQ_ERR_ORDER;
    return Set(record, callbacks.*callback, value, adapter, WithValuesAfter(record, register_callback, kMainRegion));
  });
}

// Sends pictures and sound only to the decode callback, or if `on` is false, to the window and the speaker again.
ResultCode SetDecodeOnly(CPortRecord& record, bool on) {
  if (on || record.window != 0) {
    const ResultCode result = TQ_SetVideoWindow(record.player, on ? 0 : record.window, kMainRegion);
    // In some callbacks, the window can't be replaced, because the call would have to wait for the display. Other
    // errors don't matter.
    if (result == TQ_ERR_ORDER && InCallback::Any() && on != record.decode_only) return result;
  }
  record.decode_only = on;
  RouteSound(record);
  return TQ_OK;
}

enum class Place { kBesideWindow, kInsteadOfWindow };

// Registers a decode callback. The player has one adapter for each channel, so the last registration decides which
// functions it calls.
template <class Function>
ResultCode SetDecode(CPortRecord& record, AppCallback<Function>& callback,
                     const typename AppCallback<Function>::Value& value, DecodeCB adapter, Place place) {
  const bool removes = value.function == nullptr;
  if (removes || place == Place::kInsteadOfWindow) {
    if (const ResultCode result = SetDecodeOnly(record, !removes); result != TQ_OK) return result;
  }
  return Set(record, callback, value, adapter, [&](DecodeCB function, void* user) {
    ResultCode result = TQ_OK;
    for (const uint32_t channel : {kPinVideo, kPinAudio}) {
      if (record.DecodeCallbackIncludes(channel)) result = TQ_RegisterDecodeCB(record.player, function, user, channel);
    }
    return result;
  });
}

}  // namespace

ResultCode SetDraw(CPortRecord& record, uint32_t region, const AppCallback<KAVRA_DRAW_CB>::Value& value) {
  if (record.callbacks->ivs_draw.IsSet()) return TQ_ERR_ORDER;
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  // The player is asked first, so that a function that it refuses doesn't replace the one that is set.
  const ResultCode result = TQ_RegisterDrawCB(record.player, value.function ? OnDraw : nullptr, &record, region);
  if (result == TQ_OK) record.callbacks->draw[region].Set(value);
  return result;
}

ResultCode SetAddition(CPortRecord& record, uint32_t kind, const AppCallback<KAVRA_ADDITION_DATA_CB>::Value& value) {
  const auto set_in_player = WithValueBefore(record, TQ_RegisterAdditionDataCB, kind);
  switch (kind) {
    case kPrivateDataKind:
    case 9:
    case 0x101:
    case 0x103:
      record.callbacks->addition_kind = kind;
      return Set(record, record.callbacks->addition, value, OnAdditionData, set_in_player);
    case kTextKind:
    case 0x801:
      return Set(record, record.callbacks->second_addition, value, OnTextData, set_in_player);
    default:
      return TQ_ERR_NOT_SUPPORTED;
  }
}

}  // namespace tessel

using namespace tessel;

// --- Drawing and display ---

KAVRA_BOOL Kavra_RegisterDrawFunEx(int32_t port, uint32_t region, KAVRA_DRAW_CB function, void* user) {
  return Do(port, kRegister, [&](CPortRecord& record) { return SetDraw(record, region, {function, user}); });
}
KAVRA_BOOL Kavra_RegisterDrawFun(int32_t port, KAVRA_DRAW_CB function, void* user) {
  return Kavra_RegisterDrawFunEx(port, kMainRegion, function, user);
}
KAVRA_BOOL Kavra_RigisterDrawFun(int32_t port, KAVRA_DRAW_CB function, void* user) {
  return Kavra_RegisterDrawFun(port, function, user);
}

KAVRA_BOOL Kavra_RegisterIVSDrawFunCB(int32_t port, KAVRA_IVS_DRAW_CB function, void* user) {
  return Do(port, kRegister, [&](CPortRecord& record) {
    if (record.callbacks->draw[kMainRegion].IsSet()) return TQ_ERR_ORDER;
    return Set(record, record.callbacks->ivs_draw, {function, user}, OnIVSDraw,
               WithValuesAfter(record, TQ_RegisterIVSDrawFunCB, kMainRegion));
  });
}

KAVRA_BOOL Kavra_SetDisplayCallBack(int32_t port, KAVRA_DISPLAY_CB function) {
  return SetDisplay(port, &AppCallbacks::display, {function}, OnDisplay, TQ_RegisterDisplayCB);
}
KAVRA_BOOL Kavra_SetDisplayCallBackEx(int32_t port, KAVRA_DISPLAY_EX_CB function, void* user) {
  return SetDisplay(port, &AppCallbacks::display_ex, {function, user}, OnDisplayEx, TQ_RegisterDisplayCB);
}
KAVRA_BOOL Kavra_SetDisplayInnerCB(int32_t port, KAVRA_DISPLAY_INNER_CB function, void* user) {
  return SetDisplay(port, &AppCallbacks::display_inner, {function, user}, OnDisplayInner, TQ_RegisterDisplayInnerCB);
}
KAVRA_BOOL Kavra_SetEncTypeChangeCallBack(int32_t port, KAVRA_PORT_CB function, void* user) {
  return SetPlain(port, &AppCallbacks::size_change, {function, user}, OnVideoDimension, TQ_RegisterVideoDimensionCB);
}

// --- Decoded pictures and sound ---

KAVRA_BOOL Kavra_SetDecCallBack(int32_t port, KAVRA_DECODE_CB function) {
  return Kavra_SetDecCallBackMend(port, function, nullptr);
}
KAVRA_BOOL Kavra_SetDecCallBackMend(int32_t port, KAVRA_DECODE_CB function, void* user) {
  return Do(port, kRegister, [&](CPortRecord& record) {
    return SetDecode(record, record.callbacks->decode, {function, user}, OnDecode, Place::kInsteadOfWindow);
  });
}
KAVRA_BOOL Kavra_SetDecCallBackMendAbs(int32_t port, KAVRA_DECODE_CB function, void* user) {
  return Do(port, kRegister, [&](CPortRecord& record) {
    record.callbacks->absolute_time = true;  // set before the function can be called
    return SetDecode(record, record.callbacks->decode, {function, user}, OnDecode, Place::kInsteadOfWindow);
  });
}
KAVRA_BOOL Kavra_SetDecCallBackEx(int32_t port, KAVRA_DECODE_CB function, uint8_t* buffer, int32_t size) {
  return Kavra_SetDecCallBackExMend(port, function, buffer, size, nullptr);
}
KAVRA_BOOL Kavra_SetDecCallBackExMend(int32_t port, KAVRA_DECODE_CB function, uint8_t* buffer, int32_t size,
                                      void* user) {
  return Do(port, kRegister, [&](CPortRecord& record) {
    const DecodeTarget target(function, buffer, size);
    return SetDecode(record, record.callbacks->decode, {target, user}, OnDecodeCopy, Place::kBesideWindow);
  });
}
KAVRA_BOOL Kavra_RegisterDecCallBack(int32_t port, KAVRA_DECODE_TIME_CB function, void* user) {
  return Do(port, kRegister, [&](CPortRecord& record) {
    return SetDecode(record, record.callbacks->registered_decode, {function, user}, OnDecode, Place::kBesideWindow);
  });
}
KAVRA_BOOL Kavra_SetDecCBStream(int32_t port, uint32_t streams) {
  return Do(port, kControl, [streams](CPortRecord& record) { return record.SetDecCBStream(streams); });
}

// --- Files and streams ---

KAVRA_BOOL Kavra_SetFileRefCallBack(int32_t port, KAVRA_PORT_CB function, void* user) {
  return SetPlain(port, &AppCallbacks::file_index, {function, user}, OnFileIndex, TQ_RegisterFileIndexCB);
}
KAVRA_BOOL Kavra_SetFileEndCallback(int32_t port, KAVRA_PORT_CB function, void* user) {
  return SetPlain(port, &AppCallbacks::file_end, {function, user}, OnPlayEnd, TQ_RegisterPlayEndCB);
}
KAVRA_BOOL Kavra_SetSourceBufCallBack(int32_t port, uint32_t threshold, KAVRA_SOURCE_BUFFER_CB function, void* user,
                                      uint32_t) {
  return Do(port, kRegister, [&](CPortRecord& record) {
    return Set(record, record.callbacks->source_buffer, {function, user}, OnSourceBuffer,
               WithValueBefore(record, TQ_RegisterSourceBufCB, threshold));
  });
}

// --- Data that accompanies the pictures ---

KAVRA_BOOL Kavra_SetCheckWatermarkCallBack(int32_t port, KAVRA_WATERMARK_CB function, void* user) {
  return Do(port, kRegister, [&](CPortRecord& record) {
    TQ_SetDecodeType(record.player, function ? kDecodingWatermarks : kDecodingNoWatermarks, kPinVideo);
    return Set(record, record.callbacks->watermark, {function, user}, OnWatermark,
               WithValuesAfter(record, TQ_RegisterWatermarkCB));
  });
}
KAVRA_BOOL Kavra_SetEncryptTypeCallBack(int32_t port, uint32_t kind, KAVRA_ENCRYPT_TYPE_CB function, void* user) {
  return Do(port, kRegister, [&](CPortRecord& record) {
    if (record.callbacks->display.IsSet()) return TQ_ERR_ORDER;
    return Set(record, record.callbacks->encrypt_type, {function, user}, OnEncryptType,
               WithValueBefore(record, TQ_RegisterEncryptTypeCB, kind));
  });
}
KAVRA_BOOL Kavra_SetAdditionDataCallBack(int32_t port, uint32_t kind, KAVRA_ADDITION_DATA_CB function, void* user) {
  return Do(port, kRegister, [&](CPortRecord& record) { return SetAddition(record, kind, {function, user}); });
}
KAVRA_BOOL Kavra_SetPrivateDataCallBack(int32_t port, KAVRA_PRIVATE_DATA_CB function, void* user) {
  return Do(port, kRegister, [&](CPortRecord& record) {
    return Set(record, record.callbacks->private_data, {function, user}, OnAdditionData,
               WithValueBefore(record, TQ_RegisterAdditionDataCB, kPrivateDataKind));
  });
}
KAVRA_BOOL Kavra_SetTextCallBack(int32_t port, KAVRA_TEXT_CB function, void* user) {
  return Do(port, kRegister, [&](CPortRecord& record) {
    return Set(record, record.callbacks->text, {function, user}, OnTextData,
               WithValueBefore(record, TQ_RegisterAdditionDataCB, kTextKind));
  });
}
KAVRA_BOOL Kavra_SetPreRecordCallBack(int32_t port, KAVRA_PRE_RECORD_CB function, void* user) {
  // Before the old function is removed, it receives the rest of its recording. The port isn't locked meanwhile, so that
  // its input continues. In a callback, the pre-record thread might be waiting for this one.
  const CPortRecord* const record = CPortTable::Get().Record(port);
  if (!function && record && !InCallback::Any()) AwaitPreRecord(record->player);
  return SetPlain(port, &AppCallbacks::pre_record, {function, user}, OnPreRecord, TQ_RegisterPreRecordCB);
}

KAVRA_BOOL Kavra_SetRunTimeInfoCallBack(int32_t port, KAVRA_RUNTIME_INFO_CB function, void* user) {
  return SetPlain(port, &AppCallbacks::run_time, {function, user}, OnRunTimeInfo, TQ_RegisterRunTimeInfoCB);
}
KAVRA_BOOL Kavra_SetRunTimeInfoCallBackEx(int32_t port, int32_t module, KAVRA_RUNTIME_INFO_CB function, void* user) {
  return Do(port, kRegister, [&](CPortRecord& record) {
    return Set(record, record.callbacks->run_time_ex, {function, user}, OnRunTimeInfoEx,
               WithValueBefore(record, TQ_RegisterRunTimeInfoCBEx, module));
  });
}
