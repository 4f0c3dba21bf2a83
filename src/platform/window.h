// The application's windows, named by their X11 ids. 0 is no window.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

namespace tessel {

struct ClientRect {
  int32_t left = 0;
  int32_t top = 0;
  int32_t right = 0;
  int32_t bottom = 0;
};

// What a thread that has sound to hand on, and so must not wait, can know of a window. Empty when there is none, and
// while the display server does not answer: another program may have grabbed it.
struct WindowLook {
  ClientRect client;
  bool visible = false;  // false as well when a window around it is hidden
};
std::optional<WindowLook> LookAtWindow(uintptr_t window);

// Each waits for the display server, so the answer is true now. That costs a round trip of some ten microseconds, or as
// long as another program has grabbed the server. Without a server there is no window.
bool IsWindow(uintptr_t window);
bool IsWindowVisible(uintptr_t window);
bool GetClientRect(uintptr_t window, ClientRect* rect);  // left and top are 0; false when the window is gone

// The time of the last change of any window that was asked about: of its size, of whether it is there, or of what it
// showed. Costs next to nothing, since the display server is not asked, and may lag a moment behind.
std::chrono::steady_clock::time_point LastWindowChange();

// Whether all windows are as they were at that time and still show what was painted then. Costs as little.
bool WindowsRestSince(std::chrono::steady_clock::time_point time);

}  // namespace tessel
