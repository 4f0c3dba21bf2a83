#include "platform/window.h"

#include "platform/x_server.h"

namespace tessel {

std::optional<WindowStatus> QueryWindow(uintptr_t window, bool waits) {
  XWindowStatus state;
  if (!XServer::Find(window, &state, waits)) return std::nullopt;
  return state;
}

// Applications clear a window shortly after it has been uncovered or resized. Some also clear it at other times, which
// we can't detect, so nothing is assumed to stay on the screen for more than 500 ms.
bool WindowsUnchangedSince(std::chrono::steady_clock::time_point time) {
  constexpr std::chrono::milliseconds kSettlingTime(200), kRepaintAfter(500);
  return time > std::chrono::steady_clock::now() - kRepaintAfter && time > XServer::LastChange() + kSettlingTime;
}

void BlackenWindow(uintptr_t window) {
  XWindowStatus state;
  const std::shared_ptr<XServer> server = XServer::Find(window, &state);
  if (server && state.visible) server->Blacken(static_cast<uint32_t>(window), state);
}

void OnPictureShown(uintptr_t window) { XServer::OnPictureShown(window); }

bool WindowsAreRemote() { return XServer::IsRemote(); }

}  // namespace tessel
