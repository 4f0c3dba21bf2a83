// Replaces the module that owns a video decoder. Its renderer has room for a limited number of pictures.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdint>
#include <thread>
#include <vector>

#include "decoder/video_decoder.h"
#include "support/module_stand_in.h"

namespace tessel::test {

struct ShownFrame {
  DecodedFrameRecord record;
  std::vector<uint8_t> picture;
  std::vector<uint8_t> watermark;
};

class RendererStandIn : public ModuleStandIn {
 public:
  RendererStandIn() { SetDecodeFlags(kDecodeVideo); }

  void SetDecodeFlags(uint32_t flags) {
    settings.Change([=](PlayerSettings& all) { all.decode_flags[kPinVideo] = flags; });
  }

  ResultCode Deliver(uint32_t pin, const uint8_t* data, uint32_t length, const UnitInfo& info) override {
    const DecodedFrameRecord& record = *InfoAs<DecodedFrameRecord>(info);
    EXPECT_EQ(pin, kPinVideo);
    EXPECT_EQ(connected_as[kPinVideo], kRendererVideo);
    EXPECT_EQ(length, PictureBytes(record.width, record.height));
    EXPECT_EQ(std::this_thread::get_id(), thread_);
    if (answer != TQ_OK) return answer;
    if (room == 0) return TQ_ERR_NO_ROOM;
    --room;
    shown.push_back({record, {data, data + length}, {record.watermark.begin(), record.watermark.end()}});
    return TQ_OK;
  }

  // Passes on a unit as the pump does: makes empty calls until the decoder has room, then passes the unit.
  void Pump(CZOVDecoder& decoder, const std::vector<uint8_t>& unit, const ParsedFrameInfo& info) {
    WaitWhile([&] { return decoder.Decode(nullptr, 0, {}) == TQ_ERR_VIDEO_OUT_FULL; });
    decoder.Decode(unit.data(), static_cast<uint32_t>(unit.size()), &info);
  }
  // Makes only empty calls until `count` pictures have been shown. Returns false if that takes too long.
  bool PumpUntilShown(CZOVDecoder& decoder, size_t count) {
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    WaitWhile([&] {
      decoder.Decode(nullptr, 0, {});
      return shown.size() < count && std::chrono::steady_clock::now() < limit;
    });
    return shown.size() == count;
  }
  void Drain(CZOVDecoder& decoder) {
    WaitWhile([&] { return decoder.HasPendingFrames(); });
  }

  size_t room = SIZE_MAX;
  ResultCode answer = TQ_OK;  // if not TQ_OK, returned for every picture
  std::vector<ShownFrame> shown;

 private:
  template <class Step>
  void WaitWhile(Step step) {
    for (;;) {
      const uint64_t seen = bell.Look();
      if (!step()) return;
      bell.Wait(seen, std::chrono::milliseconds(10));
    }
  }

  const std::thread::id thread_ = std::this_thread::get_id();  // the only thread that may deliver pictures
};

}  // namespace tessel::test
