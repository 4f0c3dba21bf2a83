// What the renderer does with the display's turn: one picture is shown, told to the application and let go.
#include <algorithm>

#include "render/frame_information.h"
#include "render/video_display.h"

namespace tessel {
namespace {

constexpr uint32_t kTextLine = 7;  // kind of an addition-data callback

uint32_t Distance(uint32_t a, uint32_t b) { return std::max(a, b) - std::min(a, b); }

}  // namespace

ResultCode CVideoDisplay::DisplayFrame(uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_NO_OBJECT;
  FrameNode* const frame = pictures_.Head();
  if (!frame) return TQ_OK;
  if (frame->type == NodeType::kRefresh) {
    RefreshPlay(region);
    Pop();
    return TQ_OK;
  }
  if (!NeedsFrames()) {
    Pop();
    return TQ_OK;
  }
  Report(*frame, region);
  ++content_;
  Show(*frame, 0, kMaxRegions);

  const DecodedFrameRecord& record = frame->record;
  const uint32_t width = record.width, height = record.height;
  pacing_.OnShown({record.frame_number, record.stamp_ms});
  if (record.key_frame) group_stamp_ms_ = record.stamp_ms;
  Pop();
  if (width != shown_width_ || height != shown_height_) {
    shown_width_ = width;
    shown_height_ = height;
    owner_.Callbacks().video_dimension.Call(
        owner_.Handle(), [&](auto function, void* user) { function(owner_.Handle(), user, width, height, 0); });
  }
  return TQ_OK;
}

// No lock is held here: the application's functions may ask for whatever they want.
void CVideoDisplay::Report(const FrameNode& frame, uint32_t region) {
  const PlayerHandle player = owner_.Handle();
  PlayerCallbacks& callbacks = owner_.Callbacks();
  const int32_t number = static_cast<int32_t>(region);
  ReportTexts();
  ReportInterval(FrameIntervalMs(frame.record.frame_rate));

  const _TQ_FRAME_INFO_ info = DescribePicture(frame);
  callbacks.display[region].Call(player, [&](auto function, void* user) { function(player, &info, user, number, 0); });
  callbacks.display_inner[region].Call(player, [&](auto function, void* user) {
    const ByteSpan analysis = frame.second.Bytes();
    function(player, &info, analysis.data(), static_cast<uint32_t>(analysis.size()), user, number, 0);
  });
  callbacks.watermark.Call(player, [&](auto function, void* user) {
    _TQ_FRAME_INFO_ mark;
    if (!frame.record.watermark.empty()) {
      mark.frame_number = frame.record.frame_number;
      mark.extra = frame.record.watermark;
      mark.extra_kind = 1;
    }
    function(player, &mark, user, 0);
  });
}

void CVideoDisplay::ReportTexts() {
  PlayerCallbacks& callbacks = owner_.Callbacks();
  if (callbacks.text_data_type != kTextLine) return;
  PrivateInfoRecord::Text text;
  {
    std::lock_guard lock(extras_mutex_);
    if (!extras_.texts_on) return;
    text = extras_.text;
  }
  if (text.word2 == 0) return;
  for (uint32_t i = 0; i < std::min<uint32_t>(text.count, std::size(text.items)); ++i) {
    const char* const line = text.items[i].text;
    const TQ_ADDITION_DATA data{kTextLine, text.word2, 0, sizeof text.items[i].text,
                                reinterpret_cast<const uint8_t*>(line)};
    callbacks.text_data.Call(owner_.Handle(),
                             [&](auto function, void* user) { function(owner_.Handle(), &data, user, 0); });
  }
}

void CVideoDisplay::ReportInterval(uint32_t interval_ms) {
  if (Distance(interval_ms, reported_interval_ms_) <= 5) return;
  reported_interval_ms_ = interval_ms;
  owner_.OnFrameInterval(interval_ms);
}

void CVideoDisplay::Show(FrameNode& frame, uint32_t first_region, uint32_t end_region) {
  std::shared_ptr<const OverlayPicture> overlay;
  {
    std::lock_guard lock(extras_mutex_);
    if (extras_.overlay_on) overlay = extras_.overlay;
  }
  const AllRegions regions = regions_.Get();
  for (uint32_t region = first_region; region < end_region; ++region) {
    if (regions[region].active && regions[region].window != 0) {
      displays_[region].Display(frame, content_, regions[region], overlay);
    } else {
      displays_[region].Release();
    }
  }
}

ResultCode CVideoDisplay::RefreshPlay(uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  FrameNode* const shown = pictures_.Shown();
  if (!shown) return TQ_ERR_NO_OBJECT;
  Show(*shown, region, region + 1);
  return TQ_OK;
}

ResultCode CVideoDisplay::ShowBlackFrame(uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  if (!pictures_.Shown()) return TQ_ERR_NO_OBJECT;
  if (!regions_.Get()[region].active) return TQ_OK;
  pictures_.BlackenShown();
  ++content_;
  return RefreshPlay(region);
}

void CVideoDisplay::Pop() {
  pictures_.Pop();
  owner_.PlayerBell().Ring();
}

void CVideoDisplay::PopFrame() {
  if (pictures_.Head()) Pop();
}

bool CVideoDisplay::HasFrame() {
  return pictures_.ReadNext(TQ_ERR_NO_ROOM, [](const FrameNode&) { return TQ_OK; }) == TQ_OK;
}

bool CVideoDisplay::NeedsFrames() {
  PlayerCallbacks& callbacks = owner_.Callbacks();
  const AllRegions regions = regions_.Get();
  for (uint32_t region = 0; region < kMaxRegions; ++region) {
    if (regions[region].active || callbacks.display[region].IsSet() || callbacks.display_inner[region].IsSet()) {
      return true;
    }
  }
  return false;
}

int CVideoDisplay::CheckFrameDue(uint32_t* ticks, uint32_t period_ms, int32_t speed) {
  FramePacing::Frame next;
  const auto read = [&](const FrameNode& frame) {
    next = {frame.record.frame_number, frame.record.stamp_ms};
    return TQ_OK;
  };
  if (pictures_.ReadNext(TQ_ERR_NO_ROOM, read) != TQ_OK) return 0;
  return pacing_.CheckFrameDue(next, pictures_.IsReverse(), ticks, period_ms, speed);
}

ResultCode CVideoDisplay::RestartPacing(uint32_t flag) {
  if (flag != 0) pacing_.Restart();
  return TQ_OK;
}

}  // namespace tessel
