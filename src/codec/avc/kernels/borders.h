// Fills the borders of a picture, one macroblock row at a time.
#pragma once

#include "codec/avc/kernels/avc_dsp.h"
#include "codec/common/borders.h"

namespace tessel {
namespace {

using namespace lanes;

template <int Unit, int Rows>
void PadSidesOfRows(uint8_t* row, int width, ptrdiff_t step) {
  PadSides<Unit, kAvcBorderBytes>(row, width, step, Rows);
}

// Fills `Rows` rows with copies of the one at row + Source * step.
template <int Rows, int Source>
void PadRows(uint8_t* row, int width, ptrdiff_t step) {
  for (int y = 0; y < Rows; ++y) std::memcpy(row + y * step, row + Source * step, static_cast<size_t>(width));
}

}  // namespace
}  // namespace tessel
