// The functions that the player calls for its callbacks. They build the public records and call the application's
// functions. `record` is the port's CPortRecord.
#pragma once

#include "base/media/callbacks.h"

namespace tessel {

// Calls both decode callbacks: that of Kavra_SetDecCallBack and its variants, and that of Kavra_RegisterDecCallBack.
void OnDecode(PlayerHandle player, const _TQ_FRAME_INFO_* info, void* record, int32_t channel);
// Calls the decode callback of Kavra_SetDecCallBackEx. Data that fits into the application's buffer is copied to it.
void OnDecodeCopy(PlayerHandle player, const _TQ_FRAME_INFO_* info, void* record, int32_t channel);

void OnDisplay(PlayerHandle player, const _TQ_FRAME_INFO_* info, void* record, int32_t region, int32_t channel);
void OnDisplayEx(PlayerHandle player, const _TQ_FRAME_INFO_* info, void* record, int32_t region, int32_t channel);
void OnDisplayInner(PlayerHandle player, const _TQ_FRAME_INFO_* info, const uint8_t* analysis, uint32_t analysis_size,
                    void* record, int32_t region, int32_t channel);
void OnDraw(PlayerHandle player, DrawingContext context, void* record, int32_t region, int32_t channel);
void OnIVSDraw(PlayerHandle player, DrawingContext context, const _TQ_FRAME_INFO_* info, void* record, int32_t region,
               int32_t channel);
void OnVideoDimension(PlayerHandle player, void* record, uint32_t width, uint32_t height, int32_t channel);

void OnFileIndex(PlayerHandle player, int32_t state, void* record);
void OnPlayEnd(PlayerHandle player, void* record, int32_t channel);
void OnSourceBuffer(PlayerHandle player, uint32_t remaining, void* record);

void OnWatermark(PlayerHandle player, const _TQ_FRAME_INFO_* info, void* record, int32_t channel);
void OnEncryptType(PlayerHandle player, const _TQ_ENCRYPT_INFO_* info, void* record, int32_t channel);
void OnPreRecord(PlayerHandle player, const TQ_RECORD_DATA_INFO* info, void* record, int32_t channel);
// Passes data of kind 6 to the function of Kavra_SetPrivateDataCallBack and all other data to that of
// Kavra_SetAdditionDataCallBack, whichever function requested it.
void OnAdditionData(PlayerHandle player, const TQ_ADDITION_DATA* data, void* record, int32_t channel);
// Passes texts of kind 7 to the function of Kavra_SetTextCallBack and all other texts to that of
// Kavra_SetAdditionDataCallBack, whichever function requested them.
void OnTextData(PlayerHandle player, const TQ_ADDITION_DATA* data, void* record, int32_t channel);
void OnRunTimeInfo(PlayerHandle player, const TQ_RUNTIME_INFO* info, void* record, int32_t channel);
void OnRunTimeInfoEx(PlayerHandle player, const TQ_RUNTIME_INFO* info, void* record, int32_t channel);

}  // namespace tessel
