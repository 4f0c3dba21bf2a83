// Describes pictures for callbacks and queries.
#pragma once

#include "base/media/callbacks.h"
#include "base/media/frame_queue.h"

namespace tessel {

// Returns the record that display callbacks receive.
inline _TQ_FRAME_INFO_ DescribePicture(const FrameNode& frame, const uint8_t* data) {
  const DecodedFrameRecord& record = frame.record;
  _TQ_FRAME_INFO_ info;
  info.type = record.kind;
  info.data_size = frame.size();
  info.frame_number = record.frame_number;
  info.stamp_ms = record.stamp_ms;
  info.frame_interval_ms = FrameIntervalMs(record.frame_rate);
  info.width = record.width;
  info.height = record.height;
  info.data = data;
  info.time = record.time;
  return info;
}

// Returns the picture's analysis record, or an empty span with a null pointer if it has none.
inline ByteSpan AnalysisOf(const FrameNode& frame) {
  return frame.attached.size() != 0 ? frame.attached.Bytes() : ByteSpan();
}

// Returns the record for queries and for functions that draw analysis data. It doesn't refer to the picture's bytes,
// which may be replaced at any moment.
inline _TQ_FRAME_INFO_ DescribeFrame(const FrameNode& frame) {
  const DecodedFrameRecord& record = frame.record;
  _TQ_FRAME_INFO_ info = DescribePicture(frame, nullptr);
  info.key_frame = record.play_can_begin;
  info.computed = record.computed;
  info.absolute_frame_number = record.absolute_frame_number;
  info.further_pictures = record.further_pictures;
  info.second_stamp_ms = record.second_stamp_ms;
  info.time_zone_minutes = record.time_zone_minutes;
  info.absolute_stamp_ms = record.absolute_stamp_ms;
  return info;
}

}  // namespace tessel
