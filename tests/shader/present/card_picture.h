#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "display/display_list.h"
#include "player/core/player.h"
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

// Draws what a player shows once more, by the card: it must look the same, but where shapes meet. There what
// lies below may shine through, because the card smooths each by itself.
inline void expectSameOnCard(Player& player) {
    constexpr int kTolerance = 2;  // levels
    constexpr uint32_t kColors = 0xFFFFFF;
    if (player.badContent || !player.presentationSurface) return;
    RasterTarget& shown = *player.presentationSurface;
    const int width = shown.width(), height = shown.height();
    ASSERT_TRUE(testCard());
    GpuBlendWindowSurface card(width, height, player, {testCard(), [] { return WindowPlace(); }});
    ASSERT_TRUE(card.allocate());
    DisplayList& list = player.displayList;
    list.setSurface(&card);
    list.updateScreen();
    Rect middle = list.renderContext->bounds;
    middle.inset(std::min(middle.width(), middle.height()) / 3);
    list.invalidateRect(middle);  // a part once more, which leaves the rest alone
    list.updateScreen();
    std::vector<uint32_t> pixels(size_t(width) * height);
    ASSERT_TRUE(card.readPixels({0, width, 0, height}, reinterpret_cast<uint8_t*>(pixels.data()), width * 4));
    auto expected = [&](int x, int y) {
        x = std::clamp(x, 0, width - 1), y = std::clamp(y, 0, height - 1);
        return reinterpret_cast<uint32_t*>(shown.pixels() + ptrdiff_t{y} * shown.rowBytes())[x] & kColors;
    };
    int differing = 0;
    for (int i = 0; i < width * height; ++i) {
        const int x = i % width, y = i / width;
        const uint32_t color = expected(x, y);
        const int distance = farthestChannel(color, pixels[size_t(i)] & kColors);
        if (distance <= kTolerance) continue;
        const bool isRim =
            std::max({farthestChannel(color, expected(x - 1, y)), farthestChannel(color, expected(x + 1, y)),
                      farthestChannel(color, expected(x, y - 1)),
                      farthestChannel(color, expected(x, y + 1))}) > kTolerance;
        if (isRim || differing++) continue;
        ADD_FAILURE() << "(" << x << ", " << y << ") is " << std::hex << color << ", on the card "
                      << pixels[size_t(i)];
    }
    list.setSurface(&shown);
    list.renderContext->clearDirty();
    list.freeDirtyRects();
}
