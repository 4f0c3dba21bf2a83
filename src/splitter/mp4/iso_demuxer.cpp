#include "splitter/mp4/iso_demuxer.h"

#include <algorithm>
#include <new>

namespace tessel {
namespace {

bool IsPlayable(const Mp4Track* track) { return track && track->format.codec != kCodecNone && track->timescale != 0; }

bool IsPlainSound(CodecId codec) { return codec == kCodecG711A || codec == kCodecG711Mu; }

}  // namespace

// --- tracks

IsoDemuxer::Track::Track(const Mp4Track* from, uint64_t file_size)
    : track(from), sample_count(from->sample_count), reader(from), form(from->format) {
  // A number of equal samples is the one thing that a small file can make huge.
  if (from->fixed_size != 0) {
    sample_count = static_cast<uint32_t>(std::min<uint64_t>(sample_count, file_size / from->fixed_size));
  }
  if (const Mp4Sample* sample = Next()) first = *sample;
}

const Mp4Sample* IsoDemuxer::Track::Next() {
  if (ahead) return &*ahead;
  // Tables that do not tell where one sample is tell nothing of those behind it.
  if (next >= sample_count || reader.Read(next, &ahead.emplace()) != TQ_OK) {
    ahead.reset();
    return nullptr;
  }
  return &*ahead;
}

uint64_t IsoDemuxer::Track::ToMs(const Mp4Sample& sample, int64_t shift) const {
  const uint64_t units = sample.start + static_cast<uint64_t>(sample.show_offset + shift);
  if (static_cast<int64_t>(units) < 0) return 0;  // shown before the first picture
  return units / track->timescale * 1000 + units % track->timescale * 1000 / track->timescale;
}

// --- the file

ResultCode IsoDemuxer::Open(const std::string& path) {
  ResultCode result;
  try {
    result = Load(path);
  } catch (const std::bad_alloc&) {
    result = TQ_ERR_ALLOC;
  }
  if (result != TQ_OK) *this = {};
  return result;
}

ResultCode IsoDemuxer::Load(const std::string& path) {
  file_.reset(SYS_OpenFile(path.c_str(), kFileReadShared));
  if (!file_) return TQ_ERR_END_OF_DATA;
  file_size_ = static_cast<uint64_t>(std::max<int64_t>(0, SYS_GetFileSize(file_.get())));
  const ResultCode result = movie_.Load(file_.get());
  if (result != TQ_OK) return result == TQ_ERR_ALLOC ? result : TQ_ERR_END_OF_DATA;
  if (IsPlayable(movie_.Video())) video_.emplace(movie_.Video(), file_size_);
  if (IsPlayable(movie_.Audio())) audio_.emplace(movie_.Audio(), file_size_);
  return video_ || audio_ ? TQ_OK : TQ_ERR_END_OF_DATA;
}

float IsoDemuxer::FrameRate() const {
  if (!video_ || video_->track->duration == 0) return 0;
  const Mp4Track& track = *video_->track;
  return static_cast<float>(1.0 * track.sample_count * track.timescale / static_cast<double>(track.duration));
}

bool IsoDemuxer::SoundIsNext() {
  const Mp4Sample* picture = video_ ? video_->Next() : nullptr;
  const Mp4Sample* sound = audio_ ? audio_->Next() : nullptr;
  return sound && (!picture || audio_->StampMs(*sound) < video_->StampMs(*picture));
}

void IsoDemuxer::MoveTo(uint32_t picture) {
  if (!video_) return;
  video_->MoveTo(picture);
  if (!audio_) return;
  const Mp4Sample* sample = video_->Next();
  const uint64_t stamp_ms = sample ? video_->StampMs(*sample) : UINT64_MAX;
  uint32_t low = 0, high = audio_->sample_count;
  while (low < high) {
    const uint32_t middle = low + (high - low) / 2;
    audio_->MoveTo(middle);
    const Mp4Sample* sound = audio_->Next();
    if (sound && audio_->StampMs(*sound) < stamp_ms) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  audio_->MoveTo(low);
}

// --- frames

ResultCode IsoDemuxer::GetFrame(bool pictures_only, FrameBuffer* frame, IsoFrameInfo* info) {
  frame->Clear();
  if (pictures_only) {
    if (!video_ || !video_->Next()) return TQ_ERR_END_OF_DATA;
    while (SoundIsNext()) audio_->Pass();
  }
  info->picture = !SoundIsNext();
  std::optional<Track>& track = info->picture ? video_ : audio_;
  const Mp4Sample* next = track ? track->Next() : nullptr;
  if (!next) return TQ_ERR_END_OF_DATA;
  Mp4Sample sample = *next;
  info->number = track->next;
  info->stamp_ms = static_cast<uint32_t>(track->StampMs(sample));
  info->container_stamp_ms = static_cast<uint32_t>(track->ToMs(sample, track->first.duration));
  track->Pass();

  if (!info->picture && IsPlainSound(track->track->format.codec)) {
    // A sample may be a single byte here.
    constexpr uint32_t kBlockSize = 320;
    while (sample.size < kBlockSize && (next = track->Next()) && next->position == sample.position + sample.size) {
      sample.size += next->size;
      track->Pass();
    }
  }
  bool good = Append(sample, track->form, frame);
  // Samples that take no time belong to the picture behind them.
  while (info->picture && sample.duration == 0 && track->track->duration != 0 && (next = track->Next())) {
    sample = *next;
    track->Pass();
    good = good && Append(sample, track->form, frame);
  }
  return good ? TQ_OK : TQ_ERR_DECODE;
}

bool IsoDemuxer::Append(const Mp4Sample& sample, const ElementaryForm& form, FrameBuffer* frame) {
  if (sample.size > FrameBuffer::kMaxPayload || sample.position > file_size_ ||
      sample.size > file_size_ - sample.position) {
    return false;
  }
  if (sample.size > sample_capacity_) {
    const uint32_t capacity = std::max(sample.size, sample_capacity_ + sample_capacity_ / 2);
    sample_.reset(new (std::nothrow) uint8_t[capacity]);
    sample_capacity_ = sample_ ? capacity : 0;
    if (!sample_) return false;
  }
  const auto position = static_cast<int64_t>(sample.position);
  return SYS_SeekFile(file_.get(), position, kSeekStart) == position &&
         SYS_ReadFile(file_.get(), sample.size, sample_.get()) == sample.size &&
         form.Append({sample_.get(), sample.size}, sample.key, frame);
}

}  // namespace tessel
