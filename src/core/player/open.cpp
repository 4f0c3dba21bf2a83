// Opening, and the bytes of live streams.
#include <algorithm>

#include "core/media/media_header.h"
#include "core/player/arrival_stamp.h"
#include "core/player/control.h"
#include "source/media_probe.h"
#include "source/session_description.h"

namespace tessel {
namespace {

constexpr size_t kMostUnknownInput = 0x100000;

}  // namespace

ResultCode CPlayer::OpenFile(const char* path) {
  if (state_ != kClosed) {
    if (const ResultCode result = Close(); result != TQ_OK) return result;
  }
  bool opened = false;
  const ResultCode result = source_.OpenFile(path, &opened);
  if (result != TQ_OK) return result;
  is_file_ = true;
  stream_mode_ = -1;
  _TQ_MEDIA_INFO_ info;
  if (const std::shared_ptr<ISource> source = source_.Get(); source && source->GetMediaInfo(&info) == TQ_OK) {
    video_tracks_ = info.video_tracks;
    audio_tracks_ = info.audio_tracks;
  }
  state_ = kOpened;
  source_.Get()->StartIndex();
  return TQ_OK;
}

ResultCode CPlayer::OpenStream(const uint8_t* header, uint32_t length) {
  if (state_ != kClosed) {
    if (const ResultCode result = Close(); result != TQ_OK) return result;
  }
  is_file_ = false;
  const ResultCode result = OpenKnownStream(header, length);
  // Only a header that says nothing may wait for what the bytes say; any other failure is one.
  const bool no_header = !header || length < kMediaHeaderSize;
  const bool tells_nothing = result == TQ_ERR_NOT_SUPPORTED || (no_header && result == TQ_ERR_PARAM);
  if (result != TQ_OK && !tells_nothing) return result;
  if (result != TQ_OK) {
    stream_known_ = false;
    unknown_input_.clear();
  }
  if (header && length >= 32) {
    video_tracks_ = LoadLe32(header + 24);
    audio_tracks_ = LoadLe32(header + 28);
  }
  return TQ_OK;
}

ResultCode CPlayer::OpenKnownStream(const uint8_t* header, uint32_t length) {
  bool opened = false;
  const ResultCode result = source_.OpenStream(header, length, &opened);
  renderer_.SetStreamTimeMode(stream_mode_setting_);
  if (result != TQ_OK) return result;
  stream_mode_ = static_cast<int32_t>(stream_mode_setting_);
  state_ = kOpened;
  stream_known_ = true;
  return decoder_.SetDecodeType(9, kPinVideo);  // a damaged live picture waits for the next key frame
}

ResultCode CPlayer::OpenStreamAdvanced(int32_t kind, const char* session, uint32_t length) {
  if (!session || kind != 1) return TQ_ERR_PARAM;
  if (state_ != kClosed) {
    if (const ResultCode result = Close(); result != TQ_OK) return result;
  }
  is_file_ = false;
  MediaHeader header;
  header.system_format = kFormatRtp;
  ParseSessionDescription({session, length}, &header);
  const auto bytes = WriteMediaHeader(header);
  return OpenKnownStream(bytes.data(), kMediaHeaderSize);
}

ResultCode CPlayer::InputData(const uint8_t* data, uint32_t length) {
  const bool ends = !data || length == 0 || length == 0xFFFFFFFF;
  if (!stream_known_) {
    if (is_file_) return TQ_ERR_NO_OBJECT;
    if (ends) return TQ_ERR_PARAM;
    return ProbeInput(data, length);
  }
  const std::shared_ptr<ISource> source = source_.Get();
  if (!source) return TQ_ERR_NO_OBJECT;
  if (ends) {
    end_of_input_ = true;
    source->InputData(nullptr, length);
    link_.bell.Ring();
    return TQ_OK;
  }
  const ResultCode result = source->InputData(data, length);
  if (result != TQ_OK) return result;  // a full buffer: the same bytes come again and are sampled then
  end_of_input_ = false;
  if (stream_mode_ == 0) SampleArrival(data, length);
  link_.bell.Ring();
  return TQ_OK;
}

// Gathers bytes until they tell their format, then opens and plays by itself.
ResultCode CPlayer::ProbeInput(const uint8_t* data, uint32_t length) {
  const size_t room = kMostUnknownInput - unknown_input_.size();
  unknown_input_.insert(unknown_input_.end(), data, data + std::min<size_t>(length, room));
  MediaHeader found;
  const bool known = MEDIAPROBE_ProbeBuffer(unknown_input_, &found) == TQ_OK && found.system_format >= kFormatOwn &&
                     found.system_format <= kFormatTransportStream;
  if (known) {
    const auto header = WriteMediaHeader(found);
    if (OpenKnownStream(header.data(), kMediaHeaderSize) == TQ_OK) {
      // The first key frame is among the gathered bytes: they are the stream's begin, not a trial.
      const std::vector<uint8_t> gathered = std::move(unknown_input_);
      unknown_input_ = {};
      const ResultCode result = InputData(gathered.data(), static_cast<uint32_t>(gathered.size()));
      Play();
      return result == TQ_OK ? TQ_OK : InputData(data, length);
    }
  }
  if (unknown_input_.size() == kMostUnknownInput) unknown_input_.clear();
  return TQ_OK;
}

void CPlayer::SampleArrival(const uint8_t* data, uint32_t length) {
  _TQ_MEDIA_INFO_ info;
  const std::shared_ptr<ISource> source = source_.Get();
  if (!source || source->GetMediaInfo(&info) != TQ_OK) return;
  const std::optional<uint32_t> stamp_ms = FindArrivalStamp({data, length}, info);
  if (!stamp_ms) return;
  if (info.system_format != kFormatOwn) {
    latency_.OnArrival(*stamp_ms, arrival_clock_.ElapsedMs());
    return;
  }
  uint32_t first_stamp_ms = 0, first_number = 0;
  const std::shared_ptr<ISplitter> splitter = splitter_.Get(0);
  if (splitter && splitter->GetStreamValues(&first_stamp_ms, &first_number) == TQ_OK && first_stamp_ms != 0xFFFFFFFF) {
    latency_.OnOwnFormatArrival(*stamp_ms - first_stamp_ms);
  }
}

ResultCode CPlayer::CompareMediaHeader(const uint8_t* header, uint32_t length, bool* same) {
  if (!header || length != kMediaHeaderSize || !same) return TQ_ERR_PARAM;
  const std::shared_ptr<ISource> source = source_.Get();
  if (!source) return TQ_ERR_NO_OBJECT;
  _TQ_MEDIA_INFO_ info;
  if (const ResultCode result = source->GetMediaInfo(&info); result != TQ_OK) return result;
  MediaHeader given;
  const AudioTrackInfo& audio = info.audio[0];
  *same = ReadMediaHeader({header, length}, &given) && given.system_format == info.system_format &&
          (info.video_tracks == 0 || given.video_codec == info.video[0].codec) &&
          (info.audio_tracks == 0 ? given.audio_codec == 0
                                  : given.audio_codec == audio.codec && given.sample_rate == audio.sample_rate &&
                                        given.bit_rate == audio.bit_rate);
  return TQ_OK;
}

}  // namespace tessel
