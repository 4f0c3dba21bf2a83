// The index of files in Tessel's own format. The reader that the splitter has too finds the pictures.
#pragma once

#include "format/own_parser.h"
#include "source/index/index_source.h"

namespace tessel {

class CZorSource final : public IIndexSource {
  ResultCode GetFileInfo() override;
  void IndexScan() override;

  CKeyFrameList ReadToEnd();  // and notes where the pictures end

  void Restart(bool counts_all);          // the file's bytes go on somewhere else
  bool NextPicture(ZorPayload* picture);  // false at the end of the file
  bool IsPlayed(ZorPayload* picture);
  uint64_t OffsetOf(const ZorPayload& picture) const { return file_.Position() - picture.group_size; }  // its group's

  ZorParseContext parser_;
  PictureMarks first_;  // the first key frame's
  bool has_audio_ = false;
  bool lost_ = true;         // pictures don't count before the next intra picture,
  bool counts_all_ = false;  // unless the last one is looked for
};

}  // namespace tessel
