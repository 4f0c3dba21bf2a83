// Runs code whose exceptions must not spread: a callback of the application, or a whole thread.
#pragma once

#include <cxxabi.h>

namespace tessel {

template <class Run>
void DropExceptions(Run&& run) {
  try {
    run();
  } catch (...) {
    // pthread_exit throws an exception without a type, which must pass. The application may call it in a callback.
    if (!abi::__cxa_current_exception_type()) throw;
  }
}

}  // namespace tessel
