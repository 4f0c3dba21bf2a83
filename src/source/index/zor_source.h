// The index of files in Tessel's own format. The reader that the splitter has too finds the pictures.
#pragma once

#include "format/own_parser.h"
#include "source/index/index_source.h"

namespace tessel {

class CZorSource final : public IIndexSource {
  ResultCode GetFileInfo() override;
  void IndexScan() override;

  // Reads to the end of the file and notes where the pictures end. The splitter drops pictures that may refer to lost
  // ones, and the index leaves them out; `counts_all` counts them too, where only the last picture is looked for.
  CKeyFrameList ReadToEnd(bool counts_all);
  void Restart();                         // the file's bytes go on somewhere else
  bool NextPicture(ZorPayload* picture);  // false at the end of the file
  uint64_t OffsetOf(const ZorPayload& picture) const { return file_.Position() - picture.group_size; }  // its group's

  ZorParseContext parser_;
  PictureMarks first_;  // the first key frame's
  bool has_audio_ = false;
};

}  // namespace tessel
