// What the indexes of program and transport streams share. The reader that the splitter has too finds the pictures;
// here they are typed, dated and counted.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "format/frame_probe.h"
#include "format/mpeg2/demuxer.h"
#include "source/index/index_source.h"

namespace tessel {

class Mpeg2Source : public IIndexSource {
 protected:
  ResultCode GetFileInfo() override;

  // What the container tells of a picture's type. Empty: the picture's first bytes tell.
  virtual std::optional<IndexedPicture::Access> ToldAccess(const PsTsOutputRecord& picture) = 0;
  std::optional<IndexedPicture::Access> ClassifyFrame(const PsTsOutputRecord& picture);
  std::optional<IndexedPicture::Access> ClassifyBehindMap(const PsTsOutputRecord& picture);
  // False for the rest of one that was cut off at its beginning, say.
  bool IsPicture(const PsTsOutputRecord& picture);
  const PsTsProgramRecord& Program() const { return demuxer_->program; }

 private:
  struct Picture {
    PsTsPlace place;
    IndexedPicture::Access access = IndexedPicture::kNoAccess;
    uint32_t stamp = 0;              // 45 kHz
    std::optional<uint32_t> number;  // the recorder's
    _TQ_SYSTEM_TIME_ date{};
  };

  void IndexScan() override;
  bool ReadLastGroup(const CKeyFrameList& list) override;
  bool FindKeyFrame(uint64_t from);  // becomes first_
  void FindLastFrame();
  void DescribeAudio();
  CKeyFrameList ReadToEnd();  // Also notes where the pictures end.

  void Restart();
  bool NextPicture(Picture* picture);  // false at the end of the file
  bool Take(const PsTsOutputRecord& record, Picture* picture);
  void Date(const _TQ_SYSTEM_TIME_& told, Picture* picture);

  std::unique_ptr<PsTsDemuxContext> demuxer_;
  CodecId sound_codec_ = kCodecNone;  // none: no sound was seen
  StreamProbe stream_probe_;
  uint32_t reference_frames_ = UINT32_MAX;  // The largest number until a parameter set tells one.
  FrameProbeInfo previous_;                 // The last picture that was not a second field.
  std::optional<uint64_t> entered_;         // Where the packet of the last key frame begins.
  bool started_ = false;                    // An intra picture has come. Pictures before it don't count.
  Picture dated_;                           // The last picture that came with a date.

  Picture first_;  // the first key frame
};

}  // namespace tessel
