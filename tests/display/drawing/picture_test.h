#pragma once

#include <cstdlib>
#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "player/core/rendering.h"
#include "player/core/stage_view.h"
#include "raster/raster_target.h"
#include "tests/player/core/test_player.h"
#include "tests/shader/present/card_picture.h"

// A player whose window is a picture in memory.
class PicturePlayer : public TestPlayer {
  public:
    using TestPlayer::TestPlayer;

    Rect windowRect() const override { return window; }
    RasterTarget* choosePresentationSurface(int32_t width, int32_t height) override {
        class Surface final : public SoftwareSurface {
          public:
            Surface(PicturePlayer& player, int32_t width, int32_t height)
                : SoftwareSurface(width, height, kPixels32), player_(player) {}
            void blitRect(int x, int y, int width, int height) override {
                player_.shown.push_back({x, x + width, y, y + height});
            }

          private:
            PicturePlayer& player_;
        };
        auto* surface = new Surface(*this, width, height);
        surface->allocate();
        return surface;
    }
    void resize(int32_t width, int32_t height) {
        releaseSurface();
        window = {0, width, 0, height};
        recalcLayout();
    }

    Rect window{0, 80, 0, 60};
    std::vector<Rect> shown;  // the rectangles that reached the window
};

// Plays movies and looks at their pictures. With ZINDO_TEST_CARD in the environment a graphics card draws
// each once more.
class PictureTest : public testing::Test {
  protected:
    // The movie's picture at a frame (from 0), in a window of its own size unless another one is given.
    void show(const std::string& source, int32_t width = 80, int32_t height = 60, StageMode stageMode = {}) {
        player->resize(width, height);
        player->show(source);
        player->stageView.stageMode = stageMode;
        player->recalcLayout();
        paint();
    }
    void paint() {
        player->shown.clear();
        player->updateWindow();
        if (isDrawnOnCard) expectSameOnCard(*player);
    }
    void goTo(int32_t frame) {
        player->rootMovie->gotoFrame(frame);
        paint();
    }

    uint32_t at(int x, int y) const {
        const RasterTarget& s = *player->rendering.presentationSurface;
        uint32_t pixel;
        std::memcpy(&pixel, s.pixels() + ptrdiff_t{y} * s.rowBytes() + x * 4, 4);
        return pixel & 0xFFFFFF;
    }

    // One letter for the pixel in the middle of each cell, rows from the top down.
    std::string cells(int size, const std::map<uint32_t, char>& letters) const {
        std::string text;
        const RasterTarget& s = *player->rendering.presentationSurface;
        for (int y = size / 2; y < s.height(); y += size) {
            for (int x = size / 2; x < s.width(); x += size) {
                const auto letter = letters.find(at(x, y));
                text += letter == letters.end() ? '?' : letter->second;
            }
            text += '\n';
        }
        return text;
    }

    bool isDrawnOnCard = std::getenv("ZINDO_TEST_CARD");
    PlayerGlobals globals;
    std::unique_ptr<PicturePlayer> player{new PicturePlayer(&globals)};
};
