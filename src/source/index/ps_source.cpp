#include "source/index/ps_source.h"

#include "format/picture_layer.h"

namespace tessel {

std::optional<IndexedPicture::Access> CMPEG2PSSource::ToldAccess(const PsTsOutputRecord& picture) {
  const bool is_stamped = picture.extra && picture.extra->program.has_time;
  if (is_stamped && picture.place.behind_map && picture.scrambling == 0) return ClassifyBehindMap(picture);
  if (!is_stamped && (!picture.extra || picture.scrambling == 0)) return std::nullopt;
  if (picture.place.behind_map && picture.priority) return IndexedPicture::kKeyFrame;
  const bool layered = picture.extra->track.p_seek_points;
  const bool needs_only_key_frame = layered && LayerOf(picture.bytes.bytes()) == kLayerNeeded;
  return needs_only_key_frame ? IndexedPicture::kSeekPoint : IndexedPicture::kNoAccess;
}

}  // namespace tessel
