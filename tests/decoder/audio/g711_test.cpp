#include "decoder/audio/g711.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "core/bytes/byte_reader.h"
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
