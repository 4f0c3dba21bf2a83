// A fixture that passes the units of a CodedVideo to the decoder front end, with the real library of their codec.
#pragma once

#include <gtest/gtest.h>

#include <utility>

#include "decoder/renderer_stand_in.h"
#include "support/clip.h"

namespace tessel::test {

template <CodecId kCodec>
class FrontEndTest : public testing::Test {
 protected:
  using Bytes = std::vector<uint8_t>;
  using Pictures = std::vector<Bytes>;

  void Pump(const CodedVideo& video, size_t first = 0, size_t end = SIZE_MAX) {
    for (size_t i = first; i < std::min(end, video.units.size()); ++i) {
      const auto [unit, info] = UnitOf(video, i);
      owner_.Pump(decoder_, unit, info);
    }
    start_ms_ += 1000;
  }
  std::pair<Bytes, ParsedFrameInfo> UnitOf(const CodedVideo& video, size_t i) {
    ParsedFrameInfo info;
    info.width = video.width;
    info.height = video.height;
    info.interlaced = video.interlaced;
    info.frame_type = video.units[i].type;
    info.frame_number = number_++;
    info.stamp_ms = start_ms_ + 40 * video.units[i].place;
    Bytes unit(kVideoFrameHeaderSize);
    unit.insert(unit.end(), video.units[i].bytes.begin(), video.units[i].bytes.end());
    return {unit, info};
  }
  Pictures Shown() {
    owner_.Drain(decoder_);
    Pictures pictures;
    for (ShownFrame& frame : std::exchange(owner_.shown, {})) pictures.push_back(std::move(frame.picture));
    return pictures;
  }

  RendererStandIn owner_;
  CZOVDecoder decoder_{owner_, kPinVideo, kCodec};
  uint32_t number_ = 0, start_ms_ = 0;
};

}  // namespace tessel::test
