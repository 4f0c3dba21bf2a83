#include "render/overlays/picture_text.h"

#include <new>
#include <utility>

#include "picture/text_overlay.h"

namespace tessel {

void PictureText::BeginPicture(std::shared_ptr<const PrivateInfoRecord::Text> lines) {
  lines_ = std::move(lines);
  written_ = false;
}

uint8_t* PictureText::Write(const FrameNode& frame, bool on) try {
  written_ = on;
  if (!on || frame.record.kind != kKindPicture || !copies_[0].Assign({frame.uncovered(), frame.size()})) return nullptr;
  TextOverlay_Draw(copies_[0].data(), frame.record.width, frame.record.height, *lines_);
  std::swap(copies_[0], copies_[1]);
  return copies_[1].data();
} catch (const std::bad_alloc&) {
  return nullptr;
}

}  // namespace tessel
