// Libraries that may lie beside our own and add features to it.
#pragma once

namespace tessel {

// Loads the library known as `name` ("Tarnel.dll", "TQ_Render.dll", "TQ_VIE.dll" or "Pixmend.dll") from the folder of
// our own library into `*slot`. 1 when a module is in the slot, also when it was there before; else 0. The caller
// guards the slot.
int LoadSiblingLibrary(void** slot, const char* name);
int FreeSiblingLibrary(void* module);  // null is ignored; always 1

void* GetProcAddress(void* module, const char* name);  // null when the module has no such entry

}  // namespace tessel
