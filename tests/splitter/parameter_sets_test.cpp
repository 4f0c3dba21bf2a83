#include "splitter/parameter_sets.h"

#include <gtest/gtest.h>

#include "splitter/splitter_tester.h"

namespace tessel::test {
namespace {

// Returns a key frame as it is recorded.
std::vector<uint8_t> Completed(ParameterSets* sets, CodecId codec, std::vector<uint8_t> key_frame) {
  const ParameterSets::Missing missing = sets->Take(codec, key_frame);
  key_frame.insert(key_frame.begin() + static_cast<ptrdiff_t>(missing.place), missing.bytes.begin(),
                   missing.bytes.end());
  return key_frame;
}

TEST(ParameterSets, ArePutBeforeKeyFramesThatLackThem) {
  struct Case {
    const char* name;
    CodecId codec;
    const char *first, *later, *recorded;
  };
  const Case cases[] = {
      {"H264", kCodecH264, "00000001 67A0 00000001 68A1 000001 06A2 000001 65A3", "00000001 06B2 000001 65B3",
       "00000001 67A0 00000001 68A1 00000001 06B2 000001 65B3"},
      {"H264AfterTheDelimiter", kCodecH264, "000001 09A0 000001 67A1 000001 68A2 000001 65A3",
       "000001 09B0 000001 65B3", "000001 09B0 000001 67A1 000001 68A2 000001 65B3"},
      {"H264WithASequenceSetOfItsOwn", kCodecH264, "000001 67A1 000001 68A2 000001 65A3", "000001 67B1 000001 65B3",
       "000001 67B1 000001 68A2 000001 67B1 000001 65B3"},
      {"H264WithSeveralPictureSets", kCodecH264, "000001 67A1 000001 68A2 000001 68A3 000001 65A4", "000001 65B4",
       "000001 67A1 000001 68A2 000001 68A3 000001 65B4"},
      {"H265", kCodecH265, "000001 4001A0 000001 4201A1 000001 4401A2 000001 2601A3", "000001 4601B0 000001 2601B3",
       "000001 4601B0 000001 4001A0 000001 4201A1 000001 4401A2 000001 2601B3"},
      {"Svac", kCodecSvac, "00000001 1CA0 00000001 20A1 00000001 08A2", "00000001 08B2",
       "00000001 1CA0 00000001 20A1 00000001 08B2"},
      {"Mpeg4", kCodecMpeg4, "000001 B0A0 000001 B5A1 000001 00 000001 20A2 000001 B3A3 000001 B6A4",
       "000001 B3B3 000001 B6B4", "000001 B0A0 000001 B5A1 000001 00 000001 20A2 000001 B3B3 000001 B6B4"},
      {"Mpeg2", kCodecMpeg2, "000001 B3A0 000001 B5A100 000001 B8A2 000001 00A3 000001 B5A4", "000001 B8B2 000001 00B3",
       "000001 B3A0 000001 B5A100 000001 B8B2 000001 00B3"},
      {"Mjpeg", kCodecMjpeg, "FFD8A0", "FFD8B0", "FFD8B0"},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    ParameterSets sets;
    EXPECT_EQ(Completed(&sets, test.codec, Hex(test.first)), Hex(test.first));
    EXPECT_EQ(Completed(&sets, test.codec, Hex(test.later)), Hex(test.recorded));
    EXPECT_EQ(Completed(&sets, test.codec, Hex(test.first)), Hex(test.first));
  }
}

TEST(ParameterSets, AreThoseOfTheCurrentPictures) {
  ParameterSets sets;
  const std::vector<uint8_t> picture = Hex("000001 65A2");
  Completed(&sets, kCodecH264, Hex("000001 67A0 000001 68A1 000001 65A2"));
  Completed(&sets, kCodecH264, Hex("000001 67B0 000001 68B1 000001 65B2"));
  EXPECT_EQ(Completed(&sets, kCodecH264, picture), Hex("000001 67B0 000001 68B1 000001 65A2"));
  Completed(&sets, kCodecH265, Hex("000001 2601A0"));
  EXPECT_EQ(Completed(&sets, kCodecH264, picture), picture);
}

TEST(ParameterSets, AreNotKeptIfTheyAreFarTooLong) {
  ParameterSets sets;
  std::vector<uint8_t> first = Hex("000001 67A0");
  first.resize(100000, 0xA0);
  Completed(&sets, kCodecH264, first);
  EXPECT_EQ(Completed(&sets, kCodecH264, Hex("000001 65A2")), Hex("000001 65A2"));
}

}  // namespace
}  // namespace tessel::test
