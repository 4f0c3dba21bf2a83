// Live streams: bytes go in, pictures come out.
#include <atomic>

#include "capi/decoded.h"
#include "capi/port.h"

namespace tessel::test {
namespace {

constexpr uint32_t kTransportStream = 3;
constexpr uint32_t kAac = 0x2001;

bool Open(int32_t port, const std::vector<uint8_t>& header, uint32_t buffer_size = 1 << 20) {
  return Kavra_OpenStream(port, header.data(), header.size(), buffer_size);
}

// Hands in all bytes as a program should: what was not taken comes again.
void Feed(int32_t port, const std::vector<uint8_t>& bytes) {
  for (size_t at = 0; at < bytes.size();) {
    const size_t block = std::min<size_t>(3001, bytes.size() - at);
    if (Kavra_InputData(port, &bytes[at], block)) {
      at += block;
    } else {
      ASSERT_EQ(Kavra_GetLastError(port), KAVRA_ERR_FULL);
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
  }
}

TEST(Stream, AFullBufferTakesNothingAndLosesNothing) {
  Decoded decoded;
  std::atomic<int> ends = 0;
  const Port port;
  const std::vector<uint8_t> stream = ReadAll(Recording(200));
  ASSERT_TRUE(Kavra_SetStreamOpenMode(port, 1));
  ASSERT_TRUE(Open(port, MediaHeader(kTransportStream), 51200));
  EXPECT_TRUE(Kavra_SetDecCallBackMend(port, Decoded::Take, &decoded));
  EXPECT_TRUE(Kavra_SetFileEndCallback(
      port, [](int32_t, void* user) { ++*static_cast<std::atomic<int>*>(user); }, &ends));
  EXPECT_EQ(Kavra_GetBufferValue(port, KAVRA_BUFFER_SOURCE), 51200u);
  EXPECT_EQ(Kavra_GetBufferValue(port, KAVRA_BUFFER_SOURCE_2), 51200u);

  size_t taken = 0;
  while (taken < stream.size() && Kavra_InputData(port, &stream[taken], 1000)) taken += 1000;
  ASSERT_LT(taken, stream.size());
  EXPECT_EQ(Kavra_GetLastError(port), KAVRA_ERR_FULL);
  const uint32_t waiting = Kavra_GetSourceBufferRemain(port);
  EXPECT_FALSE(Kavra_InputData(port, &stream[taken], 1000));
  EXPECT_EQ(Kavra_GetSourceBufferRemain(port), waiting);

  ASSERT_TRUE(Kavra_Play(port, 0));
  EXPECT_TRUE(Kavra_Fast(port) && Kavra_Fast(port) && Kavra_Fast(port));
  Feed(port, {stream.begin() + taken, stream.end()});
  EXPECT_TRUE(Kavra_InputData(port, nullptr, KAVRA_END_OF_STREAM));
  EXPECT_TRUE(Comes([&] { return ends > 0; }));
  EXPECT_EQ(Kavra_GetSourceBufferRemain(port), 0xFFFFFFFF);
  const std::vector<Unit> units = decoded.Entries();
  ASSERT_EQ(units.size(), 200u);
  for (int n = 0; n < 200; ++n) EXPECT_NEAR(units[n].luma, GreyOf(n), 3) << n;
}

TEST(Stream, WithoutAHeaderPlaysOnceItsBytesTellTheFormat) {
  Decoded decoded;
  const Port port;
  ASSERT_TRUE(Kavra_OpenStream(port, nullptr, 0, 1 << 20));
  EXPECT_TRUE(Kavra_SetDecCallBackMend(port, Decoded::Take, &decoded));
  EXPECT_TRUE(Kavra_Play(port, 0));
  Feed(port, ReadAll(Recording()));
  ASSERT_TRUE(decoded.WaitFor(25));
  EXPECT_NEAR(decoded.Entries()[0].luma, GreyOf(0), 3);
}

TEST(Stream, GoesOnWithAnotherHeader) {
  Decoded decoded;
  const Port port;
  const auto draw = [](int32_t, _cairo*, void*) {};
  const auto draw_analysis = [](int32_t, _cairo*, const _KAVRA_FRAME_INFO_*, const _KAVRA_IVS_INFO_*, void*) {};
  const std::vector<uint8_t> header = MediaHeader(kTransportStream, kAac), silent = MediaHeader(kTransportStream);
  ASSERT_TRUE(Kavra_SetStreamOpenMode(port, 1));
  ASSERT_TRUE(Open(port, header));
  ASSERT_TRUE(Kavra_Play(port, 0));
  EXPECT_TRUE(Kavra_RegisterDrawFun(port, draw, nullptr));
  EXPECT_TRUE(Kavra_SetDecCallBackMend(port, Decoded::Take, &decoded));
  EXPECT_TRUE(Kavra_PlaySound(port));
  EXPECT_TRUE(Kavra_Fast(port) && Kavra_Fast(port) && Kavra_Fast(port));

  EXPECT_TRUE(Kavra_InputData(port, header.data(), header.size()));  // says nothing new
  Feed(port, ReadAll(Recording()));
  EXPECT_TRUE(decoded.WaitFor(60));

  ASSERT_TRUE(Kavra_InputData(port, silent.data(), silent.size())) << Kavra_GetLastError(port);
  EXPECT_EQ(Kavra_GetStreamOpenMode(port), 1);
  EXPECT_TRUE(Kavra_Fast(port));  // from 8 to 16
  EXPECT_FALSE(Kavra_Fast(port));
  EXPECT_FALSE(Kavra_RegisterIVSDrawFunCB(port, draw_analysis, nullptr));  // the other one is still set
  EXPECT_TRUE(Kavra_StopSound());

  // The decode callback is gone, and comes back by hand.
  decoded.Clear();
  EXPECT_TRUE(Kavra_SetDecCallBackMend(port, Decoded::Take, &decoded));
  Feed(port, ReadAll(Recording()));
  EXPECT_TRUE(decoded.WaitFor(60)) << decoded.size();
}

TEST(Stream, OpeningClosesWhatIsOpen) {
  const Port port;
  ASSERT_TRUE(Open(port, MediaHeader(kTransportStream)));
  ASSERT_TRUE(Kavra_OpenFile(port, Recording().c_str()));
  EXPECT_EQ(Kavra_GetFileTotalFrames(port) > 0, true);
  EXPECT_FALSE(Kavra_CloseStream(port));  // closes all the same
  EXPECT_EQ(Kavra_GetLastError(port), KAVRA_ERR_ORDER);
  EXPECT_EQ(Kavra_GetFileTotalFrames(port), 0xFFFFFFFF);
  EXPECT_TRUE(Open(port, MediaHeader(kTransportStream)));
  EXPECT_TRUE(Kavra_CloseStream(port));
}

}  // namespace
}  // namespace tessel::test
