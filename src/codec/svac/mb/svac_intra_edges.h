// Collects the neighbouring samples from which an intra block is predicted.
#pragma once

#include "codec/svac/mb/svac_intra_modes.h"

namespace tessel {

// The samples in the layout that SvacIntraPredictor expects. Those of a missing neighbour are undefined, because no
// valid mode reads them.
struct SvacIntraEdges {
  uint8_t top[20];
  uint8_t left[20];
};

// Fill in the edges of a block. All earlier blocks must be finished.
void SVACDEC_IntraNeighbours4x4(const SvacDecoder& d, SvacBlockPlace place, SvacIntraEdges& edges);
void SVACDEC_IntraNeighbours8x8(const SvacDecoder& d, SvacBlockPlace place, SvacIntraEdges& edges);
void SVACDEC_IntraNeighboursChroma(const SvacDecoder& d, SvacIntraEdges& edges);

}  // namespace tessel
