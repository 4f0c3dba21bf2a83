#include "render/stream_overlays.h"

#include <algorithm>
#include <utility>

namespace tessel {
namespace {

constexpr uint32_t kHighestItemPart = 8;
constexpr uint32_t kHighestThermalPart = 4;
constexpr size_t kMostPictureBytes = 2 << 20;

void Switch(uint32_t* switches, uint32_t bits, bool on) { *switches = on ? *switches | bits : *switches & ~bits; }

// The stream's bytes are valid only during their delivery.
std::shared_ptr<const OverlayPicture> CopyPicture(const PrivateInfo& info) {
  const ByteSpan pixels = PassingData(info, kSectionOverlayPicture);
  const PrivateInfoRecord::OverlayPicture& section = info.record.overlay_picture;
  OverlayPicture picture = {.pixels = {pixels.begin(), pixels.begin() + std::min(pixels.size(), kMostPictureBytes)},
                            .width = section.words[2],
                            .height = section.words[3],
                            .left = section.values[0],
                            .top = section.values[1]};
  if (picture.width == 0 || picture.height == 0 || picture.pixels.empty()) return nullptr;
  return std::make_shared<OverlayPicture>(std::move(picture));
}

}  // namespace

void StreamOverlays::SetPrivateDataFlags(uint32_t types, bool on) {
  std::lock_guard lock(mutex_);
  Switch(&types_, types, on);
}

void StreamOverlays::SetPrivateDataFlagsEx(uint32_t types, uint32_t parts, bool on) {
  std::lock_guard lock(mutex_);
  if ((types & kOverlayItems) != 0 && parts <= kHighestItemPart) Switch(&item_parts_, parts, on);
  if ((types & kOverlayThermal) != 0 && parts <= kHighestThermalPart) Switch(&thermal_parts_, parts, on);
}

void StreamOverlays::AttachTextSection(const PrivateInfoRecord& record) {
  if ((record.mask & kSectionText) == 0) return;
  std::lock_guard lock(mutex_);
  text_ = record.text;
}

void StreamOverlays::AttachPicture(const PrivateInfo& info) {
  if ((info.record.mask & kSectionOverlayPicture) == 0) return;
  std::shared_ptr<const OverlayPicture> picture = CopyPicture(info);
  std::lock_guard lock(mutex_);
  picture_ = std::move(picture);
}

void StreamOverlays::Clear() {
  std::lock_guard lock(mutex_);
  text_ = {};
  picture_ = nullptr;
}

std::optional<PrivateInfoRecord::Text> StreamOverlays::Text() {
  std::lock_guard lock(mutex_);
  if ((types_ & kOverlayText) == 0 || text_.word2 == 0 || text_.count == 0) return std::nullopt;
  return text_;
}

std::shared_ptr<const OverlayPicture> StreamOverlays::Picture() {
  std::lock_guard lock(mutex_);
  return (types_ & kOverlayPicture) != 0 ? picture_ : nullptr;
}

}  // namespace tessel
