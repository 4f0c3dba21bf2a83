#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>

#include "codec/avc/kernels/slots.h"

namespace tessel::test {
namespace {

struct Case {
  AvcKernelSet set;
  Slot slot;
};

void PrintTo(const Case& c, std::ostream* out) { *out << c.set.name << "_" << c.slot.name; }

// Those slots of every set that this machine can run which `wanted` picks.
template <typename Wanted>
std::vector<Case> Cases(Wanted wanted) {
  std::vector<Case> cases;
  for (const AvcKernelSet& set : AvcKernelSets()) {
    for (const Slot& slot : AllSlots()) {
      if (set.Usable() && wanted(slot)) cases.push_back({set, slot});
    }
  }
  return cases;
}

class Kernel : public testing::TestWithParam<Case> {
 protected:
  const AvcKernels kernels = InstalledKernels(GetParam().set);
  Dice dice;
};

// Compares all memory, so also the bytes between a block's rows, and that the levels are left zero.
TEST_P(Kernel, GivesWhatTheFormulasGive) {
  constexpr int kRounds = 2000;
  int changed = 0;
  for (int round = 0; round < kRounds; ++round) {
    const KernelCall call = GetParam().slot.make_call(dice);
    KernelMemory result = call.memory, expected = call.memory;
    call.kernel(kernels, result);
    call.plain(expected);
    ASSERT_EQ(result.dst, expected.dst) << "round " << round;
    ASSERT_EQ(result.second_dst, expected.second_dst) << "round " << round;
    ASSERT_EQ(result.coef, expected.coef) << "round " << round;
    ASSERT_EQ(result.dc, expected.dc) << "round " << round;
    ASSERT_EQ(result.strengths, expected.strengths) << "round " << round;
    changed += result.dst != call.memory.dst || result.strengths != call.memory.strengths;
  }
  EXPECT_GT(changed, kRounds / 3) << "the made-up calls leave the kernel too little to do";
}

INSTANTIATE_TEST_SUITE_P(Avc, Kernel, testing::ValuesIn(Cases([](const Slot&) { return true; })),
                         testing::PrintToStringParamName());

using ResidualKernel = Kernel;

// A damaged stream can hold any level. The samples are then anybody's guess, but the next macroblock needs a clean
// buffer, and the sanitizers must find no overflow.
TEST_P(ResidualKernel, TakesAnyLevels) {
  for (int round = 0; round < 500; ++round) {
    KernelCall call = GetParam().slot.make_call(dice);
    const int16_t worst = dice.OneIn(2) ? INT16_MIN : INT16_MAX;
    for (int16_t& level : call.memory.dc) level = worst;
    for (int16_t& level : call.memory.coef) {
      if (level != 0) level = round % 2 == 0 ? worst : static_cast<int16_t>(dice.Between(INT16_MIN, INT16_MAX));
    }
    call.kernel(kernels, call.memory);
    ASSERT_THAT(call.memory.coef, testing::Each(0)) << "round " << round;
  }
}

bool TakesLevels(const Slot& slot) {
  Dice dice;
  return !slot.make_call(dice).memory.coef.empty();
}

INSTANTIATE_TEST_SUITE_P(Avc, ResidualKernel, testing::ValuesIn(Cases(TakesLevels)), testing::PrintToStringParamName());

TEST(AvcKernelTables, AreFilledAndDrivenInEverySlot) {
  using Pointers = std::array<uintptr_t, sizeof(AvcKernels) / sizeof(uintptr_t)>;
  EXPECT_THAT(std::bit_cast<Pointers>(AVCDEC_InitDsp()), testing::Each(testing::Ne(0)));
  EXPECT_EQ(AllSlots().size(), Pointers().size());
}

// normAdjust4x4 and normAdjust8x8 of clause 8.5.9 at the corners of their patterns.
TEST(AvcFlatDequant, HoldsNormAdjustByColumn) {
  EXPECT_THAT(AvcFlatDequant4x4[0], testing::ElementsAre(10, 13, 10, 13, 13, 16, 13, 16));
  EXPECT_THAT(AvcFlatDequant4x4[51], testing::ElementsAre(3584, 4608, 3584, 4608, 4608, 5888, 4608, 5888));
  EXPECT_THAT(std::vector(AvcFlatDequant8x8[0], AvcFlatDequant8x8[0] + 24),
              testing::ElementsAre(20, 19, 25, 19, 20, 19, 25, 19, 19, 18, 24, 18, 19, 18, 24, 18, 25, 24, 32, 24, 25,
                                   24, 32, 24));
  EXPECT_EQ(AvcFlatDequant8x8[51][18], 11520);
}

}  // namespace
}  // namespace tessel::test
