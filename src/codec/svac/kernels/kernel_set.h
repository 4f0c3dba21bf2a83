// Fills a table with all kernels, compiled for the instructions that the including source file has selected.
#pragma once

#include "codec/svac/kernels/edge_filters.h"
#include "codec/svac/kernels/interpolation.h"
#include "codec/svac/kernels/intra_prediction.h"
#include "codec/svac/kernels/transforms.h"

namespace tessel {
namespace {

inline SvacKernelTable KernelSet() {
  SvacKernelTable table;
  InstallInterpolation(table);
  InstallIntraPrediction(table);
  InstallTransforms(table);
  InstallEdgeFilters(table);
  return table;
}

}  // namespace
}  // namespace tessel
