// Runs code whose exceptions must not spread: a callback of the application, or a whole thread.
#pragma once

#include <cxxabi.h>

namespace tessel {

template <class Run>
void DropExceptions(Run&& run) {
  try {
    run();
  } catch (...) {
    // The application may call pthread_exit in a callback. It throws an exception without a type, which must not be
    // dropped.
    if (!abi::__cxa_current_exception_type()) throw;
  }
}

}  // namespace tessel
