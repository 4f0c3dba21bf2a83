// Live streams: bytes go in, pictures come out.
#include "capi/decoded.h"
#include "capi/port.h"
#include "support/clip.h"

namespace tessel::test {
namespace {

TEST(Stream, AFullBufferTakesNothingAndLosesNothing) {
  Decoded decoded;
  Calls ends;
  const Port port;
  const std::vector<uint8_t> stream = ReadAll(Recording(200));
  ASSERT_TRUE(Kavra_SetStreamOpenMode(port, 1));
  ASSERT_TRUE(Open(port, MediaHeader(kFormatTransportStream), 51200));
  EXPECT_TRUE(Kavra_SetDecCallBackMend(port, Decoded::Take, &decoded));
  EXPECT_TRUE(Kavra_SetFileEndCallback(port, Calls::Count, &ends));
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
  EXPECT_TRUE(ends.Reach());
  EXPECT_EQ(Kavra_GetSourceBufferRemain(port), 0xFFFFFFFF);
  const std::vector<Unit> units = decoded.Entries();
  ASSERT_EQ(units.size(), 200u);
  for (int n = 0; n < 200; ++n) EXPECT_NEAR(units[n].luma, GreyOf(n), 3) << n;
}

TEST(Stream, ForgetsItsBytesWhenItsBufferIsReset) {
  Decoded decoded;
  const Port port;
  const std::vector<uint8_t> stream = ReadAll(Recording());
  ASSERT_TRUE(Kavra_SetStreamOpenMode(port, 1) && Open(port, MediaHeader(kFormatTransportStream)));
  EXPECT_TRUE(Kavra_SetDecCallBackMend(port, Decoded::Take, &decoded));
  const auto middle = stream.begin() + stream.size() / 188 / 2 * 188;  // inside the second group
  Feed(port, {stream.begin(), middle});
  EXPECT_TRUE(Kavra_ResetSourceBuffer(port));
  EXPECT_EQ(Kavra_GetSourceBufferRemain(port), 0u);
  Feed(port, {middle, stream.end()});
  ASSERT_TRUE(Kavra_Play(port, 0) && decoded.WaitFor(1));
  EXPECT_NEAR(decoded.Entries()[0].luma, GreyOf(50), 3);
}

TEST(Stream, WithoutAHeaderPlaysOnceItsBytesTellTheFormat) {
  Decoded decoded;
  const Port port;
  ASSERT_TRUE(Kavra_OpenStream(port, nullptr, 0, 1 << 20));
  EXPECT_TRUE(Kavra_SetDecCallBackMend(port, Decoded::Take, &decoded));
  EXPECT_TRUE(Kavra_SetDisplayBuf(port, 15));
  EXPECT_EQ(Kavra_GetDisplayBuf(port), 15u);
  EXPECT_TRUE(Kavra_Play(port, 0));
  Feed(port, ReadAll(Recording()));
  ASSERT_TRUE(decoded.WaitFor(25));
  EXPECT_EQ(Kavra_GetDisplayBuf(port), 15u);
  EXPECT_NEAR(decoded.Entries()[0].luma, GreyOf(0), 3);
}

TEST(Stream, GoesOnWithAnotherHeader) {
  Decoded decoded;
  const Port port;
  const auto draw = [](int32_t, _cairo*, void*) {};
  const auto draw_analysis = [](int32_t, _cairo*, const _KAVRA_FRAME_INFO_*, const _KAVRA_IVS_INFO_*, void*) {};
  const std::vector<uint8_t> header = MediaHeader(kFormatTransportStream, kCodecAac),
                             silent = MediaHeader(kFormatTransportStream);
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

TEST(Stream, IsOpenedByASessionDescription) {
  Decoded decoded;
  const Port port;
  const std::string text = "v=0\r\ns=Gate\r\nm=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\n";
  const _KAVRA_SESSION_INFO_ session = {KAVRA_SESSION_SDP, static_cast<uint32_t>(text.size()), text.data()};
  EXPECT_FALSE(Kavra_OpenStreamAdvanced(port, 2, &session, 1 << 20));
  ASSERT_TRUE(Kavra_SetStreamOpenMode(port, 1));
  ASSERT_TRUE(Kavra_OpenStreamAdvanced(port, KAVRA_SESSION_SDP, &session, 1 << 20));
  EXPECT_TRUE(Kavra_SetDecCallBackMend(port, Decoded::Take, &decoded));
  ASSERT_TRUE(Kavra_Play(port, 0));
  for (const Clip::Piece& packet : MakeClipToPlay(Container::kRtp, {{.numbered = true, .more = "-bf 0"}}).live) {
    ASSERT_TRUE(Kavra_InputData(port, packet.bytes.data(), packet.bytes.size()));
  }
  ASSERT_TRUE(decoded.WaitFor(5));
  EXPECT_NEAR(decoded.Entries()[4].luma, GreyOf(4), 3);
  EXPECT_TRUE(Kavra_CloseStream(port));
}

// A program without a thread of its own: it feeds whenever it is told that the buffer runs low.
TEST(Stream, MayBeFedFromTheCallbackThatAsksForMore) {
  struct Feeder {
    std::vector<uint8_t> stream = ReadAll(Recording(25));
    size_t at = 0;
  } feeder;
  Decoded decoded;
  Calls ends;
  const Port port;
  const auto feed = [](int32_t hungry, uint32_t remaining, void* user, uint32_t) {
    auto& [stream, at] = *static_cast<Feeder*>(user);
    EXPECT_LE(remaining, 1000u);
    const size_t block = std::min<size_t>(2000, stream.size() - at);
    if (block == 0) return (void)Kavra_InputData(hungry, nullptr, KAVRA_END_OF_STREAM);
    if (Kavra_InputData(hungry, &stream[at], block)) at += block;
    EXPECT_TRUE(Kavra_ResetSourceBufFlag(hungry));
  };
  ASSERT_TRUE(Kavra_SetStreamOpenMode(port, 1));
  ASSERT_TRUE(Open(port, MediaHeader(kFormatTransportStream)));
  EXPECT_TRUE(Kavra_SetDecCallBackMend(port, Decoded::Take, &decoded));
  EXPECT_TRUE(Kavra_SetFileEndCallback(port, Calls::Count, &ends));
  EXPECT_TRUE(Kavra_SetSourceBufCallBack(port, 1000, feed, &feeder, 0));
  ASSERT_TRUE(Kavra_Play(port, 0));
  ASSERT_TRUE(ends.Reach());
  EXPECT_EQ(decoded.size(), 25u);
}

TEST(Stream, TellsWhenItsPicturesChangeTheirSize) {
  Recorder<uint32_t> widths;
  const Port port;
  const auto changed = [](int32_t from, void* user) {
    uint32_t width = 0, height = 0;
    EXPECT_TRUE(Kavra_GetPictureSize(from, &width, &height));
    static_cast<Recorder<uint32_t>*>(user)->Add(width);
  };
  ASSERT_TRUE(Kavra_SetStreamOpenMode(port, 1));
  ASSERT_TRUE(Open(port, MediaHeader(kFormatProgramStream)));
  EXPECT_TRUE(Kavra_SetEncTypeChangeCallBack(port, changed, &widths));
  ASSERT_TRUE(Kavra_Play(port, 0));
  for (const int width : {320, 640}) {
    const TestVideo video = {.width = width, .height = 240, .frames = 5, .more = "-bf 0"};
    for (const Clip::Piece& piece : MakeClipToPlay(Container::kRecorderStream, {video}).live) Feed(port, piece.bytes);
  }
  EXPECT_TRUE(Comes([&] { return widths.size() > 0 && widths.Entries().back() == 640; }));
}

TEST(Stream, ReportsAHeaderThatItDoesNotKnow) {
  using Reports = Recorder<_KAVRA_RUNTIME_INFO_>;
  Reports of_source, of_decoder;
  const Port port;
  const auto take = [](int32_t, const _KAVRA_RUNTIME_INFO_* info, void* user) {
    static_cast<Reports*>(user)->Add(*info);
  };
  EXPECT_TRUE(Kavra_SetRunTimeInfoCallBackEx(port, 0, take, &of_source));
  EXPECT_TRUE(Kavra_SetRunTimeInfoCallBack(port, take, &of_decoder));
  ASSERT_TRUE(Open(port, std::vector<uint8_t>(40, 'x')));
  ASSERT_EQ(of_source.size(), 1u);
  EXPECT_EQ(of_source.Entries()[0].kind, 1u);
  EXPECT_EQ(of_source.Entries()[0].code, 2u);
  EXPECT_EQ(of_decoder.size(), 0u);
}

// A damaged header can name any format. The application must not wait for ever to get rid of its bytes.
TEST(Stream, DropsTheBytesOfAFormatThatNobodyReads) {
  constexpr auto kNoFormat = static_cast<SystemFormat>(77);
  Calls ends;
  const Port port;
  const std::vector<uint8_t> block(40'000, 0x47);
  ASSERT_TRUE(Open(port, MediaHeader(kNoFormat), 51200));
  EXPECT_TRUE(Kavra_SetFileEndCallback(port, Calls::Count, &ends));
  ASSERT_TRUE(Kavra_Play(port, 0));
  EXPECT_TRUE(Kavra_InputData(port, block.data(), block.size()));
  EXPECT_TRUE(Comes([&] { return Kavra_GetSourceBufferRemain(port) == 0; }));
  EXPECT_TRUE(Kavra_InputData(port, nullptr, KAVRA_END_OF_STREAM));
  EXPECT_TRUE(ends.Reach());
}

TEST(Stream, OpeningClosesWhatIsOpen) {
  const Port port;
  ASSERT_TRUE(Open(port, MediaHeader(kFormatTransportStream)));
  ASSERT_TRUE(Kavra_OpenFile(port, Recording().c_str()));
  EXPECT_EQ(Kavra_GetFileTime(port), 3u);
  EXPECT_FALSE(Kavra_CloseStream(port));  // closes all the same
  EXPECT_EQ(Kavra_GetLastError(port), KAVRA_ERR_ORDER);
  EXPECT_EQ(Kavra_GetFileTotalFrames(port), 0xFFFFFFFF);
  EXPECT_TRUE(Open(port, MediaHeader(kFormatTransportStream)));
  EXPECT_TRUE(Kavra_CloseStream(port));
}

}  // namespace
}  // namespace tessel::test
