// Prints the library's few messages. A damaged stream can cause one at any time, so printing must not disturb the
// application.
#pragma once

#include <string_view>

namespace tessel {

// Prints to standard output. Never waits, raises no signals and doesn't change how signals are handled. Text that can't
// be written at once is dropped.
void PrintText(std::string_view text);

// A printf for debugging. Prints to standard error, never waits, and truncates the text to 511 characters.
[[gnu::format(printf, 1, 2)]] void DebugTrace(const char* format, ...);

}  // namespace tessel
