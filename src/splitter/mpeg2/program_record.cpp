#include "splitter/mpeg2/program_record.h"

#include <algorithm>

#include "format/stream_types.h"
#include "splitter/private_data.h"

namespace tessel {
namespace {

constexpr size_t kLongestOtherFrame = 2u << 20;  // sound and private data are small

void DropFrame(PsTsStreamRecord* stream) {
  stream->open = false;
  stream->frame.bytes.Clear();
  stream->frame.stamp.reset();
}

// A frame may come in several packets; those behind the first have its stamp or none. So have all private packets of
// one picture, but they tell their length.
bool GoesOn(const PsTsStreamRecord& stream, const PesHeader& header) {
  const bool same_stamp = header.stamp == stream.frame.stamp && header.odd_stamp == stream.odd_stamp;
  if (!stream.open || (header.stamp && !same_stamp)) return false;
  const ByteSpan bytes = stream.frame.bytes.bytes();
  return stream.codec != kCodecPrivate || bytes.size() < kPrivateLengthEnd || bytes.size() != PrivatePacketSize(bytes);
}

}  // namespace

// --- streams

void PsTsProgramRecord::Update(const StreamMap& map, TrackChoice choice) {
  ReadDeviceDescriptors(map.descriptors, &program_, nullptr);

  const bool has_pids = map.program != 0;  // in a program stream the id says all
  int privates = kFirstPrivate;
  for (const StreamEntry& entry : map.streams) {
    const bool is_private = StreamTypeToCodecId(entry.type) == kCodecPrivate || (entry.type == 0 && has_pids);
    if (is_private && entry.id != 0 && privates < kSlots) Assign(static_cast<Slot>(privates++), entry);
  }
  if (const StreamEntry* video = ChooseStream(map, IsVideo, choice.video)) Assign(kVideo, *video);
  if (const StreamEntry* audio = ChooseStream(map, IsAudio, choice.audio)) Assign(kAudio, *audio);
}

void PsTsProgramRecord::Assign(Slot slot, const StreamEntry& entry) {
  PsTsStreamRecord& stream = streams_[slot];
  const CodecId codec = slot >= kFirstPrivate ? kCodecPrivate : StreamTypeToCodecId(entry.type);
  if (stream.id != entry.id || stream.codec != codec) {
    if (PsTsStreamRecord* former = Find(entry.id)) *former = {};
    stream = {};
    stream.id = entry.id;
    stream.codec = codec;
  }
  stream.untyped = entry.type == 0;
  ReadDeviceDescriptors(entry.descriptors, &program_, &stream.track);
}

void PsTsProgramRecord::ForgetStreamsNotIn(const StreamMap& map) {
  for (PsTsStreamRecord& stream : streams_) {
    const auto is_its_entry = [&stream](const StreamEntry& entry) { return entry.id == stream.id; };
    if (stream.id != 0 && std::ranges::none_of(map.streams, is_its_entry)) stream = {};
  }
}

PsTsStreamRecord* PsTsProgramRecord::Find(uint16_t id) {
  for (PsTsStreamRecord& stream : streams_) {
    if (stream.id == id && id != 0) return &stream;
  }
  return nullptr;
}

PsTsStreamRecord* PsTsProgramRecord::FindPrivate(uint8_t stream_id) {
  if (PsTsStreamRecord* stream = Find(stream_id)) return stream;
  for (int slot = kFirstPrivate; slot < kSlots; ++slot) {
    if (streams_[slot].id != 0) continue;
    streams_[slot].id = stream_id;
    streams_[slot].codec = kCodecPrivate;
    return &streams_[slot];
  }
  return nullptr;
}

// --- frames

template <class IsWanted>
PsTsOutputRecord* PsTsProgramRecord::TakeOldestOf(IsWanted is_wanted) {
  PsTsStreamRecord* oldest = nullptr;
  for (PsTsStreamRecord& stream : streams_) {
    if (!stream.frame.bytes.empty() && is_wanted(stream) && (!oldest || stream.place < oldest->place)) oldest = &stream;
  }
  return oldest ? Take(oldest) : nullptr;
}

PsTsOutputRecord* PsTsProgramRecord::Begin(PsTsStreamRecord* stream, const PesHeader& header) {
  const bool goes_on = GoesOn(*stream, header);
  const auto is_complete = [&](const PsTsStreamRecord& other) { return &other == stream ? !goes_on : other.ended; };
  if (PsTsOutputRecord* complete = TakeOldestOf(is_complete)) return complete;

  PsTsOutputRecord& frame = stream->frame;
  stream->ended = false;
  // Until a picture with a stamp has come, one without is the rest of a picture whose beginning was missed.
  if (!goes_on && (header.stamp || frame.stamp || stream != &streams_[kVideo])) Open(stream, header);
  if (!frame.extra) return nullptr;
  frame.extra->scrambling = header.scrambling;
  frame.extra->marks = header.marks;
  return nullptr;
}

void PsTsProgramRecord::Open(PsTsStreamRecord* stream, const PesHeader& header) {
  stream->open = true;
  stream->odd_stamp = header.odd_stamp;
  stream->place = ++frames_begun_;
  PsTsOutputRecord& frame = stream->frame;
  frame.codec = stream->codec;
  frame.stream_id = header.stream_id;
  frame.decode_stamp = header.decode_stamp;
  frame.clock = clock_;
  // Pictures and sound without a stamp keep the last one.
  if (header.stamp || stream->codec == kCodecPrivate) frame.stamp = header.stamp;
  if (header.decode_stamp && header.decode_stamp != header.stamp) frame.reordered = true;
  if (!IsFromOurDevice()) return;
  frame.extra = {.frame_number = {}, .program = program_, .track = stream->track};
  if (stream == &streams_[kVideo] && frame_number_ && program_.has_time) frame.extra->frame_number = (*frame_number_)++;
}

void PsTsProgramRecord::Append(PsTsStreamRecord* stream, ByteSpan payload) {
  if (!stream->open) return;
  FrameBuffer& bytes = stream->frame.bytes;
  const bool fits = stream == &streams_[kVideo] || bytes.size() + payload.size() <= kLongestOtherFrame;
  if (!fits || !bytes.Append(payload)) DropFrame(stream);
}

PsTsOutputRecord* PsTsProgramRecord::Take(PsTsStreamRecord* stream) {
  stream->open = false;
  return taken_ = &stream->frame;
}

PsTsOutputRecord* PsTsProgramRecord::TakePiece(PsTsStreamRecord* stream) {
  return taken_ = stream->frame.bytes.empty() ? nullptr : &stream->frame;
}

PsTsOutputRecord* PsTsProgramRecord::TakeOldest() {
  return TakeOldestOf([](const PsTsStreamRecord&) { return true; });
}

PsTsOutputRecord* PsTsProgramRecord::TakeLeaving(const StreamMap& map) {
  return TakeOldestOf([&](const PsTsStreamRecord& stream) {
    const auto is_its_entry = [&stream](const StreamEntry& entry) {
      return entry.id == stream.id && StreamTypeToCodecId(entry.type) == stream.codec;
    };
    return stream.codec != kCodecPrivate && std::ranges::none_of(map.streams, is_its_entry);
  });
}

void PsTsProgramRecord::Release() {
  if (taken_) taken_->bytes.Clear();
  taken_ = nullptr;
}

void PsTsProgramRecord::DropFrames() {
  for (PsTsStreamRecord& stream : streams_) DropFrame(&stream);
}

}  // namespace tessel
