#include "source/file_demux.h"

#include <gtest/gtest.h>

#include <vector>

namespace tessel {
namespace {

TEST(FileDemux, TakesBytesWholeOrNotAtAll) {
  const std::vector<uint8_t> nearly_all(BufferedDemux::kCapacity - 1), one(1), two(2);
  CZorPSDemux demux;
  EXPECT_EQ(demux.InputData(one), TQ_ERR_ORDER);  // no buffer yet
  ASSERT_EQ(demux.Init(), TQ_OK);
  EXPECT_EQ(demux.InputData(nearly_all), TQ_OK);
  EXPECT_EQ(demux.InputData(two), TQ_ERR_ORDER);
  EXPECT_EQ(demux.InputData(one), TQ_OK);
  demux.Reset();
  EXPECT_EQ(demux.InputData(nearly_all), TQ_OK);
}

}  // namespace
}  // namespace tessel
