// Drives the kernels of every set that this machine can run.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "codec/avc/kernels/slots.h"

namespace tessel {

class KernelTest : public testing::TestWithParam<AvcKernelSet> {
 protected:
  void SetUp() override {
    if (!GetParam().usable()) GTEST_SKIP() << "not on this machine";
    kernels = InstalledKernels(GetParam());
  }

  int Random(int low, int high) { return low + static_cast<int>(random() % static_cast<uint32_t>(high - low + 1)); }

  AvcKernels kernels;
  std::mt19937 random{1};
};

#define INSTANTIATE_FOR_KERNEL_SETS(suite)                                                                 \
  INSTANTIATE_TEST_SUITE_P(Sets, suite, testing::ValuesIn(AvcKernelSets().begin(), AvcKernelSets().end()), \
                           [](const auto& info) { return std::string(info.param.name); })

inline int Clip1(int v) { return std::clamp(v, 0, 255); }

constexpr Content kContents[] = {Content::Random, Content::Extreme, Content::Smooth};

}  // namespace tessel
