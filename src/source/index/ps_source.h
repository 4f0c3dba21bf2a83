// The index of MPEG-2 program streams. In those of recorders the place of a picture tells what it is: it is read only
// after a map, and none needs a key.
#pragma once

#include "source/index/mpeg2_source.h"

namespace tessel {

class CMPEG2PSSource final : public Mpeg2Source {
  std::optional<IndexedPicture::Access> ToldAccess(const PsTsOutputRecord& picture) override;
};

}  // namespace tessel
