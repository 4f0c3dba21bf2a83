// Starts the library's threads.
#pragma once

#include <functional>
#include <thread>

namespace tessel {

// Thread priorities, as nice values.
enum class ThreadLevel { kLowest = 10, kBelowNormal = 5, kNormal = 0, kAboveNormal = -5, kHighest = -10 };

// Starts `run` on a new thread. Debuggers show the name. If the system refuses the priority, the thread keeps that of
// its creator. An exception that leaves `run` ends the thread, but not the process. If no thread could be started, the
// result is not joinable.
std::thread SYS_CreateThread(const char* name, std::function<void()> run, ThreadLevel level = ThreadLevel::kHighest);

}  // namespace tessel
