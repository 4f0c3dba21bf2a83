#include "platform/window.h"

#include "platform/x_server.h"

namespace tessel {

std::optional<WindowLook> LookAtWindow(uintptr_t window) {
  WindowState state;
  if (!XServer::Find(window, &state)) return std::nullopt;
  return WindowLook{.client = {.right = state.width, .bottom = state.height}, .visible = state.viewable};
}

bool IsWindow(uintptr_t window) {
  WindowState state;
  return XServer::Find(window, &state, /*waits=*/true) != nullptr;
}

bool IsWindowVisible(uintptr_t window) {
  WindowState state;
  return XServer::Find(window, &state, /*waits=*/true) && state.viewable;
}

bool GetClientRect(uintptr_t window, ClientRect* rect) {
  WindowState state;
  if (!rect || !XServer::Find(window, &state, /*waits=*/true)) return false;
  *rect = {.left = 0, .top = 0, .right = state.width, .bottom = state.height};
  return true;
}

std::chrono::steady_clock::time_point LastWindowChange() { return XServer::LastChange(); }

// Applications clear a window a little after it was uncovered or resized, and some do so without a reason that we see.
bool WindowsRestSince(std::chrono::steady_clock::time_point time) {
  constexpr std::chrono::milliseconds kSettlingTime(200), kRepaintAfter(500);
  return time > std::chrono::steady_clock::now() - kRepaintAfter && time > LastWindowChange() + kSettlingTime;
}

}  // namespace tessel
