// The index of files in Tessel's own format.
#pragma once

#include "source/group_limits.h"
#include "source/index/index_source.h"

namespace tessel {

class CZorSource final : public IIndexSource {
  struct Group {
    ZorGroupHeader header;
    ZorPictureSize picture;
    uint64_t offset = 0;     // in the file
    uint32_t size = 0;       // with all its blocks
    uint32_t unit_size = 0;  // with the first one
  };

  ResultCode GetFileInfo() override;
  void IndexScan() override;
  bool ReadFirstGroup();
  CKeyFrameList ReadToEnd();          // and notes where the pictures end
  bool NextVideoGroup(Group* group);  // false at the end of the file
  GroupState ParseGroup(ByteSpan bytes, Group* group) const;

  Group first_;  // the first key frame's
  bool has_audio_ = false;
};

}  // namespace tessel
