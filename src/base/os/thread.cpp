#include "base/os/thread.h"

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdio>
#include <exception>
#include <string>
#include <utility>

#include "base/os/drop_exceptions.h"

namespace tessel {

// Only the order of the levels matters; raising one needs a right that few processes have.
static int NiceValue(ThreadLevel level) {
  switch (level) {
    case ThreadLevel::kLowest:
      return 10;
    case ThreadLevel::kBelowNormal:
      return 5;
    case ThreadLevel::kNormal:
      return 0;
    case ThreadLevel::kAboveNormal:
      return -5;
    case ThreadLevel::kHighest:
      return -10;
  }
  return 0;
}

static void SetUpThisThread(const char* name, ThreadLevel level) {
  char short_name[16];  // the longest that Linux takes
  snprintf(short_name, sizeof short_name, "%s", name);
  pthread_setname_np(pthread_self(), short_name);
  if (level != ThreadLevel::kNormal) setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), NiceValue(level));
}

std::thread SYS_CreateThread(const char* name, std::function<void()> run, ThreadLevel level) {
  try {
    return std::thread([name = std::string(name), level, run = std::move(run)] {
      SetUpThisThread(name.c_str(), level);
      DropExceptions(run);
    });
  } catch (const std::exception&) {
    return {};
  }
}

}  // namespace tessel
