// Pulls decoded pictures out of a player's chain on the caller's thread, for seeks and steps. The caller holds both
// turns. What was read ahead stays in the stages, where the pump finds it.
#pragma once

#include "core/module/decoder_module.h"
#include "core/module/source_module.h"
#include "core/module/splitter_module.h"

namespace tessel {

class FrameReader {
 public:
  FrameReader(CSource& source, CSplitter& splitter, CDecoder& decoder, bool mp4);
  ~FrameReader();  // tells the source how far it was read
  FrameReader(const FrameReader&) = delete;
  FrameReader& operator=(const FrameReader&) = delete;

  // The next picture in display order; its bytes are valid until the next call. TQ_ERR_END_OF_DATA at the end.
  ResultCode Next(DecodedUnit* picture);

 private:
  ResultCode NextFrame(ParsedFrame* frame);

  const std::shared_ptr<ISource> source_;
  CSplitter& splitter_;
  CDecoder& decoder_;
  const bool mp4_;
  bool first_ = true;      // MP4: the splitter still has to jump
  bool more_ = false;      // the decoder may hold a further picture
  bool flushing_ = false;  // the file has ended, the splitter gives up its last frame
  bool ended_ = false;     // no further frame will come
  SourceFetchRequest window_;
  uint32_t consumed_ = 0;  // of the window
};

}  // namespace tessel
