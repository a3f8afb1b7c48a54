/*
 * Keeps three things in step: the render quality, the part of the stage on show and the window.
 * The setters and zoom methods store a choice in `rendering` or `stageView`, then call
 * recalcLayout(), which picks the visible frame, lays out the display list and ends in
 * notifyStageResize(). That one compares the stage size with the last one it reported, and tells
 * scripts only of a difference. Window points come back to stage coordinates through stagePoint(),
 * which depends on the layout in force at that moment.
 */
#include <algorithm>
#include <cmath>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/window_pixels.h"
#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "player/calls/events.h"
#include "player/calls/ork1.h"
#include "player/calls/storage.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/core/rendering.h"
#include "player/core/stage_view.h"
#include "player/movie/movie.h"
#include "security/asker.h"
#include "security/scoped_context.h"
#include "vm1/object/ork1_object.h"

namespace {

struct Quality {
    const char* name;
    uint8_t level;
    bool automatic, best;
};
// qualityName() uses a level as an index here, so the entries for levels 0, 1 and 2 without flags
// must stay first and in this order.
constexpr Quality kQualities[] = {{"LOW", 0, false, false},       {"MEDIUM", 1, false, false},
                                  {"HIGH", 2, false, false},      {"AUTOLOW", 0, true, false},
                                  {"AUTOMEDIUM", 1, true, false}, {"AUTOHIGH", 2, true, false},
                                  {"BEST", 2, false, true}};

// Sides saturate instead of wrapping: 200000000 times 20 gives 2147483647. An empty rectangle
// comes back unchanged.
Rect times(const Rect& r, int32_t factor) {
    if (r.isEmpty()) return r;
    auto product = [&](int32_t side) { return saturateToInt32(int64_t{side} * factor); };
    return Rect{product(r.xmin), product(r.xmax), product(r.ymin), product(r.ymax)};
}

}  // namespace

// An unknown name changes nothing. A known one also clears the trend, so that steps counted under
// the old setting cannot switch the new one.
void Player::setQuality(const char* name) {
    for (const Quality& q : kQualities) {
        if (!equalsNoCase(q.name, name)) continue;
        rendering.quality = q.level;
        rendering.automaticQuality = q.automatic;
        rendering.bestQuality = q.best;
        rendering.qualityTrend = 0;
        return recalcLayout();
    }
}

// Under an automatic setting this names the level in use now: "AUTOHIGH" that has dropped to level
// 0 reads as "LOW".
const char* Player::qualityName() const {
    return rendering.quality == 2 && rendering.bestQuality ? "BEST" : kQualities[rendering.quality].name;
}

// `stepTime`: milliseconds that the last frame took.
void Player::adjustQuality(double stepTime) {
    constexpr int kSlowSteps = 10, kFastSteps = 30;
    if (!rendering.automaticQuality) return;
    const double period = rootMovie->framePeriod;
    // With a period of 40 ms, steps above 40 are slow, those below 20 are fast, and the band
    // between breaks any run. A change of direction starts from zero: after 7 fast steps a slow
    // one gives min(7, 0) - 1 = -1. Ten slow steps lead to level 0 and thirty fast ones to level
    // 2; level 1 is never chosen here.
    if (stepTime > period) {
        rendering.qualityTrend = std::min(rendering.qualityTrend, 0) - 1;
    } else if (stepTime < period / 2) {
        rendering.qualityTrend = std::max(rendering.qualityTrend, 0) + 1;
    } else {
        rendering.qualityTrend = 0;
    }
    if (rendering.qualityTrend > -kSlowSteps && rendering.qualityTrend < kFastSteps) return;
    const int32_t wanted = rendering.qualityTrend < 0 ? 0 : 2;
    rendering.qualityTrend = 0;
    if (rendering.quality == wanted) return;
    rendering.quality = wanted;
    recalcLayout();
}

void Player::recalcLayout() {
    if (lifetime.closing) return;
    const bool smoothing = version8RulesApply();
    displayList.bitmapSmoothingOff = smoothing && rendering.quality == 0;
    displayList.bestBitmapSmoothing = smoothing && rendering.bestQuality;

    const Rect window = windowRect();
    // A valid full-screen part wins over the user's zoom, and the zoom over the movie's own frame.
    // If the result is empty, the window's size in twips stands in.
    Rect frame = stageView.zoomRectangle.isEmpty() ? rootMovie->frameRect : stageView.zoomRectangle;
    if (showsPartFullScreen()) frame = times(stageView.fullScreenSourceRect, kTwipsPerPixel);
    if (frame.isEmpty()) frame = times(window, kTwipsPerPixel);
    Matrix before, after;
    if (input.drag.object) displayList.stageRoot->concatenatedMatrix(&before, false);
    StageMode mode = stageView.stageMode;
    if (mode.scale == StageMode::kNoScale && !stageView.zoomRectangle.isEmpty())
        mode.scale = StageMode::kShowAll;  // the part that the user has chosen
    if (!frame.isEmpty()) displayList.layoutStage(frame, window, rendering.quality, mode);
    if (input.drag.object && before.invert(&before)) {
        // The place where the mouse holds the clip moves with the stage, or the clip would jump.
        displayList.stageRoot->concatenatedMatrix(&after, false);
        // `before` is inverted by now, so the point goes back to stage coordinates and out again
        // through the new matrix. If the scale grows from 1 to 2, (100, 50) becomes (200, 100).
        before.transformPoint(input.drag.lastMouse, &input.drag.lastMouse);
        after.transformPoint(input.drag.lastMouse, &input.drag.lastMouse);
    }
    storage_calls::placePanel(*this);
    notifyStageResize();
}

void Player::setStageMode(StageMode mode) {
    if (mode == stageView.stageMode) return;
    stageView.stageMode = mode;
    recalcLayout();
}

void Player::setShowMenu(bool shows) {
    if (shows == stageView.showMenu) return;
    stageView.showMenu = shows;
    handleFSCommand("FSCommand:showmenu", shows ? "true" : "false");
}

bool Player::mayFillScreen(const SecurityContext* asker) const {
    return !globals->config.fullScreenDisable && mayActNow(asker, devices.actionHere());
}

// Only entering needs permission; leaving, or asking again while the screen is filled, does not.
// True means that the command was passed on.
bool Player::requestFullScreen(bool on, SecurityContext* asker) {
    if (on && !isFullScreen() && !mayFillScreen(asker)) return false;
    const ExactRights rights(*this, asker);
    handleFSCommand("FSCommand:fullscreen", on ? "true" : "false");
    return true;
}

bool Player::showsPartFullScreen() const {
    constexpr int32_t kNewest = 10;
    const Rect& part = stageView.fullScreenSourceRect;
    // The part is in pixels. Passing version 10 avoids the lower limit for older movies, whatever
    // the version of this one.
    return isFullScreen() && part.width() > 0 && part.height() > 0 &&
           isBitmapSizeAllowed(part.width(), part.height(), kNewest);
}

void Player::notifyStageResize() {
    // Without scaling the stage is as large as the window, in pixels; otherwise it is the movie's
    // frame, in twips. So a resized window raises no event while the movie is scaled.
    const bool ownSize = stageView.stageMode.scale == StageMode::kNoScale && !windowRect().isEmpty();
    const Rect size = ownSize ? windowRect() : rootMovie->frameRect;
    const int32_t unit = ownSize ? 1 : kTwipsPerPixel;
    const int32_t width = size.width() / unit, height = size.height() / unit;
    if (width == rendering.stageWidth && height == rendering.stageHeight) return;
    // Stored before the calls, so that a handler that leads back here finds equal sizes and raises
    // no second event.
    rendering.stageWidth = width;
    rendering.stageHeight = height;
    ork1_calls::broadcast(*this, "Stage", "onResize");
    event_calls::stageResized(*this);
}

Point Player::stagePoint(Point pixels) const {
    Matrix toPixels, toStage;
    displayList.pixelMatrix(&toPixels);
    Point point;
    // The matrix counts pixels of the screen: at density 2, (10, 5) is looked up as (20, 10). If
    // it cannot be inverted, the default point is returned.
    const int32_t density = pictureDensity(*this);
    if (toPixels.invert(&toStage)) toStage.transformPoint({pixels.x * density, pixels.y * density}, &point);
    return point;
}

// What the window shows of the stage when the user has not zoomed.
static Rect wholeView(Player& player) {
    const Rect window = player.windowRect();
    if (player.stageView.stageMode.scale != StageMode::kNoScale || window.isEmpty())
        return player.rootMovie->frameRect;
    // Measuring the corners needs a layout without zoom. The zoom stays cleared, so the caller
    // must have saved it.
    player.stageView.zoomRectangle.setEmpty();
    player.recalcLayout();
    const Point topLeft = player.stagePoint({0, 0}),
                bottomRight = player.stagePoint({window.width(), window.height()});
    return Rect{topLeft.x, bottomRight.x, topLeft.y, bottomRight.y};
}

// `factor` is 16.16 fixed point and scales the visible area: 0x8000 halves it, which zooms in, and
// 0x20000 doubles it. `centre` is in window pixels; null keeps the present middle.
void Player::zoomRect(int32_t factor, const Point* centre) {
    constexpr double kSmallest = 16 * kTwipsPerPixel, kLargest = 1 << 24;
    constexpr int32_t kUnchanged = 0x10000;
    const bool zoomsOut = factor > kUnchanged;
    const Rect before = stageView.zoomRectangle;
    if (lifetime.closing || rootMovie->frameRect.isEmpty() || (zoomsOut && before.isEmpty())) return;
    // Must precede wholeView(), which may lay out the stage anew, so that the same pixel would
    // mean another point.
    const Point chosen = centre ? stagePoint(*centre) : Point();
    const Rect whole = wholeView(*this), shown = before.isEmpty() ? whole : before;
    Point middle = centre ? chosen : Point{(shown.xmin + shown.xmax) / 2, (shown.ymin + shown.ymax) / 2};
    auto half = [&](int32_t side) {
        return static_cast<int32_t>(std::clamp(side * (factor / 65536.0), kSmallest, kLargest) / 2);
    };
    const int32_t w = half(shown.width()), h = half(shown.height());
    // The way back leads to all of it, whatever rounding and the smallest side have changed.
    auto isNearlyWhole = [](int32_t half, int32_t side) { return 2 * half > side * 0.75; };
    // One side above three quarters is enough. With a whole of 8000 by 8000, a view of 2000
    // doubles to 4000 and stays zoomed; the next doubling reaches 8000 and clears the zoom.
    if (zoomsOut && (isNearlyWhole(w, whole.width()) || isNearlyWhole(h, whole.height()))) {
        stageView.zoomRectangle.setEmpty();
        return recalcLayout();
    }
    if (zoomsOut) {
        // Keeps the view inside the whole. The check above ensures that twice `w` is at most three
        // quarters of the width, so the lower bound of the clamp cannot exceed the upper one.
        middle.x = std::clamp(middle.x, whole.xmin + w, whole.xmax - w);
        middle.y = std::clamp(middle.y, whole.ymin + h, whole.ymax - h);
    }
    stageView.zoomRectangle = Rect{middle.x - w, middle.x + w, middle.y - h, middle.y + h};
    recalcLayout();
}

void Player::showAll() {
    if (lifetime.closing) return;
    stageView.zoomRectangle.setEmpty();
    // Without scaling, the movie would not be fitted to the window. Other modes stay as they are.
    if (stageView.stageMode.scale == StageMode::kNoScale) stageView.stageMode.scale = StageMode::kShowAll;
    recalcLayout();
}

void Player::showActualSize() {
    if (lifetime.closing) return;
    stageView.zoomRectangle.setEmpty();
    stageView.stageMode.scale = StageMode::kNoScale;
    recalcLayout();
}

void Player::setDisplayListDirty(int32_t mode) {
    if (mode == rendering.redrawRegionMode) return;
    rendering.redrawRegionMode = mode;
    displayList.invalidateAll();
}

bool Player::isBitmapSizeAllowed(int32_t width, int32_t height, int32_t version) const {
    if (width < 0 || height < 0) return false;
    const bool isForWindow = !displayList.printTarget;  // paper has several dots for each of its pixels
    // Printing skips this limit even for old versions.
    if (version < 10 && isForWindow) return width <= 2880 && height <= 2880;
    // The area counts too: 4096 by 4096 gives 67108864, one more than allowed, while 4095 by 4096
    // passes. Zero sides are accepted.
    return width <= 8191 && height <= 8191 && int64_t{4} * width * height <= 0x3FFFFFF;
}
