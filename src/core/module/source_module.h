// The first module of the chain. It owns the source, and the buffer between the input and the splitter.
#pragma once

#include <memory>

#include "base/media/source.h"
#include "core/module/base_module.h"
#include "source/stream_buffer.h"

namespace tessel {

class CSource final : public CBaseModule {
 public:
  using CBaseModule::CBaseModule;

  CBaseInput* GetInputPin(uint32_t) override { return nullptr; }
  std::shared_ptr<CStreamBuffer> StreamBuffer(uint32_t channel) override;

  // OpenFile and OpenStream close the current source and create a new one.
  ResultCode OpenFile(const char* path);
  ResultCode OpenStream(const uint8_t* header, uint32_t length);
  void ReleaseChannels() { Replace(nullptr); }  // closes the source and drops its buffer

  ResultCode SetBufferValue(uint32_t bytes);  // applies to the open source and to later streams

  // These functions call the operation of ISource with the same name. The first argument of Call is the result if
  // nothing is open.
  ResultCode ReadData() { return Call(TQ_ERR_ORDER, &ISource::ReadData); }
  ResultCode ReadDataReverse() { return Call(TQ_ERR_NO_OBJECT, &ISource::ReadDataReverse); }
  ReverseSegment GetReverseSegment() { return Call({}, &ISource::GetReverseSegment); }
  ResultCode FetchData(SourceFetchRequest* request) { return Call(TQ_ERR_ORDER, &ISource::FetchData, request); }
  ResultCode InputData(const uint8_t* data, uint32_t length) {
    return Call(TQ_ERR_ORDER, &ISource::InputData, data, length);
  }
  ResultCode GetMediaInfo(_TQ_MEDIA_INFO_* info) { return Call(TQ_ERR_ORDER, &ISource::GetMediaInfo, info); }
  ResultCode GetPictureSize(uint32_t* width, uint32_t* height) {
    return Call(TQ_ERR_ORDER, &ISource::GetPictureSize, width, height);
  }
  ResultCode GetBufferValue(_TQ_BUFFER_ kind, uint32_t* value) {
    return Call(TQ_ERR_ORDER, &ISource::GetBufferValue, kind, value);
  }
  ResultCode ResetBuffer() { return Call(TQ_ERR_ORDER, &ISource::ResetBuffer); }
  ResultCode ResetSourceBufFlag() { return Call(TQ_ERR_ORDER, &ISource::ResetSourceBufFlag); }
  void StartIndex();
  bool HasKeyFrameIndex() { return Call(false, &ISource::HasKeyFrameIndex); }
  ResultCode SetVideoInfo(const VideoTrackInfo& video) { return Call(TQ_ERR_ORDER, &ISource::SetVideoInfo, video); }
  ResultCode SetPosition(_TQ_POS_TYPE_ kind, const _TQ_POS_INFO_& place) {
    return Call(TQ_ERR_ORDER, &ISource::SetPosition, kind, place);
  }
  ResultCode BeginSeek() { return Call(TQ_ERR_ORDER, &ISource::BeginSeek); }
  ResultCode Peek(float ratio) { return Call(TQ_ERR_ORDER, &ISource::Peek, ratio); }
  ResultCode GetPosition(_TQ_POS_TYPE_ kind, float* value) {
    return Call(TQ_ERR_ORDER, &ISource::GetPosition, kind, value);
  }
  bool LocateKeyFrame(_TQ_POS_TYPE_ kind, const _TQ_POS_INFO_& place, KeyFrameLocation* found) {
    return Call(false, &ISource::LocateKeyFrame, kind, place, found);
  }
  ResultCode GetKeyFramePos(_TQ_POS_TYPE_ kind, uint32_t value, TQ_FRAME_POS* found) {
    return Call(TQ_ERR_NO_OBJECT, &ISource::GetKeyFramePos, kind, value, found);
  }
  ResultCode GetNextKeyFramePos(_TQ_POS_TYPE_ kind, uint32_t value, TQ_FRAME_POS* found) {
    return Call(TQ_ERR_NO_OBJECT, &ISource::GetNextKeyFramePos, kind, value, found);
  }
  ResultCode SetBackPlayParams(_TQ_POS_TYPE_ kind, uint32_t value) {
    return Call(TQ_ERR_NO_OBJECT, &ISource::SetBackPlayParams, kind, value);
  }
  ResultCode GetRefValue(uint8_t* buffer, uint32_t* length) {
    return Call(TQ_ERR_NO_OBJECT, &ISource::GetRefValue, buffer, length);
  }
  ResultCode GetRefValueEx(uint8_t* buffer, uint32_t* length) {
    return Call(TQ_ERR_NO_OBJECT, &ISource::GetRefValueEx, buffer, length);
  }
  ResultCode SetRefValue(const uint8_t* buffer, uint32_t length) {
    return Call(TQ_ERR_NO_OBJECT, &ISource::SetRefValue, buffer, length);
  }

 private:
  std::shared_ptr<ISource> Get();
  void Replace(std::shared_ptr<ISource> source);

  template <class Result, class... Parameters, class... Arguments>
  Result Call(std::type_identity_t<Result> missing, Result (ISource::*operation)(Parameters...),
              Arguments&&... arguments) {
    const std::shared_ptr<ISource> source = Get();
    return source ? (source.get()->*operation)(std::forward<Arguments>(arguments)...) : missing;
  }

  std::shared_ptr<ISource> source_;
  std::shared_ptr<CStreamBuffer> buffer_;
};

}  // namespace tessel
