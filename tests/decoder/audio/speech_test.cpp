// G.722.1 and G.726.
#include <gtest/gtest.h>

#include <algorithm>

#include "support/damage.h"
#include "support/sound_decoder.h"

namespace tessel::test {
namespace {

struct Case {
  const char* name;
  AudioLibrary library;
  AudioDecParam param;
  uint32_t consumed, produced;  // by a call
};
const Case kCases[] = {
    {"g722-1/16k", kG7221Library, {16000}, 80, 1280},
    {"g722-1/24k", kG7221Library, {24000}, 120, 1280},
    {"g722-1/32k", kG7221Library, {.bit_rate = 32000, .one_frame_a_call = true}, 80, 640},
    {"g722-1/16k-damaged", kG7221Library, {16000}, 80, 1280},
    {"g726/16k", kG726Library, {16000}, 80, 640},
    {"g726/24k", kG726Library, {24000, 8}, 3, 16},
    {"g726/32k", kG726Library, {32000}, 160, 640},
    {"g726/40k", kG726Library, {40000}, 200, 640},
};

TEST(Speech, GivesTheSamplesOfTheStandard) {
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    const Speech speech = ReadSpeech(c.name);
    ASSERT_FALSE(speech.samples.empty());
    SoundDecoder decoder(c.library, c.param);
    EXPECT_EQ(decoder.DecodeBlock({speech.bytes.data(), c.consumed - 1}, nullptr), AUDIO_DEC_MORE_DATA);
    EXPECT_EQ(decoder.DecodeAll(speech.bytes), speech.samples);
    EXPECT_EQ(decoder.io().consumed, c.consumed);
    EXPECT_EQ(decoder.io().produced, c.produced);
  }
}

TEST(Speech, AnyBytesGiveSound) {
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    SoundDecoder decoder(c.library, c.param);
    const auto decode = [&](ByteSpan bytes) {
      EXPECT_EQ(decoder.DecodeAll(bytes).size(), bytes.size() / c.consumed * c.produced / 2);
    };
    EXPECT_EQ(TryDamaged(ReadSpeech(c.name).bytes, decode, {.seconds = 0.2}), "");
  }
}

TEST(Speech, RefusesWhatItCannotDecode) {
  EXPECT_EQ(SoundDecoder(kG7221Library, {48000}).created(), G7221DEC_ERR_BIT_RATE);
  EXPECT_EQ(SoundDecoder(kG726Library, {0}).created(), G726DEC_ERR_BIT_RATE);
  EXPECT_EQ(SoundDecoder(kG726Library, {16000, 2561}).created(), G726DEC_ERR_SAMPLES);
}

TEST(G726, StartsAnewOnlyWhenTold) {
  const Speech speech = ReadSpeech("g726/32k");
  const Samples first(speech.samples.begin(), speech.samples.begin() + 320);
  SoundDecoder decoder(kG726Library, {32000});
  decoder.DecodeAll(speech.bytes);
  for (const bool reset : {false, true}) {
    Samples samples;
    decoder.DecodeBlock(speech.bytes, &samples, reset);
    EXPECT_EQ(samples == first, reset);
  }
}

TEST(G726, AnOverloadedSignalDoesNotWrap) {
  const std::vector<uint8_t> largest_steps_up(160, 0x77);
  const Samples samples = SoundDecoder(kG726Library, {32000}).DecodeAll(largest_steps_up);
  EXPECT_EQ(std::ranges::max(samples), INT16_MAX);  // odd: twice a signal never is
}

}  // namespace
}  // namespace tessel::test
