// Stands in for a source's module and for the splitter behind it.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "base/media/stage_owner.h"
#include "source/stream_buffer.h"

namespace tessel::test {

class SplitterStandIn : public IStageOwner {
 public:
  explicit SplitterStandIn(uint32_t buffer_size = 0x100000) : buffer_size_(buffer_size) {}

  // What is done with the unread bytes; answers how many are taken, and the splitter's result.
  std::function<ResultCode(ByteSpan, uint32_t* taken)> take = [](ByteSpan bytes, uint32_t* taken) {
    *taken = static_cast<uint32_t>(bytes.size());
    return TQ_OK;
  };
  SharedSettings settings;
  std::vector<uint8_t> bytes;           // all that was taken
  std::vector<uint32_t> frame_numbers;  // that the chunks have named
  uint32_t format = 0;                  // that pin 0 was connected with

  ResultCode Deliver(uint32_t, const uint8_t* data, uint32_t length, const UnitInfo& info) override {
    auto* const chunk = std::get<SourceChunk*>(info);
    frame_numbers.push_back(chunk->frame_number);
    if (length == 0) return TQ_ERR_NEED_DATA;
    uint32_t taken = 0;
    const ResultCode result = take({data, length}, &taken);
    bytes.insert(bytes.end(), data, data + taken);
    chunk->left = length - taken;
    return result;
  }
  ResultCode ConnectPin(uint32_t, uint32_t media_type) override {
    format = media_type;
    return TQ_OK;
  }
  std::shared_ptr<CStreamBuffer> StreamBuffer(uint32_t) override {
    if (!buffer_) buffer_ = std::make_shared<CStreamBuffer>(buffer_size_);
    return buffer_;
  }
  uint32_t InputMediaType(uint32_t) override { return 0; }
  PlayerHandle Handle() override { return this; }
  PlayerCallbacks& Callbacks() override { return callbacks_; }
  const SharedSettings& Settings() override { return settings; }
  Bell& PlayerBell() override { return bell_; }

 private:
  const uint32_t buffer_size_;
  std::shared_ptr<CStreamBuffer> buffer_;
  PlayerCallbacks callbacks_;
  Bell bell_;
};

}  // namespace tessel::test
