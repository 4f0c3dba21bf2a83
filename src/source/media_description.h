// What a media header alone says of its stream or file.
#pragma once

#include "base/media/media_info.h"
#include "format/media_header.h"

namespace tessel {

_TQ_MEDIA_INFO_ DescribeHeader(const MediaHeader& header);

}  // namespace tessel
