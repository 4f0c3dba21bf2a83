// Steps that several exported functions share. All expect the port lock.
#pragma once

#include "capi/port_table.h"

namespace tessel {

ResultCode PlayIn(CPortRecord& record, WindowHandle window);  // play_control.cpp

// Closes whatever is open and forgets the callbacks; refused, with nothing changed, where threads can't be waited for.
ResultCode CloseInput(CPortRecord& record);  // opening.cpp

void TurnSoundOff(CPortRecord& record);  // sound.cpp

// Callbacks that stay when a stream goes on with another header (callback_exports.cpp).
ResultCode SetDraw(CPortRecord& record, uint32_t region, const AppCallback<KAVRA_DRAW_CB>::Value& value);
ResultCode SetAddition(CPortRecord& record, uint32_t kind, const AppCallback<KAVRA_ADDITION_DATA_CB>::Value& value);
ResultCode SetPrivateData(CPortRecord& record, const AppCallback<KAVRA_PRIVATE_DATA_CB>::Value& value);
ResultCode SetText(CPortRecord& record, const AppCallback<KAVRA_TEXT_CB>::Value& value);

}  // namespace tessel
