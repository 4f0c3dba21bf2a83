#include "core/player/test_player.h"

#include <algorithm>
#include <map>

namespace tessel::test {
namespace {

uint64_t HashOf(ByteSpan picture) {
  return std::hash<std::string_view>()({reinterpret_cast<const char*>(picture.data()), picture.size()});
}

}  // namespace

Numbers Range(int first, int last) {
  Numbers numbers{first};
  while (numbers.back() != last) numbers.push_back(numbers.back() + (last > first ? 1 : -1));
  return numbers;
}

bool Eventually(const std::function<bool()>& condition) {
  for (const auto end = Clock::now() + 30s; !condition(); std::this_thread::sleep_for(1ms)) {
    if (Clock::now() > end) return false;
  }
  return true;
}

TestVideo SmallVideo(int frames) {
  return {
      .width = 128, .height = 96, .frames = frames, .key_distance = 10, .more = "-bf 2 -b_strategy 0 -sc_threshold 0"};
}

const Clip& ClipOf(Container container, const ClipContent& content) {
  static std::map<std::tuple<Container, std::string, CodecId>, Clip> clips;
  const auto [entry, is_new] = clips.try_emplace({container, VideoCommand(content.video), content.sound});
  if (is_new) entry->second = MakeClip(container, content);
  return entry->second;
}

const Clip& SmallClip(Container container, int frames, CodecId sound) {
  return ClipOf(container, {SmallVideo(frames), sound});
}

std::vector<uint8_t> BytesOf(const Clip& clip) {
  std::vector<uint8_t> bytes;
  for (const Clip::Piece& piece : clip.live) bytes.insert(bytes.end(), piece.bytes.begin(), piece.bytes.end());
  return bytes;
}

const char* NameOf(Container container) {
  constexpr const char* kNames[] = {"Mp4", "TransportStream", "ProgramStream", "RecorderStream", "Native", "Rtp"};
  return kNames[static_cast<int>(container)];
}

TestPlayer::TestPlayer(const Clip& clip) : clip_(clip) {
  for (const std::vector<uint8_t>& picture : clip.shown) hashes_.push_back(HashOf(picture));
  EXPECT_EQ(TQ_CreateHandle(&handle_, kPooledHandle, 0), TQ_OK);
}

TestPlayer::~TestPlayer() {
  EXPECT_EQ(TQ_Close(handle_), TQ_OK);
  EXPECT_EQ(TQ_DestroyHandle(handle_), TQ_OK);
}

void TestPlayer::OpenFile(Index index) {
  if (index == kStoredIndex) {
    std::vector<uint8_t> stored(4800);
    auto length = static_cast<uint32_t>(stored.size());
    OpenFile(kIndexed);
    ASSERT_EQ(TQ_GetRefValue(handle_, stored.data(), &length), TQ_OK);
    ASSERT_EQ(TQ_Close(handle_), TQ_OK);
    OpenFile(kNoIndex);
    ASSERT_EQ(TQ_SetRefValue(handle_, stored.data(), length), TQ_OK);
    return;
  }
  indexed_ = index == kNoIndex;
  const auto on_index = [](PlayerHandle, int32_t state, void* user) {
    if (state == 0) *static_cast<std::atomic<bool>*>(user) = true;
  };
  ASSERT_EQ(TQ_RegisterFileIndexCB(handle_, index == kIndexed ? +on_index : nullptr, &indexed_), TQ_OK);
  ASSERT_EQ(TQ_OpenFile(handle_, clip_.file.c_str()), TQ_OK);
  ASSERT_TRUE(Eventually([&] { return indexed_.load(); }));
  Listen();
}

void TestPlayer::OpenStream(StreamMode mode, uint32_t buffer_size) {
  const _TQ_STREAM_PARA_ parameters{1, mode};
  const _TQ_STREAM_DATA_ header{static_cast<uint32_t>(clip_.header.size()), clip_.header.data()};
  ASSERT_EQ(TQ_SetStreamMode(handle_, &parameters), TQ_OK);
  ASSERT_EQ(TQ_SetBufferValue(handle_, kBufferSource, buffer_size), TQ_OK);
  ASSERT_EQ(TQ_OpenStream(handle_, &header), TQ_OK);
  Listen();
}

void TestPlayer::Listen() {
  const auto picture = [](PlayerHandle, const _TQ_FRAME_INFO_* info, void* user, int32_t, int32_t) {
    TestPlayer& player = *static_cast<TestPlayer*>(user);
    const Shown shown{Describe(nullptr, info->width, info->height, info->stamp_ms, info->frame_number),
                      player.PlaceOf(*info), Clock::now()};
    if (player.on_picture) player.on_picture(shown);
    player.shown.Add(shown);
  };
  const auto end = [](PlayerHandle, void* user, int32_t) {
    TestPlayer& player = *static_cast<TestPlayer*>(user);
    if (player.on_end) player.on_end();
    ++player.ends;
  };
  ASSERT_EQ(TQ_RegisterDisplayCB(handle_, picture, this, 0), TQ_OK);
  ASSERT_EQ(TQ_RegisterPlayEndCB(handle_, end, this), TQ_OK);
  ASSERT_EQ(TQ_SetVideoWindow(handle_, 0, 0), TQ_OK);
  ASSERT_EQ(TQ_SetVideoPostProcess(handle_, 1, 1), TQ_OK);  // high quality, because pictures are compared exactly
}

void TestPlayer::PauseAt(int frame) {
  ASSERT_EQ(TQ_Play(handle_), TQ_OK);
  ASSERT_EQ(TQ_Pause(handle_, 1), TQ_OK);
  ASSERT_EQ(Seek(kPosFrame, frame), TQ_OK);
  shown.Clear();
  ends = 0;
}

void TestPlayer::WaitForFullQueue() {
  ASSERT_TRUE(Eventually([&] {
    uint32_t nodes = 0, pictures = 0;
    TQ_GetBufferValue(handle_, kBufferVideo, &nodes);
    return TQ_GetBufferValue(handle_, kBufferVideoRemain, &pictures) == TQ_OK && pictures >= nodes;
  }));
}

ResultCode TestPlayer::Input(ByteSpan bytes) {
  const _TQ_STREAM_DATA_ data{static_cast<uint32_t>(bytes.size()), bytes.data()};
  return TQ_InputData(handle_, &data);
}

void TestPlayer::Feed(ByteSpan bytes) {
  ResultCode result = TQ_OK;
  Eventually([&] { return (result = Input(bytes)) != TQ_ERR_NO_ROOM; });
  ASSERT_EQ(result, TQ_OK);
}

void TestPlayer::EndInput() {
  const _TQ_STREAM_DATA_ end{0xFFFFFFFF, nullptr};
  ASSERT_EQ(TQ_InputData(handle_, &end), TQ_OK);
}

ResultCode TestPlayer::Seek(_TQ_POS_TYPE_ kind, uint32_t value) {
  _TQ_POS_INFO_ place;
  place.value = value;
  return TQ_SetPlayPosition(handle_, kind, place);
}

ResultCode TestPlayer::SeekRatio(float ratio) {
  _TQ_POS_INFO_ place;
  place.ratio = ratio;
  return TQ_SetPlayPosition(handle_, kPosRatio, place);
}

int TestPlayer::Frame() {
  _TQ_POS_INFO_ place;
  return TQ_GetPlayPosition(handle_, kPosFrame, &place) == TQ_OK ? static_cast<int>(place.value) : -1;
}

Numbers TestPlayer::Places() {
  Numbers places;
  for (const Shown& picture : shown.Entries()) places.push_back(picture.place);
  return places;
}

int TestPlayer::PlaceOf(const _TQ_FRAME_INFO_& picture) const {
  const auto found = std::ranges::find(hashes_, HashOf({picture.data, picture.data_size}));
  return found == hashes_.end() ? -1 : static_cast<int>(found - hashes_.begin());
}

}  // namespace tessel::test
