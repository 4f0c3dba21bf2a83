#include "decoder/picture_output.h"

namespace tessel {
namespace {

uint32_t SizeOf(const Picture& picture) {
  return static_cast<uint32_t>(PictureBytes(picture.record.width, picture.record.height));
}

}  // namespace

bool PictureOutput::IsWanted(uint32_t stamp_ms) const {
  const Range range = range_;
  return range.limit == Limit::kNone ||
         (range.limit == Limit::kFrom ? stamp_ms >= range.stamp_ms : stamp_ms <= range.stamp_ms);
}

ResultCode PictureOutput::Deliver(Picture* picture) {
  if (!IsWanted(picture->record.stamp_ms)) return TQ_OK;
  if (!connected_) connected_ = owner_.ConnectPin(channel_, kRendererVideo) == TQ_OK;
  picture->record.watermark = picture->watermark;
  const ResultCode result = owner_.Deliver(channel_, picture->memory.get(), SizeOf(*picture), &picture->record);
  if (result != TQ_ERR_NO_ROOM) RunDecodeCallback(*picture);
  return result;
}

void PictureOutput::RunDecodeCallback(const Picture& picture) {
  CallbackSlot<DecodeCB>& callback = owner_.Callbacks().decode[channel_];
  if (!callback.IsSet()) return;
  const DecodedFrameRecord& record = picture.record;
  _TQ_FRAME_INFO_ frame;
  frame.type = kKindPicture;
  frame.data_size = SizeOf(picture);
  frame.frame_number = record.frame_number;
  frame.absolute_frame_number = record.absolute_frame_number;
  frame.stamp_ms = record.stamp_ms;
  frame.second_stamp_ms = record.second_stamp_ms;
  frame.frame_interval_ms = picture.interval_ms;
  frame.width = record.width;
  frame.height = record.height;
  frame.time = record.time;
  const uint8_t* deinterlaced = record.post_flags ? Deinterlaced(picture) : nullptr;
  frame.data = deinterlaced ? deinterlaced : picture.memory.get();
  const PlayerHandle player = owner_.Handle();
  callback.Call(player,
                [&](DecodeCB function, void* user) { function(player, &frame, user, static_cast<int32_t>(channel_)); });
}

DecodedUnit PictureOutput::HandOut(const Picture& picture) {
  DecodedUnit unit{picture.memory.get(), SizeOf(picture), picture.record};
  unit.record.watermark = picture.watermark;
  if (const uint8_t* deinterlaced = unit.record.post_flags ? Deinterlaced(picture) : nullptr) {
    unit.data = deinterlaced;
    unit.record.post_flags = 0;
  }
  return unit;
}

// Null where the deinterlacer does not serve the size: the picture stays as it is.
const uint8_t* PictureOutput::Deinterlaced(const Picture& picture) {
  const uint32_t width = picture.record.width, height = picture.record.height;
  if (width != deinterlacer_.width || height != deinterlacer_.height) {
    deinterlaced_.reset();
    if (DEINTERLACE_Create(width, height, &deinterlacer_) != TQ_OK) return nullptr;
    deinterlaced_ = AllocAligned(SizeOf(picture));
  }
  if (!deinterlaced_) return nullptr;
  const DeinterlaceIo io =
      PackedDeinterlaceIo(picture.memory.get(), deinterlaced_.get(), width, height, FieldLayout::kInterleaved);
  return DEINTERLACE_Process(&deinterlacer_, io) == TQ_OK ? deinterlaced_.get() : nullptr;
}

void PictureOutput::Reset() {
  range_ = Range();
  deinterlacer_ = {};
  deinterlaced_.reset();
}

}  // namespace tessel
