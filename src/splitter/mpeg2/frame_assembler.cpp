#include "splitter/mpeg2/frame_assembler.h"

#include "splitter/mpeg2/stream_types.h"

namespace tessel {

void FrameAssembler::Update(const StreamMap& map, TrackChoice choice) {
  has_map_ = true;
  ReadMakerDescriptors(map.descriptors, &program_, nullptr);

  const StreamEntry* video = nullptr;
  const StreamEntry* audio = nullptr;
  int videos = 0, audios = 0, privates = kFirstPrivate;
  for (const StreamEntry& entry : map.streams) {
    const CodecId codec = StreamTypeToCodecId(entry.type);
    if (codec == kCodecNone || entry.id == 0) continue;
    if (codec == kCodecPrivate) {
      if (privates < kSlots) Assign(static_cast<Slot>(privates++), &entry);
    } else if (IsVideo(codec)) {
      if (videos++ == choice.video || !video) video = &entry;
    } else {
      if (audios++ == choice.audio || !audio) audio = &entry;
    }
  }
  Assign(kVideo, video);
  Assign(kAudio, audio);
}

void FrameAssembler::Assign(Slot slot, const StreamEntry* entry) {
  ElementaryStream& stream = streams_[slot];
  const uint16_t id = entry ? entry->id : 0;
  const CodecId codec = entry ? StreamTypeToCodecId(entry->type) : kCodecNone;
  if (stream.id != id || stream.codec != codec) {
    stream.id = id;
    stream.codec = codec;
    stream.track = {};
    stream.open = false;
    stream.frame.bytes.Clear();
  }
  if (entry) ReadMakerDescriptors(entry->descriptors, &program_, &stream.track);
}

ElementaryStream* FrameAssembler::Find(uint16_t id) {
  for (ElementaryStream& stream : streams_) {
    if (stream.id == id && id != 0) return &stream;
  }
  return nullptr;
}

ElementaryStream* FrameAssembler::FindPrivate(uint8_t stream_id) {
  if (ElementaryStream* stream = Find(stream_id)) return stream;
  for (int slot = kFirstPrivate; slot < kSlots; ++slot) {
    if (streams_[slot].id != 0) continue;
    streams_[slot].id = stream_id;
    streams_[slot].codec = kCodecPrivate;
    return &streams_[slot];
  }
  return nullptr;
}

AssembledFrame* FrameAssembler::Begin(ElementaryStream* stream, uint8_t stream_id, const PesHeader& header) {
  // A frame may come in several packets; those behind the first have its stamp or none.
  const bool goes_on = stream->open && (!header.stamp || header.stamp == stream->frame.stamp);
  ElementaryStream* complete = nullptr;
  for (ElementaryStream& other : streams_) {
    if (other.frame.bytes.empty()) continue;
    const bool ends = &other == stream ? !goes_on : other.ended || IsMaker();
    if (ends && (!complete || other.place < complete->place)) complete = &other;
  }
  if (complete) return Take(complete);

  stream->ended = false;
  if (goes_on) return nullptr;
  // The rest of a picture whose beginning was missed.
  if (stream == &streams_[kVideo] && !header.stamp) return nullptr;
  stream->open = true;
  stream->place = ++frames_begun_;
  AssembledFrame& frame = stream->frame;
  frame.codec = stream->codec;
  frame.stream_id = stream_id;
  frame.scrambling = header.scrambling;
  // Sound without a stamp keeps the last one.
  if (header.stamp || stream != &streams_[kAudio]) frame.stamp = header.stamp;
  frame.program = program_;
  frame.track = stream->track;
  frame.number.reset();
  if (stream == &streams_[kVideo] && frame_number_) frame.number = (*frame_number_)++;
  return nullptr;
}

void FrameAssembler::Append(ElementaryStream* stream, ByteSpan payload) {
  if (!stream->open) return;
  constexpr size_t kMaxOther = 2u << 20;  // sound and private data are small
  const bool fits = stream == &streams_[kVideo] || stream->frame.bytes.size() + payload.size() <= kMaxOther;
  if (fits && stream->frame.bytes.Append(payload)) return;
  stream->open = false;
  stream->frame.bytes.Clear();
}

AssembledFrame* FrameAssembler::Take(ElementaryStream* stream) {
  stream->open = false;
  return taken_ = &stream->frame;
}

AssembledFrame* FrameAssembler::TakeOldest() {
  ElementaryStream* oldest = nullptr;
  for (ElementaryStream& stream : streams_) {
    if (!stream.frame.bytes.empty() && (!oldest || stream.place < oldest->place)) oldest = &stream;
  }
  return oldest ? Take(oldest) : nullptr;
}

void FrameAssembler::Release() {
  if (taken_) taken_->bytes.Clear();
  taken_ = nullptr;
}

void FrameAssembler::DropFrames() {
  for (ElementaryStream& stream : streams_) {
    stream.open = false;
    stream.frame.bytes.Clear();
  }
}

}  // namespace tessel
