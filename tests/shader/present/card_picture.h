#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "display/display_list.h"
#include "display/drawing/render_context.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/rendering.h"
#include "shader/present/gpu_surface.h"

// Mesa's renderer on the processor stands in for a graphics card.
inline const std::shared_ptr<GlContext>& testCard() {
    static const std::shared_ptr<GlContext> context = GlContext::make(16, 16, true);
    return context;
}

inline int farthestChannel(uint32_t a, uint32_t b) {
    int distance = 0;
    for (int shift = 0; shift < 32; shift += 8)
        distance = std::max(distance, std::abs(int(a >> shift & 255) - int(b >> shift & 255)));
    return distance;
}

// Draws what a player shows once more, by the card: it must look the same.
inline void expectSameOnCard(Player& player) {
    constexpr int kTolerance = 3;  // levels: where a few layers meet, software cuts off more than once
    constexpr uint32_t kColors = 0xFFFFFF;
    if (player.playback.badContent || !player.rendering.presentationSurface) return;
    RasterTarget& shown = *player.rendering.presentationSurface;
    const int width = shown.width(), height = shown.height();
    ASSERT_TRUE(testCard());
    GpuBlendWindowSurface card(width, height, player, {testCard(), [] { return WindowPlace(); }});
    ASSERT_TRUE(card.allocate());
    DisplayList& list = player.displayList;
    Rect middle = list.renderContext->bounds;
    middle.inset(std::min(middle.width(), middle.height()) / 3);
    for (RasterTarget* surface : {&shown, static_cast<RasterTarget*>(&card)}) {
        list.setSurface(surface);
        list.updateScreen();
        list.invalidateRect(middle);  // a part once more, which leaves the rest alone
        list.updateScreen();
    }
    std::vector<uint32_t> pixels(size_t(width) * height);
    ASSERT_TRUE(card.readPixels({0, width, 0, height}, reinterpret_cast<uint8_t*>(pixels.data()), width * 4));
    for (int i = 0, differing = 0; i < width * height; ++i) {
        const int x = i % width, y = i / width;
        const uint32_t color =
            reinterpret_cast<uint32_t*>(shown.pixels() + ptrdiff_t{y} * shown.rowBytes())[x] & kColors;
        if (farthestChannel(color, pixels[size_t(i)] & kColors) <= kTolerance || differing++) continue;
        ADD_FAILURE() << "(" << x << ", " << y << ") is " << std::hex << color << ", on the card "
                      << pixels[size_t(i)];
    }
    list.setSurface(&shown);
    list.renderContext->clearDirty();
    list.freeDirtyRects();
}
