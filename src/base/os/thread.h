// Threads of the library. None of them lets an exception out.
#pragma once

#include <functional>
#include <thread>

namespace tessel {

enum class ThreadLevel { kLowest, kBelowNormal, kNormal, kAboveNormal, kHighest };

// Starts `run` on a new thread with a name for debuggers. A level that the machine does not grant is ignored; an
// exception that leaves `run` ends the thread, not the process. Not joinable when no thread could be started.
std::thread SYS_CreateThread(const char* name, std::function<void()> run, ThreadLevel level = ThreadLevel::kHighest);

}  // namespace tessel
