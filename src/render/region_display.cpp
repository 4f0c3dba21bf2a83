#include "render/region_display.h"

#include <algorithm>
#include <utility>

#include "picture/rotate.h"
#include "platform/window.h"
#include "render/frame_information.h"

namespace tessel {
namespace {

using std::chrono::steady_clock;

constexpr int32_t kSmallestWindow = 10;
// A window that was covered has lost what it showed, and nobody tells.
constexpr std::chrono::milliseconds kRepaintAfter(500);
constexpr uint32_t kAnalysisText = 2049;  // kind of an addition-data callback

// An application's records have room for this many.
void LimitCounts(PrivateInfoRecord* info) {
  constexpr uint32_t kMost = 8;
  if ((info->mask & kSectionRuleList) != 0) {
    info->rule_list.count_word = std::min(info->rule_list.Count(), kMost);
  }
  if ((info->mask & kSectionValueList) != 0) {
    info->value_list.count = static_cast<uint8_t>(std::min<uint32_t>(info->value_list.count, kMost));
  }
}

}  // namespace

void CD3DDisplay::Release() {
  output_.reset();
  picture_ = {};
  prepared_.reset();
  painted_.reset();
}

ResultCode CD3DDisplay::Display(FrameNode& frame, uint64_t content, const RegionSettings& settings,
                                const std::shared_ptr<const OverlayPicture>& overlay) {
  ClientRect client;
  if (!IsWindowVisible(settings.window) || !GetClientRect(settings.window, &client) || client.right < kSmallestWindow ||
      client.bottom < kSmallestWindow) {
    painted_.reset();
    return TQ_ERR_ORDER;
  }

  Prepared wanted{content, settings, overlay};
  const DecodedFrameRecord& record = frame.record;
  const _TQ_RECT_ part = ShownPart(settings, static_cast<int32_t>(record.width), static_cast<int32_t>(record.height));
  // A window that small shows no more of a picture than of its half, which is cheaper to handle.
  wanted.settings.half_size |=
      part.right - part.left >= 2 * client.right && part.bottom - part.top >= 2 * client.bottom;
  const bool drawn_on = SomebodyDraws();
  const steady_clock::time_point now = steady_clock::now();
  if (prepared_ != wanted) {
    prepared_.reset();
    if (!Prepare(frame, wanted.settings, part, overlay.get())) return TQ_ERR_ALLOC;
    prepared_ = std::move(wanted);
  } else if (painted_ && !painted_->drawn_on && !drawn_on && painted_->width == client.right &&
             painted_->height == client.bottom && now - painted_->when < kRepaintAfter) {
    return TQ_OK;
  }
  frame_ = &frame;
  OV_Display(output_.get(), 0, settings.window);
  frame_ = nullptr;
  painted_ = {client.right, client.bottom, drawn_on, now};
  return TQ_OK;
}

// Hands the picture to the output. False when memory runs out.
bool CD3DDisplay::Prepare(const FrameNode& frame, const RegionSettings& settings, const _TQ_RECT_& part,
                          const OverlayPicture* overlay) {
  if (!output_) {
    output_.reset(OV_CreateHandle());
    if (!output_) return false;
    OV_Init(output_.get(), 1, 0, 1);
    OV_AddSubPort(output_.get(), 0, 0);
    OV_SetCallBack(output_.get(), 0, 1, DrawCallback, this);
  }
  OV_SetVerticalSyncPeriod(output_.get(), 0, settings.sync_period);

  const DecodedFrameRecord& record = frame.record;
  const PackedPicture picture = picture_.Prepare({frame.data(), record.width, record.height}, settings);
  if (!picture.data) return false;

  // All places are fractions, so they hold for a picture of half the size as well.
  const bool turned = settings.rotation != kNoRotation && settings.rotation != kRotateHalf;
  const float width = static_cast<float>(turned ? record.height : record.width);
  const float height = static_cast<float>(turned ? record.width : record.height);
  const float shown[] = {static_cast<float>(part.top) / height, static_cast<float>(part.bottom) / height,
                         static_cast<float>(part.left) / width, static_cast<float>(part.right) / width};

  float place[4] = {};
  OverlayPictureParam param;
  if (overlay) {
    place[0] = overlay->top;
    place[1] = overlay->top + static_cast<float>(overlay->height) / height;
    place[2] = overlay->left;
    place[3] = overlay->left + static_cast<float>(overlay->width) / width;
    param = {.enable = 1,
             .rect = place,
             .data = overlay->pixels.data(),
             .width = overlay->width,
             .height = overlay->height,
             .size = static_cast<uint32_t>(overlay->pixels.size())};
  }
  return OV_UpdateFrameDataEx(output_.get(), picture.data, static_cast<int>(picture.width),
                              static_cast<int>(picture.height), &param, 0) != 0 &&
         OV_SetDisplayRect(output_.get(), 0, shown, 0) != 0;
}

bool CD3DDisplay::SomebodyDraws() {
  PlayerCallbacks& callbacks = owner_.Callbacks();
  return callbacks.draw[region_].IsSet() || callbacks.ivs_draw[region_].IsSet() ||
         (callbacks.text_data_type == kAnalysisText && callbacks.text_data.IsSet());
}

void CD3DDisplay::DrawCallback(void* user, int, int, _cairo* context, int, int) {
  static_cast<CD3DDisplay*>(user)->Draw(context);
}

// On the picture that is about to be shown.
void CD3DDisplay::Draw(_cairo* context) {
  const PlayerHandle player = owner_.Handle();
  PlayerCallbacks& callbacks = owner_.Callbacks();
  const int32_t region = static_cast<int32_t>(region_);
  callbacks.draw[region_].Call(player, [&](auto function, void* user) { function(player, context, user, region, 0); });

  PrivateInfoRecord* const analysis = frame_->PrivateInfo();
  callbacks.ivs_draw[region_].Call(player, [&](auto function, void* user) {
    if (analysis) LimitCounts(analysis);
    _TQ_FRAME_INFO_ info = DescribePicture(*frame_);
    info.data = nullptr;
    info.extra = frame_->second.Bytes();
    info.extra_kind = 2;
    function(player, context, &info, user, region, 0);
  });

  if (!analysis || (analysis->mask & kSectionBytes) == 0 || callbacks.text_data_type != kAnalysisText) return;
  callbacks.text_data.Call(player, [&](auto function, void* user) {
    const uint32_t length = std::min<uint32_t>(analysis->bytes_length, sizeof analysis->bytes);
    const TQ_ADDITION_DATA text{kAnalysisText, 0, frame_->record.stamp_ms, length, analysis->bytes};
    function(player, &text, user, 0);
  });
}

}  // namespace tessel
