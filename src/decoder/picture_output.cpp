#include "decoder/picture_output.h"

#include <utility>

#include "platform/surface_read_back.h"

namespace tessel {
namespace {

uint32_t SizeOf(const Picture& picture) {
  return static_cast<uint32_t>(PictureBytes(picture.record.width, picture.record.height));
}

}  // namespace

bool PictureOutput::IsWanted(uint32_t stamp_ms) const {
  const Range range = range_;
  const auto beyond_ms = static_cast<int32_t>(stamp_ms - range.stamp_ms);  // stamps wrap
  return range.mode == kPlayAll || (range.mode == kPlayFrom ? beyond_ms >= 0 : beyond_ms <= 0);
}

ResultCode PictureOutput::Deliver(Picture* picture) {
  handed_out_ = {};
  if (!IsWanted(picture->record.stamp_ms)) return TQ_OK;
  if (range_.load().mode == kPlayFrom) range_ = Range();  // later stamps may start over, so they are not checked
  picture->record.watermark = picture->watermark;
  const ResultCode result = Send(picture->record.storage.get(), SizeOf(*picture), picture->record);
  if (result != TQ_ERR_NO_ROOM) RunDecodeCallback(*picture);
  return result;
}

ResultCode PictureOutput::Send(const uint8_t* data, uint32_t size, const DecodedFrameRecord& record) {
  if (!connected_) connected_ = owner_.ConnectPin(channel_, kRendererVideo) == TQ_OK;
  return owner_.Deliver(channel_, data, size, &record);
}

void PictureOutput::RecallSurfaces() {
  handed_out_ = {};
  recalling_ = true;
  FinishRecall();
}

bool PictureOutput::FinishRecall() {
  if (!recalling_) return true;
  DecodedFrameRecord empty;
  empty.kind = kKindSurface;
  recalling_ = Send(nullptr, 0, empty) == TQ_ERR_NO_ROOM;
  return !recalling_;
}

void PictureOutput::ReportFailure(const HardwareFault& fault) {
  const TQ_RUNTIME_INFO info{.module = 2, .kind = 1, .value1 = fault.stamp_ms, .value2 = fault.frame_number};
  const PlayerHandle player = owner_.Handle();
  owner_.Callbacks().decoder_run_time.Call(player, [&](RunTimeInfoCB function, void* user) {
    function(player, &info, user, static_cast<int32_t>(channel_));
  });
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
  const bool surface = record.kind == kKindSurface;
  const PictureMemory copy = surface                          ? ReadBack(record)
                             : picture.called_back_as_decoded ? nullptr
                                                              : Deinterlace(record);
  if (surface && !copy) return;
  frame.data = copy ? copy.get() : record.storage.get();
  const PlayerHandle player = owner_.Handle();
  callback.Call(player,
                [&](DecodeCB function, void* user) { function(player, &frame, user, static_cast<int32_t>(channel_)); });
}

DecodedUnit PictureOutput::HandOut(Picture picture) {
  handed_out_ = std::move(picture);
  DecodedFrameRecord& record = handed_out_.record;
  record.watermark = handed_out_.watermark;
  if (record.layer == kLayerNeeded) record.play_can_begin = false;  // a seek must begin at the last key frame instead
  if (PictureMemory deinterlaced = Deinterlace(record)) {
    record.storage = std::move(deinterlaced);
    record.deinterlace = false;
  }
  return {record.storage.get(), SizeOf(handed_out_), record};
}

// Copies a surface into memory. Returns null if it cannot be read or memory runs out.
PictureMemory PictureOutput::ReadBack(const DecodedFrameRecord& record) {
  auto& surface = *reinterpret_cast<VideoSurface*>(const_cast<uint8_t*>(record.storage.get()));
  PictureMemory copy = copy_pool_.Take(PictureBytes(record.width, record.height));
  return copy && ReadBackSurface(surface, record.width, record.height, copy.get()) ? copy : nullptr;
}

// Returns a deinterlaced copy. Returns null for progressive pictures, surfaces and sizes that the deinterlacer does not
// support, and if memory runs out.
PictureMemory PictureOutput::Deinterlace(const DecodedFrameRecord& record) {
  if (!record.interleaved_fields || record.kind == kKindSurface) return nullptr;
  return DeinterlacePacked(record.storage.get(), record.width, record.height, FieldLayout::kInterleaved, &deinterlacer_,
                           &copy_pool_);
}

void PictureOutput::Reset() {
  range_ = Range();
  recalling_ = false;
  deinterlacer_ = {};
  copy_pool_ = {};
  handed_out_ = {};
}

}  // namespace tessel
