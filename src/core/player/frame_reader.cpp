#include "core/player/frame_reader.h"

namespace tessel {

FrameReader::FrameReader(CSource& source, CSplitter& splitter, CDecoder& decoder, bool mp4)
    : source_(source.Get()), splitter_(splitter), decoder_(decoder), mp4_(mp4) {}

FrameReader::~FrameReader() {
  if (!source_ || mp4_ || consumed_ == 0) return;
  window_.skip = consumed_;
  source_->FetchData(&window_);
}

ResultCode FrameReader::NextFrame(ParsedFrame* frame) {
  const std::shared_ptr<ISplitter> splitter = splitter_.Need(0);
  if (!source_ || !splitter) return TQ_ERR_NO_OBJECT;
  for (;;) {
    ParseRequest request;
    if (mp4_) {
      if (first_ && source_->FetchData(&window_) != TQ_OK) return TQ_ERR_NO_OBJECT;
      request.frame_number = window_.length == 4 ? LoadLe32(window_.data) : 0;
      request.reposition = first_;
      first_ = false;
      return splitter->ParseFrame(&request, frame);
    }
    request.data = window_.data + consumed_;
    request.length = window_.length - consumed_;
    request.flush = flushing_;
    const ResultCode result = window_.data ? splitter->ParseFrame(&request, frame) : TQ_ERR_NEED_DATA;
    consumed_ += request.consumed;
    if (result == TQ_OK) return TQ_OK;
    if (flushing_) return TQ_ERR_END_OF_DATA;

    window_.skip = consumed_;
    consumed_ = 0;
    flushing_ = source_->FetchData(&window_) != TQ_OK;
  }
}

ResultCode FrameReader::Next(DecodedUnit* picture) {
  for (;;) {
    if (more_) {
      const ResultCode result = decoder_.Call(kPinVideo, TQ_ERR_NO_OBJECT, &IDecoder::GetOutput, picture, ended_);
      more_ = result == TQ_OK || result == TQ_ERR_PICTURE_PENDING;
      if (more_) return TQ_OK;
    }
    if (ended_) return TQ_ERR_END_OF_DATA;
    ParsedFrame frame;
    if (NextFrame(&frame) != TQ_OK) {
      ended_ = more_ = true;  // the last pictures still wait in the decoder
      continue;
    }
    if (const auto* data = InfoAs<PrivateFrameInfo>(frame.info)) {
      if (const std::shared_ptr<IDecoder> decoder = decoder_.Need(kPinPrivate)) {
        decoder->DecodePacket(frame.data, frame.length, *data);
      }
      continue;
    }
    const auto* info = InfoAs<ParsedFrameInfo>(frame.info);
    const std::shared_ptr<IDecoder> decoder = decoder_.Need(kPinVideo);
    if (!info || !decoder) continue;
    const ResultCode result = decoder->DecodeDirect(frame.data, frame.length, *info, picture);
    more_ = result == TQ_ERR_PICTURE_PENDING;
    if (result == TQ_OK || more_) return TQ_OK;
  }
}

}  // namespace tessel
