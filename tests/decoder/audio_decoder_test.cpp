#include "decoder/audio_decoder.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "support/media_files.h"

namespace tessel {
namespace {

struct Block {
  AudioBlockFormat format;
  std::vector<uint8_t> pcm;
};

// Stands for the module, with a renderer behind it that may be full.
class Owner : public IStageOwner {
 public:
  ResultCode Deliver(uint32_t pin, const uint8_t* data, uint32_t length, const UnitInfo& info) override {
    EXPECT_EQ(pin, kPinAudio);
    EXPECT_EQ(connected_as, kRendererAudio);
    if (full) return TQ_ERR_NO_ROOM;
    blocks.push_back({*InfoAs<AudioBlockFormat>(info), {data, data + length}});
    return TQ_OK;
  }
  ResultCode ConnectPin(uint32_t, uint32_t media_type) override {
    connected_as = media_type;
    return TQ_OK;
  }
  uint32_t InputMediaType(uint32_t) override { return 0; }
  PlayerHandle Handle() override { return this; }
  PlayerCallbacks& Callbacks() override { return callbacks_; }
  Bell& PlayerBell() override { return bell_; }

  bool full = false;
  uint32_t connected_as = 0;
  std::vector<Block> blocks;

 private:
  PlayerCallbacks callbacks_;
  Bell bell_;
};

class AudioDecoderTest : public testing::Test {
 protected:
  AudioDecoderTest() {
    owner_.Callbacks().decode[kPinAudio].Set(
        [](PlayerHandle, const _TQ_FRAME_INFO_* frame, void* user, int32_t) {
          static_cast<std::vector<_TQ_FRAME_INFO_>*>(user)->push_back(*frame);
        },
        &callbacks_);
  }
  static ResultCode Decode(CZOADecoder& decoder, const std::vector<uint8_t>& unit, const AudioFrameInfo& info = {}) {
    return decoder.Decode(unit.data(), static_cast<uint32_t>(unit.size()), &info);
  }

  Owner owner_;
  std::vector<_TQ_FRAME_INFO_> callbacks_;
};

// The first frames of a mono stream.
std::vector<uint8_t> AacFrames(int count) {
  std::vector<uint8_t> stream = test::ReadAll(
      test::MakeFile("ffmpeg -nostdin -v error -f lavfi -i sine=r=16000:d=1 -c:a aac -b:a 32k -f adts {out}", "aac"));
  size_t end = 0;
  for (int i = 0; i < count; ++i) end += (stream[end + 3] & 3) << 11 | stream[end + 4] << 3 | stream[end + 5] >> 5;
  stream.resize(end);
  return stream;
}

TEST_F(AudioDecoderTest, BlocksAreDescribedAsTheyAre) {
  const std::vector<uint8_t> aac = AacFrames(2);
  const std::vector<uint8_t> cut_aac(aac.begin(), aac.end() - 10);
  struct {
    const char* name;
    CodecId codec;
    std::vector<uint8_t> unit;
    AudioFrameInfo info;  // channels, bits, rate
    ResultCode result;
    uint32_t channels, rate, bits, bytes;  // of the first block
    size_t blocks = 1;
  } cases[] = {
      {"G.711 without a rate", kCodecG711A, std::vector<uint8_t>(160), {}, TQ_OK, 1, 8000, 16, 320},
      {"G.711 at 16 kHz", kCodecG711Mu, std::vector<uint8_t>(160), {1, 8, 16000}, TQ_OK, 1, 16000, 16, 320},
      {"the largest block", kCodecG711Mu, std::vector<uint8_t>(3584), {}, TQ_OK, 1, 8000, 16, 7168},
      {"more than a block", kCodecG711Mu, std::vector<uint8_t>(3585), {}, TQ_ERR_DECODE, 0, 0, 0, 0},
      {"too long a unit", kCodecPcm, std::vector<uint8_t>(4097), {}, TQ_ERR_DECODE, 0, 0, 0, 0},
      {"stereo PCM", kCodecPcm2, std::vector<uint8_t>(400), {2, 16, 44100}, TQ_OK, 2, 44100, 16, 400},
      {"8-bit PCM", kCodecPcm, std::vector<uint8_t>(400), {1, 8, 8000}, TQ_OK, 1, 8000, 8, 400},
      {"two AAC frames", kCodecAac, aac, {2, 16, 8000}, TQ_OK, 1, 16000, 16, 4096},
      {"more AAC than a block", kCodecAac, AacFrames(8), {}, TQ_OK, 1, 16000, 16, 6144, 3},
      {"the second AAC frame cut", kCodecAac, cut_aac, {}, TQ_OK, 1, 16000, 16, 2048},
      {"no AAC", kCodecAac, std::vector<uint8_t>(100), {}, TQ_ERR_DECODE, 0, 0, 0, 0},
      {"accepted and silent", kCodecSilent1, std::vector<uint8_t>(100), {}, TQ_OK, 0, 0, 0, 0},
      {"no sound codec", kCodecH264, std::vector<uint8_t>(100), {}, TQ_ERR_ORDER, 0, 0, 0, 0},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.name);
    owner_.blocks.clear();
    callbacks_.clear();
    c.info.stamp_ms = 1234;
    CZOADecoder decoder(owner_, kPinAudio, c.codec);
    EXPECT_EQ(Decode(decoder, c.unit, c.info), c.result);
    ASSERT_EQ(owner_.blocks.size(), c.bytes > 0 ? c.blocks : 0);
    ASSERT_EQ(callbacks_.size(), owner_.blocks.size());
    if (c.bytes == 0) continue;
    const Block& block = owner_.blocks[0];
    EXPECT_EQ(block.pcm.size(), c.bytes);
    EXPECT_EQ(block.format.byte_count, c.bytes);
    EXPECT_EQ(block.format.channels, c.channels);
    EXPECT_EQ(block.format.sample_rate, c.rate);
    EXPECT_EQ(block.format.bits_per_sample, c.bits);
    EXPECT_EQ(block.format.bytes_per_second, c.rate * c.channels * c.bits / 8);
    EXPECT_EQ(block.format.stamp_ms, 1234);
    const uint32_t duration_ms = c.bytes * 1000 / block.format.bytes_per_second;
    EXPECT_EQ(owner_.blocks.back().format.stamp_ms, 1234 + duration_ms * (c.blocks - 1));
    uint32_t interval_ms = 0;
    EXPECT_EQ(decoder.GetFrameInterval(&interval_ms), TQ_OK);
    EXPECT_EQ(interval_ms, owner_.blocks.back().pcm.size() * 500 / c.rate);
    EXPECT_EQ(callbacks_[0].type, kKindAudio);
    EXPECT_EQ(callbacks_[0].data_size, c.bytes);
    EXPECT_EQ(callbacks_[0].width, c.channels);
    EXPECT_EQ(callbacks_[0].height, c.rate);
    EXPECT_EQ(callbacks_[0].stamp_ms, 1234);
  }
}

TEST_F(AudioDecoderTest, AFullRendererLosesNothing) {
  CZOADecoder decoder(owner_, kPinAudio, kCodecPcm);
  const auto unit = [](uint8_t value) { return std::vector<uint8_t>(8, value); };
  const auto delivered = [&] {
    std::string values;
    for (const Block& block : owner_.blocks) values += static_cast<char>(block.pcm[0]);
    return values;
  };
  EXPECT_EQ(Decode(decoder, unit('a')), TQ_OK);
  EXPECT_EQ(decoder.Decode(nullptr, 0, {}), TQ_OK);
  owner_.full = true;
  EXPECT_EQ(Decode(decoder, unit('b')), TQ_ERR_AUDIO_OUT_FULL);
  EXPECT_EQ(Decode(decoder, unit('c')), TQ_ERR_AUDIO_OUT_FULL);
  EXPECT_EQ(decoder.Decode(nullptr, 0, {}), TQ_ERR_AUDIO_OUT_FULL);
  EXPECT_EQ(delivered(), "a");
  owner_.full = false;
  EXPECT_EQ(decoder.Decode(nullptr, 0, {}), TQ_OK);
  EXPECT_EQ(Decode(decoder, unit('d')), TQ_OK);
  EXPECT_EQ(delivered(), "abcd");
  EXPECT_EQ(callbacks_.size(), 4);

  owner_.full = true;
  EXPECT_EQ(Decode(decoder, unit('e')), TQ_ERR_AUDIO_OUT_FULL);
  EXPECT_EQ(Decode(decoder, unit('f')), TQ_ERR_AUDIO_OUT_FULL);
  decoder.Reset();
  owner_.full = false;
  EXPECT_EQ(Decode(decoder, unit('g')), TQ_OK);
  EXPECT_EQ(delivered(), "abcdg");
}

TEST_F(AudioDecoderTest, TheRestOfALongUnitWaitsForRoom) {
  CZOADecoder decoder(owner_, kPinAudio, kCodecAac);
  owner_.full = true;
  EXPECT_EQ(Decode(decoder, AacFrames(8)), TQ_ERR_AUDIO_OUT_FULL);
  owner_.full = false;
  EXPECT_EQ(decoder.Decode(nullptr, 0, {}), TQ_OK);
  std::vector<std::pair<uint32_t, size_t>> blocks;
  for (const Block& block : owner_.blocks) blocks.emplace_back(block.format.stamp_ms, block.pcm.size());
  EXPECT_EQ(blocks, (decltype(blocks){{0, 6144}, {192, 6144}, {384, 4096}}));
}

TEST_F(AudioDecoderTest, FlagsChooseWhoHears) {
  CZOADecoder decoder(owner_, kPinAudio, kCodecPcm);
  const std::vector<uint8_t> unit(8);
  decoder.SetDecodeType(kDecodeVideo);
  EXPECT_EQ(Decode(decoder, unit), TQ_OK);
  EXPECT_EQ(callbacks_.size(), 0);
  decoder.SetDecodeType(kDecodeAudio | kDecodeCallbackOnly);
  EXPECT_EQ(Decode(decoder, unit), TQ_OK);
  EXPECT_EQ(callbacks_.size(), 1);
  EXPECT_EQ(owner_.blocks.size(), 0);
  decoder.Release();
  EXPECT_EQ(Decode(decoder, unit), TQ_OK);
  EXPECT_EQ(owner_.blocks.size(), 1);
}

}  // namespace
}  // namespace tessel
