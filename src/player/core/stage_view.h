#pragma once

#include <cstdint>

#include "display/stage_mode.h"
#include "foundation/geometry/rect.h"

// How the root movie wants its pictures to reach the window.
enum class WindowMode { kPlain = 0, kDirectBlit = 3, kGpu = 4 };

// How the movie that is played wants its stage to be shown. Made anew for each.
struct StageView {
    bool showsActualSize() const { return stageMode.scale == StageMode::kNoScale && zoomRectangle.isEmpty(); }

    StageMode stageMode;  // the movie's own, also while the user has zoomed in
    Rect zoomRectangle;   // twips: the part of the stage that is shown; empty: all
    Rect fullScreenSourceRect;
    bool showMenu = true;
    int32_t colorCorrection = 0;  // to the screen's colours: 0 as by default, 1 on, 2 off
    WindowMode windowMode = WindowMode::kPlain;
};
