#include "decoder/field_joiner.h"

#include <utility>

namespace tessel {
namespace {

// Whether two successive fields belong to the same frame. After a loss, a field may be followed by one of a different
// frame. Joining the two would make all later pairs wrong too.
bool ArePartners(const VideoUnit& first, const VideoUnit& second) {
  if (second.MayLackReferences()) return false;
  if (second.lone_field == UnitSummary::kNone || second.lone_field == first.lone_field) return false;
  return second.temporal_reference == first.temporal_reference && (first.IsKey() || !second.IsKey());
}

}  // namespace

std::optional<VideoUnit> FieldJoiner::TakeLone(const VideoUnit& next) {
  if (!first_ || ArePartners(*first_, next)) return {};
  return std::exchange(first_, std::nullopt);
}

bool FieldJoiner::Join(VideoUnit* unit) {
  if (unit->lone_field == UnitSummary::kNone) return true;
  if (!first_) {
    first_ = std::move(*unit);
    return false;
  }
  VideoUnit frame = *std::exchange(first_, std::nullopt);
  std::vector<uint8_t> both = *frame.bytes;
  both.insert(both.end(), unit->bytes->begin(), unit->bytes->end());
  frame.bytes = std::make_shared<const std::vector<uint8_t>>(std::move(both));
  frame.lone_field = UnitSummary::kNone;
  *unit = std::move(frame);
  return true;
}

}  // namespace tessel
