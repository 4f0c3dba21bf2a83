// What a stream sends to be laid over all of its pictures, and which of it the application wants.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "core/media/private_info.h"

namespace tessel {

// Bits of what can be switched on and off.
enum OverlayType : uint32_t {
  kOverlayAnalysis = 1,
  kOverlayMotion = 2,
  kOverlayText = 4,
  kOverlayPicture = 8,
  kOverlayItems = 16,
  kOverlayThermal = 32,
};

// The types of addition data that the renderer reports, and the region that reports them.
inline constexpr uint32_t kAdditionTextLine = 7;
inline constexpr uint32_t kAdditionAnalysisText = 0x801;
inline constexpr uint32_t kAdditionRegion = 0;

// A small picture that the stream lays over the video.
struct OverlayPicture {
  std::vector<uint8_t> pixels;  // as OverlayPictureParam wants them
  uint32_t width = 0;
  uint32_t height = 0;
  float left = 0;  // fractions of the picture
  float top = 0;
};

// Any thread.
class StreamOverlays {
 public:
  void SetPrivateDataFlags(uint32_t types, bool on);
  void SetPrivateDataFlagsEx(uint32_t types, uint32_t parts, bool on);  // of items and of thermal rules

  // Each replaces what came before, when the record has such a section.
  void AttachTextSection(const PrivateInfoRecord& record);
  void AttachPicture(const PrivateInfo& info);  // throws when memory runs out
  void Clear();                                 // the switches stay

  // Nothing while it is switched off.
  std::optional<PrivateInfoRecord::Text> Text();
  std::shared_ptr<const OverlayPicture> Picture();

 private:
  std::mutex mutex_;  // a leaf; guards everything below
  uint32_t types_ = kOverlayAnalysis | kOverlayMotion;
  uint32_t item_parts_ = 0xF;   // 1 boxes, 2 highest temperatures, 4 hot spots, 8 distances
  uint32_t thermal_parts_ = 0;  // 1 areas, 2 lines, 4 points
  PrivateInfoRecord::Text text_ = {};
  std::shared_ptr<const OverlayPicture> picture_;
};

}  // namespace tessel
