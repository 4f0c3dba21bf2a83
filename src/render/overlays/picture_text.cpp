#include "render/overlays/picture_text.h"

#include <cstring>
#include <new>
#include <utility>

#include "picture/text_overlay.h"

namespace tessel {

void PictureText::BeginPicture(std::shared_ptr<const KAVRA_TEXT> lines) {
  lines_ = std::move(lines);
  written_ = false;
}

PictureMemory PictureText::Write(const FrameNode& frame, bool on) try {
  written_ = on;
  if (!on || frame.record.kind != kKindPicture) return nullptr;
  PictureMemory copy = copies_.Take(frame.size());
  if (!copy) return nullptr;
  std::memcpy(copy.get(), frame.record.storage.get(), frame.size());
  TextOverlay_Draw(copy.get(), frame.record.width, frame.record.height, *lines_);
  return copy;
} catch (const std::bad_alloc&) {
  return nullptr;
}

}  // namespace tessel
