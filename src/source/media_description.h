// What a media header alone says of its stream or file.
#pragma once

#include "core/media/media_header.h"
#include "core/media/media_info.h"

namespace tessel {

_TQ_MEDIA_INFO_ DescribeHeader(const MediaHeader& header);

}  // namespace tessel
