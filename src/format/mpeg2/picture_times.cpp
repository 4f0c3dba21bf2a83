#include "format/mpeg2/picture_times.h"

#include <algorithm>
#include <cmath>

#include "format/ts_packets.h"

namespace tessel {

int64_t PictureTimes::Count(const PicturePlace& place, std::optional<uint32_t> stamp) {
  const double step = StepTicks(place);
  if (place.restarts) {
    base_ = {0, latest_ + std::llround(step * place.step)};
    order_ = 0;
    stamp_.reset();
  }
  order_ = OrderOf(place);
  const int64_t steps = order_ - base_.order;
  const int64_t time = base_.time + std::llround(static_cast<double>(steps) * step);
  latest_ = std::max(latest_, time);
  if (!stamp) return time;

  if (stamp_ && steps > 0) measured_step_ = static_cast<double>(*stamp - *stamp_) / static_cast<double>(steps);
  base_ = {order_, time};
  stamp_ = stamp;
  Set(time, *stamp);
  return time;
}

// Counted on where the stream begins anew.
int64_t PictureTimes::OrderOf(const PicturePlace& place) const {
  if (!place.order) return order_ + place.step;
  if (place.cycle == 0) return *place.order;
  const int64_t cycle = place.cycle;
  const int64_t ahead = ((*place.order - order_) % cycle + cycle) % cycle;
  return order_ + (ahead < cycle / 2 ? ahead : ahead - cycle);
}

double PictureTimes::StepTicks(const PicturePlace& place) const {
  constexpr double kUsualFrame = kMpeg2TicksPerSecond / 25, kLongestFrame = kMpeg2TicksPerSecond * 10;
  if (place.frame_ticks > 0) return place.frame_ticks / place.step;
  const bool measured = measured_step_ > 0 && measured_step_ < kLongestFrame;
  return measured ? measured_step_ : kUsualFrame / place.step;
}

}  // namespace tessel
