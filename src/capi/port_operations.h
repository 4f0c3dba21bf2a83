// Steps that several exported functions share. Their caller must hold the port lock.
#pragma once

#include "capi/port_table.h"

namespace tessel {

// Starts playing in `window`, or without one if it is 0 or a decode callback replaces it. Defined in play_control.cpp.
ResultCode PlayIn(CPortRecord& record, WindowHandle window);

// Sends the sound to the speaker, or only to the decode callback if that replaces the window. Defined in sound.cpp.
void RouteSound(const CPortRecord& record);
// Makes the player play or skip sound, as the port's record says. Defined in sound.cpp.
ResultCode ApplySoundSwitch(const CPortRecord& record);
// Turns off the port's sound, whichever function has turned it on. Defined in sound.cpp.
void TurnSoundOff(CPortRecord& record);

// SetDraw and SetAddition register the application's functions for drawing and for additional data. They are also
// called to restore these functions when a stream continues with another media header. Defined in callback_exports.cpp.
ResultCode SetDraw(CPortRecord& record, uint32_t region, const AppCallback<KAVRA_DRAW_CB>::Value& value);
ResultCode SetAddition(CPortRecord& record, uint32_t kind, const AppCallback<KAVRA_ADDITION_DATA_CB>::Value& value);

}  // namespace tessel
