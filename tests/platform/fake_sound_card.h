// A sound card for tests: it stands in for the functions of ALSA that the product calls, and plays in real time.
#pragma once

#include <cstdint>
#include <vector>

namespace tessel::test {

enum class CardState { kReady, kBusy, kMissing, kUnplugged };

struct FakeSoundCard {
  static void Set(CardState state);  // also forgets what was played
  static int Opens();                // how often it was looked for since then
  static std::vector<int16_t> Played();
};

}  // namespace tessel::test
