// The application's windows, named by their X11 ids. 0 is no window.
#pragma once

#include <chrono>
#include <cstdint>

namespace tessel {

struct ClientRect {
  int32_t left = 0;
  int32_t top = 0;
  int32_t right = 0;
  int32_t bottom = 0;
};

// Each asks the display server, so the answer is true now and costs a round trip of some ten microseconds. Without a
// server there is no window.
bool IsWindow(uintptr_t window);
bool IsWindowVisible(uintptr_t window);                  // false as well when a window around it is hidden
bool GetClientRect(uintptr_t window, ClientRect* rect);  // left and top are 0; false when the window is gone

// When any window that was asked about last changed its size, appeared, vanished or lost what it showed. Asks nobody,
// so it costs next to nothing, and may lag a moment behind.
std::chrono::steady_clock::time_point LastWindowChange();

// Whether windows may be taken to be as they were at that time, and to show what was painted then. Costs as little.
bool WindowsRestSince(std::chrono::steady_clock::time_point time);

}  // namespace tessel
