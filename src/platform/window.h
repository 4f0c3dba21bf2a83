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
// server there is no window, nor while another program has grabbed it: nobody waits for the end of that.
bool IsWindow(uintptr_t window);
bool IsWindowVisible(uintptr_t window);                  // false as well when a window around it is hidden
bool GetClientRect(uintptr_t window, ClientRect* rect);  // left and top are 0; false when the window is gone

// The time of the last change of any window that was asked about: of its size, of whether it is there, or of what it
// showed. Costs next to nothing, since the display server is not asked, and may lag a moment behind.
std::chrono::steady_clock::time_point LastWindowChange();

// Whether all windows are as they were at that time and still show what was painted then. Costs as little.
bool WindowsRestSince(std::chrono::steady_clock::time_point time);

}  // namespace tessel
