// The index of MP4 files. It is read from the movie box when a file is opened.
#pragma once

#include "format/mp4_boxes.h"
#include "source/index/index_source.h"

namespace tessel {

class CISOSource final : public IIndexSource {
  ResultCode GetFileInfo() override;
  bool BuildKeyFrameList(const Mp4Track& track);  // returns false if the last picture is missing
};

}  // namespace tessel
