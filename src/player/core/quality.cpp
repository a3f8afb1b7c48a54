#include <algorithm>
#include <cmath>

#include "display/display_object.h"
#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "player/calls/events.h"
#include "player/calls/ork1.h"
#include "player/calls/storage.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "vm1/object/ork1_object.h"

namespace {

struct Quality {
    const char* name;
    uint8_t level;
    bool automatic, best;
};
constexpr Quality kQualities[] = {{"LOW", 0, false, false},       {"MEDIUM", 1, false, false},
                                  {"HIGH", 2, false, false},      {"AUTOLOW", 0, true, false},
                                  {"AUTOMEDIUM", 1, true, false}, {"AUTOHIGH", 2, true, false},
                                  {"BEST", 2, false, true}};

Rect times(const Rect& r, int32_t factor) {
    if (r.isEmpty()) return r;
    auto product = [&](int32_t side) { return saturateToInt32(int64_t{side} * factor); };
    return Rect{product(r.xmin), product(r.xmax), product(r.ymin), product(r.ymax)};
}

}  // namespace

void Player::setQuality(const char* name) {
    for (const Quality& q : kQualities) {
        if (!equalsNoCase(q.name, name)) continue;
        quality = q.level;
        automaticQuality = q.automatic;
        bestQuality = q.best;
        qualityTrend = 0;
        return recalcLayout();
    }
}

const char* Player::qualityName() const {
    return quality == 2 && bestQuality ? "BEST" : kQualities[quality].name;
}

// `stepTime`: milliseconds that the last frame took.
void Player::adjustQuality(double stepTime) {
    constexpr int kSlowSteps = 10, kFastSteps = 30;
    if (!automaticQuality) return;
    const double period = rootMovie->framePeriod;
    if (stepTime > period) {
        qualityTrend = std::min(qualityTrend, 0) - 1;
    } else if (stepTime < period / 2) {
        qualityTrend = std::max(qualityTrend, 0) + 1;
    } else {
        qualityTrend = 0;
    }
    if (qualityTrend > -kSlowSteps && qualityTrend < kFastSteps) return;
    const int32_t wanted = qualityTrend < 0 ? 0 : 2;
    qualityTrend = 0;
    if (quality == wanted) return;
    quality = wanted;
    recalcLayout();
}

void Player::recalcLayout() {
    if (closing) return;
    const bool smoothing = version8RulesApply();
    displayList.bitmapSmoothingOff = smoothing && quality == 0;
    displayList.bestBitmapSmoothing = smoothing && bestQuality;

    const Rect window = windowRect();
    Rect frame = zoomRectangle.isEmpty() ? rootMovie->frameRect : zoomRectangle;
    if (showsPartFullScreen()) frame = times(fullScreenSourceRect, kTwipsPerPixel);
    if (frame.isEmpty()) frame = times(window, kTwipsPerPixel);
    Matrix before, after;
    if (drag.object) displayList.stageRoot->concatenatedMatrix(&before, false);
    if (!frame.isEmpty()) displayList.layoutStage(frame, window, quality, stageMode);
    if (drag.object && before.invert(&before)) {
        // The place where the mouse holds the clip moves with the stage, or the clip would jump.
        displayList.stageRoot->concatenatedMatrix(&after, false);
        before.transformPoint(drag.lastMouse, &drag.lastMouse);
        after.transformPoint(drag.lastMouse, &drag.lastMouse);
    }
    storage_calls::placePanel(*this);
    notifyStageResize();
}

void Player::setStageMode(StageMode mode) {
    if (mode == stageMode) return;
    stageMode = mode;
    recalcLayout();
}

void Player::setShowMenu(bool shows) {
    if (shows == showMenu) return;
    showMenu = shows;
    handleFSCommand("FSCommand:showmenu", shows ? "true" : "false");
}

bool Player::requestFullScreen(bool on) {
    if (on && globals->config.fullScreenDisable) return false;
    handleFSCommand("FSCommand:fullscreen", on ? "true" : "false");
    return true;
}

bool Player::showsPartFullScreen() const {
    constexpr int32_t kNewest = 10;
    const Rect& part = fullScreenSourceRect;
    return isFullScreen() && part.width() > 0 && part.height() > 0 &&
           isBitmapSizeAllowed(part.width(), part.height(), kNewest);
}

void Player::notifyStageResize() {
    const bool ownSize = stageMode.scale == StageMode::kNoScale && !windowRect().isEmpty();
    const Rect size = ownSize ? windowRect() : rootMovie->frameRect;
    const int32_t unit = ownSize ? 1 : kTwipsPerPixel;
    const int32_t width = size.width() / unit, height = size.height() / unit;
    if (width == stageWidth && height == stageHeight) return;
    stageWidth = width;
    stageHeight = height;
    ork1_calls::broadcast(*this, "Stage", "onResize");
    event_calls::stageResized(*this);
}

Point Player::stagePoint(Point pixels) const {
    Matrix toPixels, toStage;
    displayList.pixelMatrix(&toPixels);
    Point point;
    if (toPixels.invert(&toStage)) toStage.transformPoint(pixels, &point);
    return point;
}

void Player::zoomRect(int32_t factor, const Point* centre) {
    constexpr double kSmallest = 16 * kTwipsPerPixel, kLargest = 1 << 24;
    const Rect frame = rootMovie->frameRect;
    if (closing || frame.isEmpty()) return;
    Rect shown = zoomRectangle.isEmpty() ? frame : zoomRectangle;
    if (stageMode.scale == StageMode::kNoScale && !windowRect().isEmpty()) {
        // What the window shows at 100 %.
        Point topLeft = stagePoint({0, 0}),
              bottomRight = stagePoint({windowRect().width(), windowRect().height()});
        shown = Rect{topLeft.x, bottomRight.x, topLeft.y, bottomRight.y};
        stageMode.scale = StageMode::kShowAll;
    }
    Point middle{(shown.xmin + shown.xmax) / 2, (shown.ymin + shown.ymax) / 2};
    if (centre) middle = stagePoint(*centre);
    auto half = [&](int32_t side) {
        return static_cast<int32_t>(std::clamp(side * (factor / 65536.0), kSmallest, kLargest) / 2);
    };
    const int32_t w = half(shown.width()), h = half(shown.height());
    zoomRectangle = Rect{middle.x - w, middle.x + w, middle.y - h, middle.y + h};
    recalcLayout();
}

void Player::showAll() {
    if (closing) return;
    zoomRectangle.setEmpty();
    if (stageMode.scale == StageMode::kNoScale) stageMode.scale = StageMode::kShowAll;
    recalcLayout();
}

void Player::showActualSize() {
    if (closing) return;
    zoomRectangle.setEmpty();
    stageMode.scale = StageMode::kNoScale;
    recalcLayout();
}

void Player::setDisplayListDirty(int32_t mode) {
    if (mode == redrawRegionMode) return;
    redrawRegionMode = mode;
    displayList.invalidateAll();
}

bool Player::isBitmapSizeAllowed(int32_t width, int32_t height, int32_t version) const {
    if (width < 0 || height < 0) return false;
    if (version < 10) return width <= 2880 && height <= 2880;
    return width <= 8191 && height <= 8191 && int64_t{4} * width * height <= 0x3FFFFFF;
}
