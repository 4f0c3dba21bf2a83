#include "core/os/print.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>

namespace tessel {
namespace {

// Without touching the flags of the descriptor, which the application and its parent share. Negative: see errno.
ssize_t WriteAtOnce(std::string_view text) {
  struct stat output;
  if (fstat(STDOUT_FILENO, &output) != 0 || (fcntl(STDOUT_FILENO, F_GETFL) & O_ACCMODE) == O_RDONLY) return 0;
  if (S_ISREG(output.st_mode)) return write(STDOUT_FILENO, text.data(), text.size());
  if (S_ISSOCK(output.st_mode)) return send(STDOUT_FILENO, text.data(), text.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
  // A pipe or terminal that is opened anew has flags of its own.
  const int own = open("/proc/self/fd/1", O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
  if (own < 0) {
    const iovec piece = {const_cast<char*>(text.data()), text.size()};
    return pwritev2(STDOUT_FILENO, &piece, 1, -1, RWF_NOWAIT);
  }
  const ssize_t written = write(own, text.data(), text.size());
  close(own);
  return written;
}

// Takes back the signal that a failed write has sent to this thread.
void Withdraw(int signal) {
  sigset_t one;
  sigemptyset(&one);
  sigaddset(&one, signal);
  const timespec at_once = {};
  sigtimedwait(&one, nullptr, &at_once);
}

}  // namespace

void PrintText(std::string_view text) {
  sigset_t quiet, before, pending;
  sigemptyset(&quiet);
  for (const int signal : {SIGPIPE, SIGXFSZ, SIGTTOU}) sigaddset(&quiet, signal);
  pthread_sigmask(SIG_BLOCK, &quiet, &before);
  sigpending(&pending);
  if (WriteAtOnce(text) < 0) {
    const int signal = errno == EPIPE ? SIGPIPE : errno == EFBIG ? SIGXFSZ : 0;
    if (signal != 0 && !sigismember(&pending, signal)) Withdraw(signal);
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

}  // namespace tessel
