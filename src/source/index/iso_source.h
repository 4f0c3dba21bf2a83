// The index of MP4 files. Their movie box tells all of it when the file is opened.
#pragma once

#include "source/index/index_source.h"

namespace tessel {

class CISOSource final : public IIndexSource {
  ResultCode Describe() override;
  void ListKeyFrames() override {}
};

}  // namespace tessel
