// The index of files in Tessel's own format.
#pragma once

#include "source/index/index_source.h"
#include "source/own_groups.h"

namespace tessel {

class CZorSource final : public IIndexSource {
  // A group of pictures that belong together: one, or with codec 1 a P picture and its B pictures.
  struct Group : ZorGroupHeader {
    uint64_t offset = 0;     // in the file
    uint32_t unit_size = 0;  // with its first block
    uint32_t width = 0;
    uint32_t height = 0;
  };

  ResultCode Describe() override;
  void ListKeyFrames() override;
  bool NextPictures(Group* group);  // false at the end of the file
  size_t ReadGroup(ByteSpan bytes, Group* group) const;
  void ResolveSize(Group* group) const;
  uint64_t TimeOf(const Group& group) const;
  void Extend(const Group& group);

  Group first_;  // the first key frame's
};

}  // namespace tessel
