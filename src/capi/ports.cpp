// Allocating and freeing ports, and queries of the last error and the library's version.
#include "capi/port_call.h"
#include "capi/port_operations.h"

using namespace tessel;

KAVRA_BOOL Kavra_GetPort(int32_t* port) { return CPortTable::Get().AllocatePort(port); }

KAVRA_BOOL Kavra_FreePort(int32_t port) {
  return Do(port, kEndThreads, [](CPortRecord& record) {
    TurnSoundOff(record);
    return CPortTable::Get().ReleasePort(record);
  });
}

uint32_t Kavra_GetLastError(int32_t port) {
  CPortRecord* const record = CPortTable::Get().Record(port);
  if (!record || !CPortTable::Get().GetPortHandle(*record)) return KAVRA_ERR_PORT;
  return record->MapLastError();
}

uint32_t Kavra_GetSdkVersion() { return TQ_GetSdkVersion(); }
