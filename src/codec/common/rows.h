// Copies rows of a plane, and whole pictures.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "codec/common/video_dec.h"

namespace tessel {

inline void CopyRows(uint8_t* to, ptrdiff_t to_step, const uint8_t* from, ptrdiff_t from_step, ptrdiff_t width,
                     int rows) {
  // A single long memcpy is faster, because it can avoid reading the memory that it overwrites.
  if (rows > 1 && to_step == width && from_step == width) {
    width *= rows;
    rows = 1;
  }
  for (int y = 0; y < rows; ++y) std::memcpy(to + y * to_step, from + y * from_step, static_cast<size_t>(width));
}

// Copies a 4:2:0 picture. The row steps and the size are those of luma.
inline void CopyPicture(const PicturePlanes& to, ptrdiff_t to_step, const PicturePlanes& from, ptrdiff_t from_step,
                        int width, int height) {
  CopyRows(to.y, to_step, from.y, from_step, width, height);
  CopyRows(to.cb, to_step / 2, from.cb, from_step / 2, width / 2, height / 2);
  CopyRows(to.cr, to_step / 2, from.cr, from_step / 2, width / 2, height / 2);
}

// Fills the borders above and below a plane with copies of its first and last rows, including their side borders.
inline void PadTopAndBottom(uint8_t* first, ptrdiff_t step, int rows, int border_rows) {
  uint8_t* const last = first + (rows - 1) * step;
  CopyRows(first - border_rows * step, step, first, 0, step, border_rows);
  CopyRows(last + step, step, last, 0, step, border_rows);
}

}  // namespace tessel
