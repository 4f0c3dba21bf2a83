// The application's window and its keys. This one uses plain X11, but a window of any toolkit will do.
#pragma once

#include <xcb/xcb.h>

#include <chrono>
#include <cstdint>
#include <string>

class Window {
 public:
  // Keys that type a character have the code of that character.
  enum Key : uint32_t { kNone = 0, kEscape = 0xFF1B, kLeft = 0xFF51, kRight = 0xFF53 };

  explicit Window(const std::string& title);
  ~Window();
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  uintptr_t id() const { return id_; }  // 0 if there is no display

  // Returns the next key pressed within the given time, or kNone. Closing the window is reported as kEscape.
  uint32_t WaitForKey(std::chrono::milliseconds longest);

 private:
  xcb_atom_t Atom(const std::string& name);
  uint32_t KeyOf(const xcb_generic_event_t& event);

  xcb_connection_t* const display_;
  xcb_window_t id_ = 0;
};
