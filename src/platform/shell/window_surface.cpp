/*
 * Copies the software renderer's picture to the player's window. Finished rectangles go out one by
 * one through blitRect(), unless a part of the stage fills the screen; then present() scales the
 * whole picture and paints the bars beside it. Both go through draw(), which matches colors if the
 * movie wants it.
 */
#include "platform/shell/window_surface.h"

#include <cmath>

#include "display/display_list.h"
#include "platform/shell/standalone_player.h"
#include "player/core/stage_view.h"

// The smaller scale wins. 400 by 300 on 1920 by 1080 has scales 4.8 and 3.6, so the picture is
// 1440 wide and starts at 240, between two bars of 240. Width and height must not be zero.
FittedPicture fitPicture(int width, int height, int screenWidth, int screenHeight) {
    const float sx = float(screenWidth) / width, sy = float(screenHeight) / height;
    if (sy > sx) {
        const int h = static_cast<int>(std::lrint(height * sx)), top = (screenHeight - h) / 2;
        // The second bar is what remains, so it takes the odd pixel.
        return {{0, top, screenWidth, h},
                {{0, 0, screenWidth, top}, {0, top + h, screenWidth, screenHeight - top - h}}};
    }
    const int w = static_cast<int>(std::lrint(width * sy)), left = (screenWidth - w) / 2;
    return {{left, 0, w, screenHeight},
            {{0, 0, left, screenHeight}, {left + w, 0, screenWidth - left - w, screenHeight}}};
}

host::Pixels WindowSurface::picture() const {
    return {reinterpret_cast<uint32_t*>(pixels()), width(), height(), rowBytes(), false};
}

bool matchesColors(const StandalonePlayer& player) {
    constexpr int32_t kMatchColors = 1;
    return player.stageView.colorCorrection == kMatchColors;
}

void WindowSurface::draw(host::Box source, host::Box target) {
    const bool wanted = matchesColors(player_);
    // Asked once for each surface: if no matcher can be made, later draws go out unmatched without
    // trying again.
    if (wanted && !std::exchange(colorsAsked_, true))
        colors_ = ColorMatcher::make(host::displayProfile(player_.window()));
    if (!wanted || !colors_) return host::draw(player_.window(), picture(), source, target);
    // The matched pixels begin at the corner of `source`, so they are read from 0, 0.
    host::draw(player_.window(), colors_->match(picture(), source), {0, 0, source.w, source.h}, target);
}

void WindowSurface::blitRect(int x, int y, int width, int height) {
    if (!player_.window() || player_.showsPartFullScreen()) return;
    const host::Box box{x, y, width, height};
    draw(box, box);
}

void WindowSurface::present() {
    if (!player_.window() || !player_.showsPartFullScreen()) return;
    const host::Box screen = player_.picture();
    const FittedPicture fit = fitPicture(width(), height(), screen.w, screen.h);
    draw({0, 0, width(), height()}, fit.place);
    for (const host::Box& bar : fit.bars) {
        // The mask keeps the color's lower 24 bits.
        host::fill(player_.window(), bar, player_.displayList.backgroundColor & 0xFFFFFF);
    }
}
