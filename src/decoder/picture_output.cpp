#include "decoder/picture_output.h"

#include <utility>

#include "decoder/layered_stream.h"

namespace tessel {
namespace {

uint32_t SizeOf(const Picture& picture) {
  return static_cast<uint32_t>(PictureBytes(picture.record.width, picture.record.height));
}

}  // namespace

bool PictureOutput::IsWanted(uint32_t stamp_ms) const {
  const Range range = range_;
  const auto beyond_ms = static_cast<int32_t>(stamp_ms - range.stamp_ms);  // stamps wrap
  return range.limit == Limit::kNone || (range.limit == Limit::kFrom ? beyond_ms >= 0 : beyond_ms <= 0);
}

ResultCode PictureOutput::Deliver(Picture* picture) {
  if (!IsWanted(picture->record.stamp_ms)) return TQ_OK;
  if (!connected_) connected_ = owner_.ConnectPin(channel_, kRendererVideo) == TQ_OK;
  picture->record.watermark = picture->watermark;
  const ResultCode result = owner_.Deliver(channel_, picture->record.storage.get(), SizeOf(*picture), &picture->record);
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
  const PictureMemory deinterlaced = picture.called_back_as_decoded ? nullptr : Deinterlace(record);
  frame.data = deinterlaced ? deinterlaced.get() : record.storage.get();
  const PlayerHandle player = owner_.Handle();
  callback.Call(player,
                [&](DecodeCB function, void* user) { function(player, &frame, user, static_cast<int32_t>(channel_)); });
}

DecodedUnit PictureOutput::HandOut(Picture picture) {
  handed_out_ = std::move(picture);
  DecodedFrameRecord& record = handed_out_.record;
  record.watermark = handed_out_.watermark;
  if (record.picture_kind == kLayerNeeded) record.key_frame = false;  // no seek can begin at it alone
  if (PictureMemory deinterlaced = Deinterlace(record)) {
    record.storage = std::move(deinterlaced);
    record.post_flags = 0;
  }
  return {record.storage.get(), SizeOf(handed_out_), record};
}

// Null for a progressive picture and where the deinterlacer does not serve the size: the picture stays as it is.
PictureMemory PictureOutput::Deinterlace(const DecodedFrameRecord& record) {
  if (!record.interleaved_fields) return nullptr;
  const uint32_t width = record.width, height = record.height;
  const bool made = width == deinterlacer_.width && height == deinterlacer_.height;
  if (!made && DEINTERLACE_Create(width, height, &deinterlacer_) != TQ_OK) return nullptr;
  PictureMemory target = deinterlaced_pool_.Take(PictureBytes(width, height));
  if (!target) return nullptr;
  const DeinterlaceIo io =
      PackedDeinterlaceIo(record.storage.get(), target.get(), width, height, FieldLayout::kInterleaved);
  return DEINTERLACE_Process(&deinterlacer_, io) == TQ_OK ? target : nullptr;
}

void PictureOutput::Reset() {
  range_ = Range();
  deinterlacer_ = {};
  deinterlaced_pool_ = {};
  handed_out_ = {};
}

}  // namespace tessel
