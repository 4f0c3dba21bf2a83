// The connection to the display server. Only .cpp files of this folder include this header.
#pragma once

#include <signal.h>
#include <xcb/xcb.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <optional>

#include "platform/window.h"

namespace tessel {

// How a window wants its pixels, as words of this machine.
enum class WindowPixels { kUnknown, kRgb24, kRgb30, kRgb565 };

struct WindowState : WindowLook {
  uint8_t depth = 0;
  WindowPixels pixels = WindowPixels::kUnknown;
};

// One connection serves all windows of the process: a server takes only 255. It is our own, so an error on it never
// reaches the handlers that the application has set for its connection. Any thread may call.
class XServer {
 public:
  // The connection through which a window can be reached, opened with the first window and again when the server went
  // away. Null when there is no such window or, unless the caller waits to the end, when the server is silent. It
  // answers in order: with this answer it has also finished everything that was asked before, such as reading a shared
  // picture.
  static std::shared_ptr<XServer> Find(uintptr_t window, WindowState* state, bool waits = false);
  // The time of the last change of any window that was asked about: of its size, of whether it is there, or of what it
  // showed. The end of a silence counts as one. The server is not asked, so this may lag a moment behind.
  static std::chrono::steady_clock::time_point LastChange();
  static bool IsRemote();  // True: pictures travel through the connection.

  XServer();
  ~XServer();
  XServer(const XServer&) = delete;
  XServer& operator=(const XServer&) = delete;

  xcb_connection_t* connection() const { return connection_; }
  // False: the server runs on another machine, and pictures travel through the connection.
  bool shares_memory() const { return shares_memory_; }

  // Waits until the server has done all that was asked of it, so that no answer is waited for afterwards. False: it is
  // silent, since another program has grabbed it. That lasts until it answers, and no thread waits for it again before.
  bool AwaitAnswers(bool to_end = false);

  // Sends a request whose failure is of no interest: a window may vanish or change at any moment.
  void Ignore(xcb_void_cookie_t checked_request) { xcb_discard_reply(connection_, checked_request.sequence); }

 private:
  static std::shared_ptr<XServer> Get(bool waits = false);
  std::optional<WindowState> Ask(xcb_window_t window, bool waits);
  bool IsSilent();
  bool IsAnswered(unsigned question);
  void ReadEvents();
  bool Alive() const { return xcb_connection_has_error(connection_) == 0; }
  WindowPixels PixelsOf(xcb_visualid_t visual) const;

  xcb_connection_t* connection_;
  bool shares_memory_ = false;
  int patience_;  // in ms
  std::atomic<std::chrono::steady_clock::time_point> last_change_{std::chrono::steady_clock::now()};
  std::timed_mutex reading_;     // held by the thread that waits for the connection
  std::atomic<int> silence_{0};  // For so many ms it has waited without a word from the server.
  std::mutex mutex_;             // a leaf; guards the next one
  unsigned unanswered_ = 0;      // The question on which a thread has given up. 0: the server answers.
};

struct FreeReply {
  void operator()(void* reply) const { std::free(reply); }
};
template <class T>
using XReply = std::unique_ptr<T, FreeReply>;

// Stands around everything that writes to the server: one that has just died raises SIGPIPE, which would end the
// process. Other threads, and a SIGPIPE that was already on its way, keep theirs.
class NoBrokenPipe {
 public:
  explicit NoBrokenPipe(xcb_connection_t* connection);
  ~NoBrokenPipe();
  NoBrokenPipe(const NoBrokenPipe&) = delete;
  NoBrokenPipe& operator=(const NoBrokenPipe&) = delete;

 private:
  xcb_connection_t* const connection_;
  sigset_t pipe_;
  sigset_t before_;
  bool was_pending_;
};

}  // namespace tessel
