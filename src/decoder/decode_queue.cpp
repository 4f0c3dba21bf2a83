#include "decoder/decode_queue.h"

#include <algorithm>

#include "decoder/layered_stream.h"
#include "decoder/picture_packing.h"

namespace tessel {
namespace {

// For H.264 streams with B pictures that don't tell: enough where B pictures are references of others.
constexpr uint32_t kUsualReorderDepth = 2;

bool IsEarlier(uint32_t a_ms, uint32_t b_ms) { return static_cast<int32_t>(a_ms - b_ms) < 0; }

}  // namespace

void DecodeQueue::Push(VideoUnit unit) {
  b_pictures_seen_ |= unit.info.frame_type == kFrameB;
  if (!unit.IsKey()) unit.tells_order = !std::exchange(order_seen_, true);
  if (unit.IsKey()) unit.after_gap = std::exchange(needs_key_, false);
  waiting_.push_back(std::move(unit));
}

bool DecodeQueue::Submit(const CodecSettings& settings) {
  if (jobs_.empty() || jobs_.back().given) {
    if (waiting_.empty() || (codec_ && jobs_.size() > codec_->threads())) return false;
    if (waiting_.front().IsKey() && !Enter(waiting_.front())) return false;
    Job& next = jobs_.emplace_back();
    next.unit = std::move(waiting_.front());
    waiting_.pop_front();
    next.sequence = sequence_;
    next.undecodable = undecodable_before_ms_ && IsEarlier(next.unit.info.stamp_ms, *undecodable_before_ms_);
    if (!Prepare(&next)) {  // out of memory
      next.outcome = CodecJob::kFailed;
      next.given = true;
      return true;
    }
  }
  Job& job = jobs_.back();
  job.given = codec_->Decode(&job, settings);
  return job.given;
}

// Makes the codec ready for a key frame. False while pictures before it have to be taken first, and without a codec.
bool DecodeQueue::Enter(const VideoUnit& key) {
  const uint32_t stamp_ms = key.info.stamp_ms;
  // Reverse play brings the last group of pictures first.
  const bool jump = key.after_gap || IsEarlier(stamp_ms, last_key_ms_);
  // What follows an open key frame may refer to pictures before it, and an instance from before the jump has others.
  const bool anew = !codec_ || !Suits(key.stream) || (jump && !key.closed);
  if (anew) {
    if (!jobs_.empty()) return false;
    codec_.reset();
    codec_ = library_.make(key.stream, key.info.frame_rate, bell_);
    if (!codec_) {
      waiting_.pop_front();
      DropToKey();
      return false;
    }
    made_for_ = key.stream;
    pool_.SetSize(key.stream.CodedBytes());
  }
  if (anew || jump || key.closed) ++sequence_;
  undecodable_before_ms_.reset();
  if (anew && !key.closed) undecodable_before_ms_ = stamp_ms;
  last_key_ms_ = stamp_ms;
  return true;
}

bool DecodeQueue::Suits(const VideoStream& stream) const {
  return stream.coded_width == made_for_.coded_width && stream.coded_height == made_for_.coded_height &&
         stream.SampleBytes() == made_for_.SampleBytes() && stream.log2_ctb_size == made_for_.log2_ctb_size &&
         stream.ref_count <= made_for_.ref_count;
}

bool DecodeQueue::Prepare(Job* job) {
  job->bytes = job->unit.bytes;
  job->input = job->bytes.data();
  job->input_length = static_cast<uint32_t>(job->bytes.size());
  const size_t luma = job->unit.stream.CodedBytes() / 3 * 2;
  const FrameType type = job->unit.info.frame_type;
  const uint32_t count = type == kFramePB || type == kFramePBB ? kMostPictures : 1;
  for (uint32_t i = 0; i < count; ++i) {
    job->pictures[i] = pool_.Take();
    uint8_t* y = job->pictures[i].get();
    if (!y) return false;
    job->planes[i] = {.y = y, .cb = y + luma / 4 * 5, .cr = y + luma};
  }
  return true;
}

bool DecodeQueue::Take(Picture* picture) {
  if (jobs_.empty() || jobs_.front().outcome == CodecJob::kPending) return false;
  Job& job = jobs_.front();
  if (job.outcome == CodecJob::kFailed) {
    Restart();
    return false;
  }
  *picture = {};
  Describe(job, picture);
  if (job.taken < job.picture_count && !job.undecodable) {
    picture->memory = std::move(job.pictures[job.taken]);
    Pack(job, &picture->memory);
  }
  if (job.taken == 0) picture->watermark = std::move(job.watermark);
  if (++job.taken >= job.picture_count) PopJob();
  return true;
}

void DecodeQueue::Describe(const Job& job, Picture* picture) const {
  const ParsedFrameInfo& info = job.unit.info;
  const VideoStream& stream = job.unit.stream;
  DecodedFrameRecord& record = picture->record;
  static_cast<PictureInfo&>(record) = info;
  record.width = stream.width;
  record.height = stream.height;
  record.post_flags = job.report.field_picture;
  record.interleaved_fields = job.report.field_picture;
  record.key_frame = job.unit.IsKey() || (info.stream_flags & kFlagLayered && info.picture_kind == kLayerNeeded);
  record.further_pictures = job.picture_count > 0 ? job.picture_count - 1 : 0;

  picture->interval_ms = info.frame_interval_ms ? info.frame_interval_ms : 40;
  picture->sequence = job.sequence;
  picture->reorder_depth = stream.reorder_depth.value_or(b_pictures_seen_ ? kUsualReorderDepth : job.unit.tells_order);

  // The further pictures of a unit follow at the stream's interval.
  record.stamp_ms += job.taken * picture->interval_ms;
  record.frame_number += job.taken;
  record.absolute_frame_number += job.taken;
  if (job.taken > 0 && record.time.year != 0) AdvanceSystemTime(job.taken * picture->interval_ms, &record.time);
}

void DecodeQueue::Pack(const Job& job, PictureMemory* memory) {
  const VideoStream& stream = job.unit.stream;
  if (job.report.field_picture) {
    PictureMemory woven = pool_.Take();
    if (woven) WeaveFields(stream, job.report.missing_field, memory->get(), woven.get());
    pool_.Give(std::exchange(*memory, std::move(woven)));
  } else if (!IsPacked(stream)) {
    PackPicture(stream, memory->get());
  }
}

void DecodeQueue::PopJob() {
  for (PictureMemory& memory : jobs_.front().pictures) pool_.Give(std::move(memory));
  jobs_.pop_front();
}

// The picture in front could not be decoded, and the codec takes nothing more or lacks a reference. The units behind it
// are decoded again, from the next key frame on.
void DecodeQueue::Restart() {
  codec_.reset();  // ends its threads, so that the jobs are ours
  PopJob();
  for (; !jobs_.empty(); jobs_.pop_back()) waiting_.push_front(std::move(jobs_.back().unit));
  DropToKey();
}

void DecodeQueue::DropToKey() {
  failed_ = true;
  while (!waiting_.empty() && !waiting_.front().IsKey()) waiting_.pop_front();
  if (waiting_.empty()) {
    needs_key_ = true;
  } else {
    waiting_.front().after_gap = true;
  }
}

void DecodeQueue::Flush() {
  if (codec_) codec_->Flush();
}

void DecodeQueue::Reset() {
  Flush();
  const auto failed = [](const Job& job) { return job.outcome == CodecJob::kFailed; };
  if (std::any_of(jobs_.begin(), jobs_.end(), failed)) codec_.reset();
  while (!jobs_.empty()) PopJob();
  waiting_.clear();
  needs_key_ = true;
  failed_ = false;
}

void DecodeQueue::ReleaseCodec() {
  Reset();
  codec_.reset();
  pool_.SetSize(0);
}

}  // namespace tessel
