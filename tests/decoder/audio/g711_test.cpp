#include "decoder/audio/g711.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <numeric>
#include <vector>

#include "base/bytes/byte_reader.h"
#include "support/media_files.h"

namespace tessel {
namespace {

TEST(G711, EveryCodeOfBothLawsIsExact) {
  std::vector<uint8_t> codes(256);
  std::iota(codes.begin(), codes.end(), 0);
  const std::string input = test::StreamFolder() / "all_codes.g711";
  test::WriteAll(input, codes);

  for (const uint32_t law : {0, 1}) {
    SCOPED_TRACE(law == 0 ? "mu-law" : "A-law");
    const std::string command = std::string("ffmpeg -nostdin -v error -f ") + (law == 0 ? "mulaw" : "alaw") +
                                " -ar 8000 -i " + test::Quoted(input) + " -f s16le {out}";
    const std::vector<uint8_t> expected = test::ReadAll(test::MakeFile(command, "pcm"));

    std::vector<int16_t> samples(codes.size());
    AudioDecIo io;
    io.input = codes.data();
    io.input_length = static_cast<uint32_t>(codes.size());
    io.output = samples.data();
    io.law = law;
    ASSERT_EQ(G711_Decode(nullptr, &io), AUDIO_DEC_OK);
    EXPECT_EQ(io.consumed, codes.size());
    ASSERT_EQ(io.produced, expected.size());
    for (size_t i = 0; i < samples.size(); ++i) {
      EXPECT_EQ(samples[i], static_cast<int16_t>(LoadLe16(&expected[2 * i]))) << "code " << i;
    }
  }
}

// A code stands for the middle of a quantisation step, whose width is at most 16 plus a sixteenth of the level.
TEST(G711, EverySampleIsEncodedToItsStep) {
  for (const uint32_t law : {0, 1}) {
    for (int value = INT16_MIN; value <= INT16_MAX; ++value) {
      const auto sample = static_cast<int16_t>(value);
      uint8_t code = 0;
      int16_t heard = 0;
      AudioEncIo encode = {.input = &sample, .output = &code, .law = law, .samples = 1};
      ASSERT_EQ(G711_Encode(&encode), AUDIO_DEC_OK);
      AudioDecIo decode = {.input = &code, .output = &heard, .input_length = encode.produced, .law = law};
      ASSERT_EQ(G711_Decode(nullptr, &decode), AUDIO_DEC_OK);
      ASSERT_LE(std::abs(heard - value), 8 + std::abs(heard) / 32) << "law " << law << ", sample " << value;
    }
  }
}

TEST(G711, EncodesOnlyBlocksOfTelephoneSpeech) {
  uint32_t bytes = 0;
  ASSERT_EQ(G711_GetBlockSize(&bytes), AUDIO_DEC_OK);
  const std::vector<int16_t> silence(bytes / 2);
  std::vector<uint8_t> codes(320);
  AudioEncIo io = {.input = silence.data(), .output = codes.data()};
  EXPECT_EQ(G711_Encode(&io), AUDIO_DEC_OK);
  EXPECT_EQ(io.produced, silence.size());
  EXPECT_EQ(codes, std::vector<uint8_t>(320, 0xFF));
  io.samples = 321;
  EXPECT_EQ(G711_Encode(&io), AUDIO_ENC_ERR_SAMPLES);

  const auto check = [](AudioEncParam param) { return G711_CheckParam(&param); };
  EXPECT_EQ(check({8000, 1}), AUDIO_DEC_OK);
  EXPECT_EQ(check({16000, 1}), AUDIO_ENC_ERR_SAMPLE_RATE);
  EXPECT_EQ(check({16000, 2}), AUDIO_ENC_ERR_CHANNELS);
}

TEST(G711, AnEmptyUnitIsRefused) {
  uint8_t code = 0;
  int16_t sample = 0;
  AudioDecIo io;
  io.input = &code;
  io.output = &sample;
  EXPECT_EQ(G711_Decode(nullptr, &io), G711_ERR_NO_INPUT);
  io.input = nullptr;
  EXPECT_EQ(G711_Decode(nullptr, &io), AUDIO_DEC_ERR_NULL);
}

}  // namespace
}  // namespace tessel
