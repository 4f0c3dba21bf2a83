// What cameras send is the same in program, transport and RTP streams: descriptors that say what the streams are,
// payloads that may be encrypted, watermarks and other private packets beside the pictures. The container's class
// finds the payloads and hands them to the three Take functions, which make the unit ready.
#pragma once

#include <cstdint>
#include <optional>

#include "core/media/ts_tables.h"
#include "splitter/frame_buffer.h"
#include "splitter/picture_merger.h"
#include "splitter/private_data.h"
#include "splitter/splitter_base.h"

namespace tessel {

class CameraSplitter : public SplitterBase {
 public:
  CameraSplitter(IStageOwner& owner, uint32_t channel, SystemFormat format)
      : SplitterBase(owner, channel, format),
        private_data_(owner, channel, format == kFormatRtp ? PrivateHeader::kRtp : PrivateHeader::kProgramStream) {}

  ResultCode ResetParser() override;
  ResultCode Close() override;
  ResultCode ClearStreamValues() override;
  ResultCode SetPlayMode(uint32_t mode, uint32_t stamp, uint32_t span) override;
  ResultCode StorePreRecordFrame() override;

 protected:
  // What the container says about a payload.
  struct Payload {
    CodecId codec = kCodecNone;
    uint32_t stamp_ms = 0;                          // the container's
    uint32_t encryption = 0;                        // 0 clear, 2 ten rounds, else three
    std::optional<uint32_t> frame_number;           // when the container numbers its frames
    const DescriptorGlobalInfo* program = nullptr;  // null: the stream has none of the maker's descriptors
    const DescriptorTrackInfo* track = nullptr;     // of the payload's stream; not null when `program` isn't
  };

  // They change the payload in place; it must stay until the next input. TQ_OK without a ready unit: there is nothing
  // to deliver, because the kind is skipped, the stream waits for its key frame or more pictures belong to the unit.
  ResultCode TakeVideo(const Payload& payload, FrameBuffer* frame);
  // Without the maker's descriptors the container's class says in audio_ what the sound is, if anything knows it.
  ResultCode TakeAudio(const Payload& payload, FrameBuffer* frame);
  ResultCode TakePrivate(const PrivatePacket& packet);

  ResultCode DeliverVideo(const uint8_t* data, uint32_t length) override;

  PrivateData private_data_;
  bool pulling_ = false;  // ParseFrame takes private data before the first key frame too

 private:
  void Describe(const Payload& payload, uint32_t coded_width, uint32_t coded_height, bool interlaced);
  ResultCode TakeOwnPicture(const Payload& payload, FrameBuffer* frame);

  PictureMerger merger_;
  uint32_t coded_width_ = 0;  // of the last key frame
  uint32_t coded_height_ = 0;
  std::optional<uint32_t> running_time_ms_;

  // A stream that refreshes in steps, played backwards: its pictures refer to a key frame far ahead of them, which is
  // decoded again before each.
  bool backwards_ = false;
  bool recording_seen_ = false;  // the pump stores frames, as it does for live streams only
  bool key_sent_ = false;
  FrameBuffer key_frame_;
  ParsedFrameInfo key_info_;
};

}  // namespace tessel
