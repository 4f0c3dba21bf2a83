#include "siblings/pixmend/pixmend.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "picture/image_utils.h"
#include "picture/line_clip.h"
#include "platform/glyphs.h"

namespace tessel {
namespace {

constexpr int32_t kWidestLine = 64;
constexpr int kFullInk = 255;

bool CanDraw(const PixmendPicture* picture, const PixmendColour& colour) {
  return picture && picture->data && picture->size >= Yv12Layout(picture->width, picture->height).size &&
         colour.opacity >= 0 && colour.opacity <= 1;
}

class Pen {
 public:
  Pen(const PixmendPicture& picture, const PixmendColour& colour)
      : picture_(picture), layout_(picture.width, picture.height), opacity_(colour.opacity) {
    const PictureColours& colours = picture.colours;
    const LumaWeights weights = LumaWeightsOf(colours.matrix);
    const double luma = weights.red * colour.red + weights.Green() * colour.green + weights.blue * colour.blue;
    const auto sample = [](int zero, int span, double value) {
      return std::min(zero + static_cast<int>(std::lround(span * value / 255)), 255);
    };
    y_ = sample(colours.Black(), colours.LumaSpan(), luma);
    cb_ = sample(128, colours.ChromaSpan(), (colour.blue - luma) / (2 - 2 * weights.blue));
    cr_ = sample(128, colours.ChromaSpan(), (colour.red - luma) / (2 - 2 * weights.red));
  }

  void Plot(int64_t x, int64_t y, int ink) const {
    const int64_t width = picture_.width, height = picture_.height;
    if (ink == 0 || x < 0 || y < 0 || x >= (width & ~1) || y >= (height & ~1)) return;
    const int weight = static_cast<int>(static_cast<float>(ink) * opacity_);
    const auto blend = [&](size_t at, int value) {
      uint8_t& sample = picture_.data[at];
      sample = static_cast<uint8_t>(sample + (value - sample) * weight / kFullInk);
    };
    const size_t chroma = y / 2 * (width / 2) + x / 2;
    blend(y * width + x, y_);
    blend(layout_.cr + chroma, cr_);
    blend(layout_.cb + chroma, cb_);
  }

  void Square(int64_t left, int64_t top, int side) const {
    for (int row = 0; row < side; ++row) {
      for (int column = 0; column < side; ++column) Plot(left + column, top + row, kFullInk);
    }
  }

  void Stamp(const Glyph& glyph, int64_t left, int64_t top) const {
    for (int row = 0; row < glyph.height; ++row) {
      for (int column = 0; column < glyph.width; ++column) {
        Plot(left + column, top + row, glyph.ink[row * glyph.stride + column]);
      }
    }
  }

 private:
  const PixmendPicture& picture_;
  const Yv12Layout layout_;
  const float opacity_;
  int y_, cb_, cr_;
};

}  // namespace
}  // namespace tessel

using namespace tessel;

int Pixmend_DrawLine(const PixmendLine* line, const PixmendPicture* picture) {
  if (!line || !CanDraw(picture, line->colour) || line->width < 1 || line->width > kWidestLine) return 0;
  Pixel from = {1.0 * line->x1, 1.0 * line->y1}, to = {1.0 * line->x2, 1.0 * line->y2};
  if (!ClipLine(&from, &to, picture->width, picture->height, line->width)) return 1;
  const Pen pen(*picture, line->colour);
  const double steps = std::ceil(std::max({std::abs(to.x - from.x), std::abs(to.y - from.y), 1.0}));
  for (double step = 0; step <= steps; ++step) {
    const auto edge = [&](double a, double b) { return std::lround(std::lerp(a, b, step / steps)) - line->width / 2; };
    pen.Square(edge(from.x, to.x), edge(from.y, to.y), line->width);
  }
  return 1;
}

int Pixmend_DrawText(const PixmendText* text, const PixmendPicture* picture) try {
  if (!text || !text->text || !CanDraw(picture, text->colour)) return 0;
  const Pen pen(*picture, text->colour);
  int64_t x = text->x, y = text->y;
  for (const char32_t code : DecodeGbk(text->text)) {
    if (code == '\n') {
      x = text->x;
      y += text->size;
      continue;
    }
    const auto glyph = GetGlyph(code, code < kFirstWideCharacter ? text->size / 2 : text->size, text->size);
    if (!glyph) return 0;
    pen.Stamp(*glyph, x, y);
    x += glyph->width;
  }
  return 1;
} catch (const std::bad_alloc&) {
  return 0;
}
