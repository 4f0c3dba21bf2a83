// Draws the analysis data over the video in a window.
#pragma once

#include "render/overlays/analysis_state.h"
#include "render/overlays/canvas.h"
#include "render/stream_overlays.h"

struct _cairo;  // the drawing context, a cairo_t

namespace tessel {

// Draws the sections of the state, which must not be empty. `built_in` is false if the application draws the analysis
// data itself. Only measured and numbered boxes are then drawn here.
void DrawScreenOverlays(const AnalysisState& state, const OverlaySwitches& switches, bool built_in, const View& view,
                        _cairo* context);

}  // namespace tessel
