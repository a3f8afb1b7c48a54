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

// Draws what a player shows once more, by the card: it must look the same.
inline void expectSameOnCard(Player& player) {
    constexpr int kTolerance = 2;  // levels
    constexpr uint32_t kColors = 0xFFFFFF;
    RasterTarget& shown = *player.presentationSurface;
    const int width = shown.width(), height = shown.height();
    ASSERT_TRUE(testCard());
    GpuBlendWindowSurface card(width, height, player, {testCard(), [] { return WindowPlace(); }});
    ASSERT_TRUE(card.allocate());
    DisplayList& list = player.displayList;
    list.setSurface(&card);
    list.updateScreen();
    std::vector<uint32_t> pixels(size_t(width) * height);
    ASSERT_TRUE(card.readPixels({0, width, 0, height}, reinterpret_cast<uint8_t*>(pixels.data()), width * 4));
    int differing = 0;
    for (int i = 0; i < width * height; ++i) {
        const uint32_t expected =
            reinterpret_cast<uint32_t*>(shown.pixels() + ptrdiff_t{i / width} * shown.rowBytes())[i % width];
        if (farthestChannel(expected & kColors, pixels[size_t(i)] & kColors) <= kTolerance) continue;
        if (!differing++) {
            ADD_FAILURE() << "(" << i % width << ", " << i / width << ") is " << std::hex << expected
                          << ", on the card " << pixels[size_t(i)];
        }
    }
    EXPECT_EQ(differing, 0);
    list.setSurface(&shown);
    list.renderContext->clearDirty();
    list.freeDirtyRects();
}
