// Hands damaged copies of good bytes to a parser.
#pragma once

#include <functional>
#include <string>

#include "base/bytes/byte_reader.h"

namespace tessel::test {

struct DamageLimits {
  double seconds = 1;        // of trying; TESSEL_DAMAGE_SECONDS in the environment replaces it
  double slowest_call = 10;  // a call that takes longer ends the program
  int memory_mb = 512;       // that the calls may need at any time
  uint32_t seed = 1;
};

// Each copy has bits flipped, parts cut out, repeated or blown up, or numbers made huge. It lies in memory of exactly
// its size, so that a sanitizer sees every byte read behind it. Before each call it is also written to
// test_streams/damaged-PID in the build folder, where the input of a crash is found. The answer is empty, or says which
// limit was passed.
// In a build of the preset `fuzz`, with TESSEL_FUZZ_CORPUS naming a folder, libFuzzer makes the inputs instead.
std::string TryDamaged(ByteSpan good, const std::function<void(ByteSpan)>& parse, const DamageLimits& limits = {});

}  // namespace tessel::test
