// Reads an MP4 file frame by frame: pictures in the order in which they are decoded, and the sound between them at its
// time.
#pragma once

#include <optional>
#include <string>

#include "core/media/mp4_boxes.h"
#include "splitter/frame_buffer.h"
#include "splitter/mp4/elementary_form.h"

namespace tessel {

struct IsoFrameInfo {
  bool picture = false;
  uint32_t number = 0;              // in its track, from 0
  uint32_t stamp_ms = 0;            // since the first one of its track
  uint32_t container_stamp_ms = 0;  // the file's own time; the first frame counts as over
};

class IsoDemuxer {
 public:
  // TQ_ERR_END_OF_DATA when there is nothing to play.
  ResultCode Open(const std::string& path);
  bool IsOpen() const { return file_ != nullptr; }

  // Gives the next frame; an empty one when its sample holds nothing for a decoder. TQ_ERR_DECODE: the frame is lost,
  // the next call goes on behind it. TQ_ERR_END_OF_DATA behind the last one.
  ResultCode GetFrame(bool pictures_only, FrameBuffer* frame, IsoFrameInfo* info);
  // Goes on with this picture, and with the sound from its time on.
  void MoveTo(uint32_t picture);

  const Mp4Format* Pictures() const { return video_ ? &video_->track->format : nullptr; }  // null: none to play
  const Mp4Format* Sound() const { return audio_ ? &audio_->track->format : nullptr; }
  float FrameRate() const;  // 0: unknown

 private:
  struct Track {
    Track(const Mp4Track* track, uint64_t file_size);

    const Mp4Sample* Next();  // null behind the last one
    void MoveTo(uint32_t sample) { ahead.reset(), next = sample; }
    void Pass() { MoveTo(next + 1); }
    uint64_t StampMs(const Mp4Sample& sample) const { return ToMs(sample, -int64_t{first.show_offset}); }
    uint64_t ToMs(const Mp4Sample& sample, int64_t shift) const;

    const Mp4Track* track;
    uint32_t sample_count;
    Mp4SampleReader reader;
    ElementaryForm form;
    Mp4Sample first;
    uint32_t next = 0;
    std::optional<Mp4Sample> ahead;  // sample `next`, once it was looked up
  };

  ResultCode Load(const std::string& path);
  bool SoundIsNext();
  bool Append(const Mp4Sample& sample, const ElementaryForm& form, FrameBuffer* frame);

  FileHandle file_;
  uint64_t file_size_ = 0;
  Mp4Movie movie_;
  std::optional<Track> video_, audio_;

  std::unique_ptr<uint8_t[]> sample_;
  uint32_t sample_capacity_ = 0;
};

}  // namespace tessel
