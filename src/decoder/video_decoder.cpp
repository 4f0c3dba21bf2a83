#include "decoder/video_decoder.h"

#include <bit>
#include <new>
#include <utility>

#include "decoder/layered_stream.h"

namespace tessel {
namespace {

// Devices that leave padding in the picture tell the shown size in the unit's record only.
void FitShownSize(const ParsedFrameInfo& info, VideoStream* stream) {
  constexpr uint32_t kMostPadding = 15;  // more is another size, not padding
  const auto fit = [](uint32_t told, uint32_t* size) {
    if (told < *size && *size - told <= kMostPadding && told % 2 == 0) *size = told;
  };
  fit(info.width, &stream->width);
  fit(info.height == 608 ? 600 : info.height == 128 ? 120 : info.height, &stream->height);
}

// What no level of H.264 and H.265 allows would only cost memory.
bool IsTooLarge(const VideoStream& stream) {
  constexpr uint64_t kMostSamples = 35651584, kMostReferences = 8;  // of a picture; of so large pictures
  const uint64_t samples = uint64_t{stream.coded_width} * stream.coded_height;
  return samples > kMostSamples || samples * stream.ref_count > kMostSamples * kMostReferences;
}

}  // namespace

CZOVDecoder::CZOVDecoder(IStageOwner& owner, uint32_t channel, CodecId codec)
    : CZOVDecoder(owner, channel, FindVideoLibrary(codec)) {}

CZOVDecoder::CZOVDecoder(IStageOwner& owner, uint32_t channel, const VideoLibrary* library)
    : library_(library), output_(owner, channel) {
  if (library) queue_.emplace(*library, owner.PlayerBell());
}

ResultCode CZOVDecoder::Decode(const uint8_t* data, uint32_t length, const UnitInfo& info) try {
  if (!queue_) return TQ_ERR_NOT_SUPPORTED;
  ResultCode accepted = TQ_OK;
  if (data) {
    const auto* frame = InfoAs<ParsedFrameInfo>(info);
    accepted = frame ? Accept({data, length}, *frame, false) : TQ_ERR_PARAM;
  }
  const ResultCode advanced = Advance();
  NoteIfEmpty();
  if (queue_->IsFull()) return TQ_ERR_VIDEO_OUT_FULL;
  return accepted != TQ_OK ? accepted : advanced;
} catch (const std::bad_alloc&) {
  queue_->LoseTrack();
  return TQ_ERR_ALLOC;
}

// Looks through a unit and queues a copy of it, unless it is of no use now.
ResultCode CZOVDecoder::Accept(ByteSpan unit, const ParsedFrameInfo& info, bool direct) {
  if (unit.size() <= kVideoFrameHeaderSize || info.further_pictures > 2) return TQ_ERR_PARAM;
  if (info.frame_type < kFrameI || info.frame_type > kFrameB) return TQ_ERR_PARAM;
  if (info.width < 96 || info.height < 64) return TQ_ERR_PARAM;
  const ByteSpan payload = unit.subspan(kVideoFrameHeaderSize);

  VideoUnit taken;
  taken.info = info;
  taken.info.picture_kind = info.frame_type;
  if (info.stream_flags & kFlagLayered) taken.info.picture_kind = taken.IsKey() ? kLayerKey : FindLayer(payload);
  const uint32_t kind = taken.info.picture_kind;
  if (IsSkipped(taken.info, direct)) {
    // What follows may refer to it.
    if (kind == kLayerSkippable || kind == kLayerNeeded) {
      layer_lost_ = true;
    } else {
      queue_->LoseTrack();
    }
    return flags_ & kDecodeKeyFramesOnly && !direct ? TQ_OK : TQ_ERR_DECODE;
  }
  if (taken.IsKey()) {
    VideoStream stream = stream_;
    KeyFrame key;
    if (!library_->read_stream(payload, &stream, &key)) {
      queue_->LoseTrack();
      return TQ_ERR_DECODE;
    }
    if (IsTooLarge(stream)) {
      queue_->LoseTrack();
      return TQ_ERR_PARAM;
    }
    FitShownSize(info, &stream);
    stream_ = stream;
    taken.closed = key.closed;
    // Some streams bring their parameter sets once, but each new instance of the codec needs them.
    if (key.parameter_sets.empty()) {
      taken.bytes = parameter_sets_;
    } else {
      parameter_sets_ = std::move(key.parameter_sets);
    }
  } else if (queue_->NeedsKey() || (layer_lost_ && kind == kLayerSkippable)) {
    return TQ_ERR_DECODE;
  }
  layer_lost_ = false;
  taken.stream = stream_;
  taken.info.play_speed = speed_;
  taken.bytes.insert(taken.bytes.end(), payload.begin(), payload.end());
  queue_->Push(std::move(taken));
  return TQ_OK;
}

bool CZOVDecoder::IsSkipped(const ParsedFrameInfo& info, bool direct) const {
  const uint32_t flags = flags_;
  if (!(flags & (kDecodeVideo | kDecodeKeyFramesOnly))) return true;
  if (info.frame_type == kFrameI) return false;
  if (direct) return flags & kDecodeKeyFramesOnly;
  // Large pictures cannot all be decoded in fast play.
  const float speed = speed_;
  const bool too_fast = uint64_t{info.width} * info.height > 2'000'000 &&
                        ((speed > 4 && info.frame_rate >= 20) || (speed > 7 && info.frame_rate > 10));
  if (!too_fast && !(flags & kDecodeKeyFramesOnly)) return false;
  return !(info.stream_flags & kFlagLayered) || info.picture_kind == kLayerSkippable;
}

CodecSettings CZOVDecoder::Settings() const { return {quality_, (flags_ & kDecodeWatermarks) != 0}; }

// Everything goes as far as it can: pictures to the renderer, units to the codec.
ResultCode CZOVDecoder::Advance() {
  ResultCode result = TQ_OK;
  queue_->Recycle(std::move(handed_out_.memory));
  do {
    Picture picture;
    while (DeliverReady(false, &result) && queue_->Take(&picture)) cache_.Put(std::move(picture));
  } while (queue_->Submit(Settings()));
  return queue_->TakeFailure() ? TQ_ERR_DECODE : result;
}

// False: the renderer is full. Another refusal costs the picture.
bool CZOVDecoder::DeliverReady(bool at_end, ResultCode* result) {
  while (Picture* picture = cache_.Get(at_end)) {
    if (picture->memory) {
      const ResultCode answer = output_.Deliver(picture);
      if (answer == TQ_ERR_NO_ROOM) return false;
      if (answer != TQ_OK) *result = answer;
    }
    queue_->Recycle(cache_.Pop().memory);
  }
  return true;
}

ResultCode CZOVDecoder::HasPendingFrames() try {
  if (!queue_) return TQ_OK;
  ResultCode ignored = Advance();
  const bool drained = queue_->IsEmpty() && DeliverReady(true, &ignored);
  NoteIfEmpty();
  return drained ? TQ_OK : TQ_ERR_END_OF_DATA;
} catch (const std::bad_alloc&) {
  return TQ_ERR_END_OF_DATA;
}

ResultCode CZOVDecoder::DecodeDirect(const uint8_t* data, uint32_t length, const ParsedFrameInfo& info,
                                     DecodedUnit* out) try {
  if (!data || !out) return TQ_ERR_PARAM;
  if (!queue_) return TQ_ERR_NOT_SUPPORTED;
  const ResultCode accepted = Accept({data, length}, info, true);
  return accepted == TQ_OK ? GetOutput(out, false) : accepted;
} catch (const std::bad_alloc&) {
  queue_->LoseTrack();
  return TQ_ERR_ALLOC;
}

ResultCode CZOVDecoder::GetOutput(DecodedUnit* out, bool at_end) try {
  if (!out) return TQ_ERR_PARAM;
  if (!queue_) return TQ_ERR_NOT_SUPPORTED;
  DecodeWaiting();
  ResultCode result = TQ_ERR_DECODE;
  while (result == TQ_ERR_DECODE && cache_.Get(at_end)) {
    queue_->Recycle(std::move(handed_out_.memory));
    handed_out_ = cache_.Pop();
    if (!handed_out_.memory) continue;
    *out = output_.HandOut(handed_out_);
    result = cache_.IsEmpty() ? TQ_OK : TQ_ERR_PICTURE_PENDING;
  }
  NoteIfEmpty();
  return result;
} catch (const std::bad_alloc&) {
  queue_->LoseTrack();
  return TQ_ERR_ALLOC;
}

// Waits for the codec, never for the renderer.
void CZOVDecoder::DecodeWaiting() {
  while (!queue_->IsEmpty()) {
    Picture picture;
    while (queue_->Take(&picture)) cache_.Put(std::move(picture));
    if (!queue_->Submit(Settings())) queue_->Flush();
  }
}

ResultCode CZOVDecoder::Reset() {
  if (!queue_) return TQ_OK;
  queue_->Reset();
  cache_.Clear();
  output_.Reset();
  NoteIfEmpty();
  return TQ_OK;
}

ResultCode CZOVDecoder::Release() {
  Reset();
  if (queue_) queue_->ReleaseCodec();
  handed_out_ = {};
  stream_ = {};
  parameter_sets_.clear();
  flags_ = kDefaultFlags;
  return TQ_OK;
}

ResultCode CZOVDecoder::SetDecodeType(uint32_t flags) {
  flags_ = flags;
  return TQ_OK;
}

ResultCode CZOVDecoder::SetPlayMode(uint32_t mode, uint32_t limit_base, uint32_t limit_offset) {
  using Limit = PictureOutput::Limit;
  if (mode != 2 && mode != 4) return TQ_ERR_NOT_SUPPORTED;
  output_.SetLimit(mode == 2 ? Limit::kFrom : Limit::kUpTo, limit_base + limit_offset);
  return TQ_OK;
}

ResultCode CZOVDecoder::SetVideoPostProcess(uint32_t which, uint32_t value) {
  if (!library_ || library_->codec != kCodecH264 || which > 1) return TQ_ERR_NOT_SUPPORTED;
  if (which == 1) quality_ = value != 0;  // this codec has no de-flicker filter
  return TQ_OK;
}

// There is no hardware decoder on this system: decoding goes on in software.
ResultCode CZOVDecoder::EnableHardwareDecode(bool on) { return on ? TQ_ERR_ORDER : TQ_OK; }

ResultCode CZOVDecoder::SetPlaySpeed(int32_t speed) {
  const uint32_t steps = speed < 0 ? 0u - static_cast<uint32_t>(speed) : static_cast<uint32_t>(speed);
  const bool known = std::has_single_bit(steps) && steps <= 16 && speed != -1;
  speed_ = !known ? 0.0f : speed > 0 ? static_cast<float>(speed) : 1.0f / static_cast<float>(steps);
  return TQ_OK;
}

ResultCode CZOVDecoder::IsQueueEmpty(bool* empty) {
  if (!empty) return TQ_ERR_PARAM;
  *empty = empty_;
  return TQ_OK;
}

}  // namespace tessel
