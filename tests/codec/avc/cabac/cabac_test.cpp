#include <gtest/gtest.h>

#include <memory>
#include <random>

#include "codec/avc/cabac/avc_cabac.h"
#include "codec/avc/cabac/cabac_encoder.h"

namespace tessel {
namespace {

using test::CabacEncoder;

TEST(CabacEngine, DecodesWhatTheStandardsEncoderWrites) {
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    enum Kind : uint8_t { kDecision, kBypass, kTerminate };
    struct Bin {
      Kind kind;
      uint8_t context;
      bool value;
    };
    std::vector<Bin> bins(random() % 2000);
    AvcCabacState states[8], start[8];
    for (int i = 0; i < 8; ++i) start[i] = states[i] = static_cast<AvcCabacState>(random() % 126);
    CabacEncoder encoder;
    for (Bin& bin : bins) {
      const uint32_t r = random();
      bin = {r % 16 == 0 ? kTerminate : r % 4 == 0 ? kBypass : kDecision, static_cast<uint8_t>(r >> 8 & 7), false};
      if (bin.kind != kTerminate) bin.value = (r >> 16) % 100 < 10u * bin.context;
      if (bin.kind == kDecision) encoder.Encode(states[bin.context], bin.value);
      if (bin.kind == kBypass) encoder.Bypass(bin.value);
      if (bin.kind == kTerminate) encoder.Terminate(false);
    }
    encoder.Terminate(true);
    const size_t code = encoder.bytes.size();
    encoder.bytes.resize(code + random() % 12);  // what follows, I_PCM samples for example

    AvcCabacEngine engine;
    ASSERT_TRUE(engine.Start(encoder.bytes.data(), encoder.bytes.size()));
    std::copy_n(start, 8, states);
    for (size_t i = 0; i < bins.size(); ++i) {
      const Bin& bin = bins[i];
      const bool value = bin.kind == kDecision ? engine.Decide(states[bin.context])
                         : bin.kind == kBypass ? engine.Bypass()
                                               : engine.Terminate();
      ASSERT_EQ(value, bin.value) << "bin " << i;
    }
    EXPECT_TRUE(engine.Terminate());
    EXPECT_EQ(engine.BytesLeft(), static_cast<ptrdiff_t>(encoder.bytes.size() - code));
    EXPECT_LE(engine.Overrun(), 0);
  }
}

TEST(CabacEngine, RefusesAnImpossibleStartAndReadsZerosPastTheEnd) {
  struct Case {
    uint8_t bytes[2];
    bool starts;
  };
  for (const Case& c : {Case{{0xFE, 0xFF}, true}, Case{{0xFF, 0x00}, false}, Case{{0xFF, 0x80}, false}}) {
    EXPECT_EQ(AvcCabacEngine().Start(c.bytes, 2), c.starts) << int{c.bytes[0]};
  }
  AvcCabacEngine engine;
  EXPECT_TRUE(engine.Start(nullptr, 0));
  for (int i = 0; i < 1000; ++i) EXPECT_EQ(engine.Bypass(), 0U);
  EXPECT_GT(engine.Overrun(), 900);
}

TEST(CabacStates, FollowTheSliceTypeAndQp) {
  struct Case {
    const char* name;
    AvcSliceType type;
    int qp, init_idc, context;
    int state;  // 2 * pStateIdx + valMPS
  };
  constexpr Case kCases[] = {
      {"I slice, whatever cabac_init_idc", kSliceI, 26, 2, 60, 2 * 22},
      {"clipped from below", kSliceI, 1, 0, 0, 2 * 62},
      {"a negative product rounds down", kSliceI, 1, 0, 6, 2 * 61 + 1},
      {"most probable bin 1", kSliceI, 51, 0, 2, 2 * 19 + 1},
      {"P slice, cabac_init_idc 0", kSliceP, 26, 0, 11, 2 * 6 + 1},
      {"P slice, cabac_init_idc 2", kSliceP, 26, 2, 11, 0},
  };
  AvcCabacState states[avc_cabac::kContextCount];
  for (const Case& c : kCases) {
    AVCDEC_InitCabacStates(c.type, c.qp, c.init_idc, states);
    EXPECT_EQ(states[c.context], c.state) << c.name;
  }
}

// A residual block of one macroblock without neighbours, its levels around the escapes of their codes.
class CabacLevels : public testing::Test {
 protected:
  CabacLevels() {
    context_->mb = &mb_;
    context_->slice.type = kSliceP;
    context_->slice.qp = 26;
    AVCDEC_InitCabacStates(kSliceP, 26, 0, states_);
  }
  void Put(int ctx, bool bin) { encoder_.Encode(states_[ctx], bin); }

  // Levels from the lowest frequency on; the places between them stay empty.
  void Encode(const std::vector<int>& levels) {
    Put(85 + 4 * kLuma4x4, true);
    for (size_t i = 0; i < levels.size(); ++i) {
      Put(134 + static_cast<int>(i), levels[i] != 0);
      if (levels[i] != 0) Put(195 + static_cast<int>(i), i + 1 == levels.size());
    }
    int ones = 0, more = 0;
    for (auto level = levels.rbegin(); level != levels.rend(); ++level) {
      if (*level == 0) continue;
      const int magnitude = std::abs(*level) - 1;
      for (int bin = 0; bin < std::min(magnitude + 1, 14); ++bin) {
        Put(247 + (bin > 0 ? 5 + std::min(4, more) : more > 0 ? 0 : std::min(4, 1 + ones)), bin < magnitude);
      }
      if (magnitude >= 14) EncodeSuffix(magnitude - 14);
      encoder_.Bypass(*level < 0);
      (magnitude == 0 ? ones : more) += 1;
    }
  }
  void EncodeSuffix(int value) {
    int k = 0;
    for (; value >= 1 << k; ++k) {
      encoder_.Bypass(true);
      value -= 1 << k;
    }
    encoder_.Bypass(false);
    while (k-- > 0) encoder_.Bypass(value >> k & 1);
  }

  // What the decoder makes of it, by scan position.
  std::vector<int> Decode(bool& damaged) {
    encoder_.Terminate(true);
    context_->bits = AvcBitReader(encoder_.bytes.data(), encoder_.bytes.size());
    AvcCabacSource source(*context_);
    EXPECT_TRUE(source.Start());
    int16_t levels[16] = {};
    const int count = source.ReadBlock<kLuma4x4>(kAvcCacheOrigin, levels);
    std::vector<int> by_scan;
    for (const uint8_t at : kAvcScan[0].scan4x4) by_scan.push_back(levels[at]);
    EXPECT_EQ(count, 16 - std::count(by_scan.begin(), by_scan.end(), 0));
    damaged = source.Overrun();
    return by_scan;
  }

  AvcMbRecord mb_{};
  std::unique_ptr<AvcDecContext> context_ = std::make_unique<AvcDecContext>();
  CabacEncoder encoder_;
  AvcCabacState states_[avc_cabac::kContextCount];
};

TEST_F(CabacLevels, KeepTheirValueAroundTheEscapes) {
  const std::vector<int> levels = {1, -1, 0, 2, 14, -15, 16, 0, 0, 17, -32768, 1, 1, -2063};
  Encode(levels);
  bool damaged = true;
  auto decoded = Decode(damaged);
  decoded.resize(levels.size());
  EXPECT_EQ(decoded, levels);
  EXPECT_FALSE(damaged);
}

TEST_F(CabacLevels, AnEndlessSuffixIsDamage) {
  Put(85 + 4 * kLuma4x4, true);
  Put(134, true);
  Put(195, true);
  for (int bin = 0; bin < 14; ++bin) Put(247 + (bin > 0 ? 5 : 1), true);
  for (int i = 0; i < 500; ++i) encoder_.Bypass(true);
  bool damaged = false;
  Decode(damaged);
  EXPECT_TRUE(damaged);
}

}  // namespace
}  // namespace tessel
