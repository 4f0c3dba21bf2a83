#include "source/file_demux.h"

#include <new>
#include <utility>

namespace tessel {

ResultCode BufferedDemux::Init() try {
  Release();
  buffer_ = std::make_unique<CStreamBuffer>(kCapacity);
  return TQ_OK;
} catch (const std::bad_alloc&) {
  return TQ_ERR_NOT_SUPPORTED;
}

void BufferedDemux::Release() {
  Reset();
  buffer_.reset();
}

void BufferedDemux::Reset() {
  if (buffer_) buffer_->Clear();
  taken_ = 0;
  ResetParser();
}

ResultCode BufferedDemux::InputData(ByteSpan bytes) {
  const bool is_taken = buffer_ && buffer_->Write(bytes.data(), static_cast<uint32_t>(bytes.size())) == TQ_OK;
  return is_taken ? TQ_OK : TQ_ERR_ORDER;
}

ResultCode BufferedDemux::GetFrame(FileFrame* frame, bool at_end) {
  if (!buffer_) return TQ_ERR_ORDER;
  buffer_->Consume(std::exchange(taken_, 0));
  const ByteSpan window = buffer_->GetReadWindow();
  ByteSpan left = window;
  const bool found = ReadFrame(&left, at_end, frame);
  const auto taken = static_cast<uint32_t>(window.size() - left.size());
  if (found) {
    taken_ = taken;
    return TQ_OK;
  }
  buffer_->Consume(taken, static_cast<uint32_t>(left.size()));
  return TQ_ERR_NEED_DATA;
}

bool CZorDefDemux::ReadFrame(ByteSpan* bytes, bool /*at_end*/, FileFrame* frame) {
  ZorParseIo io{*bytes, {}};
  do {
    ZORPARSE_Parse(&io, &parser_);
  } while (io.payload && io.payload->kind == kPinPrivate);
  *bytes = io.data;
  if (io.payload) *frame = {io.payload->kind, io.payload->stamp_ms, io.payload->picture()};
  return io.payload.has_value();
}

bool Mpeg2Demux::ReadFrame(ByteSpan* bytes, bool at_end, FileFrame* frame) {
  PsTsDemuxIo io{.data = *bytes, .tracks = {}};
  for (;;) {
    PSTSDEMUX_Parse(&io, demuxer_.get());
    *bytes = io.data;
    if (io.record && io.record->codec != kCodecPrivate) {
      const Pin kind = IsVideo(io.record->codec) ? kPinVideo : kPinAudio;
      *frame = {kind, io.record->stamp.value_or(0) / kMpeg2TicksPerMs, io.record->bytes.bytes()};
      return true;
    }
    if (io.record || io.damaged) continue;
    if (io.flush || !at_end) return false;
    io.flush = true;
  }
}

}  // namespace tessel
