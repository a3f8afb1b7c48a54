/*
 * Brings the display list's changes to the window. updateWindow() lets scripts react, then
 * paintAndPresent() has paint() draw into the presentation surface and copies the changed
 * rectangles out. The surface belongs to the player, is made when first needed and is replaced
 * once it is no longer valid. The platform's methods at the end do nothing here, and without a
 * surface paint() stops before drawing.
 */
#include <algorithm>
#include <cassert>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/window_pixels.h"
#include "foundation/patience.h"
#include "memory/script_thread.h"
#include "player/calls/debug.h"
#include "player/calls/events.h"
#include "player/core/lifetime.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/rendering.h"
#include "player/movie/damage.h"
#include "raster/raster_target.h"

// From the display list to what the user sees.

void Player::updateWindow() {
    assert(script_thread::isCurrent());
    debug_calls::profile(*this, ProfileRecord::kRenderBegin);
    // Comes before painting, so that what the handlers change is in this picture.
    event_calls::render(*this);
    paintAndPresent();
    // Cleared last: a request made by those handlers is met by the picture just painted and causes
    // no second one.
    playback.updateRequested = false;
    debug_calls::profile(*this, ProfileRecord::kRenderEnd);
}

void Player::showRequestedUpdate() {
    if (playback.updateRequested) updateWindow();
}

// True if there is a surface to show. With `render` false it only prepares surface and layout.
bool Player::paint(bool render) {
    assert(script_thread::isCurrent());
    if (lifetime.closing || playback.badContent) return false;
    if (rendering.presentationSurface && !rendering.presentationSurface->isValid()) releaseSurface();
    if (!rendering.presentationSurface) {
        Rect window = windowRect();
        if (window.isEmpty() || window.width() <= 0 || window.height() <= 0) return false;
        const int32_t density = pictureDensity(*this);
        // In device pixels: a window of 550 by 400 at density 2 gets a surface of 1100 by 800.
        rendering.presentationSurface =
            choosePresentationSurface(window.width() * density, window.height() * density);
        if (!rendering.presentationSurface) return false;
        displayList.setSurface(rendering.presentationSurface);
        recalcLayout();
    }
    if (!render) return true;
    // Drawing gets a time allowance of its own; what scripts have used up before doesn't count
    // against it.
    patience::renew();
    displayList.updateScreen();
    if (patience::lost) reportTooSlow(*this);
    patience::renew();  // scripts may go on
    return true;
}

void Player::paintAndPresent() {
    // After a failed paint the dirty rectangles are kept for the next attempt.
    if (!paint(true)) return;
    Rect rects[DirtyRegion::kMaxRects];
    int32_t count = displayList.dirtyRects(rects);
    RasterTarget& surface = *rendering.presentationSurface;
    if (count > 0 && surface.lock()) {
        const Rect whole{0, surface.width(), 0, surface.height()};
        for (int32_t i = 0; i < count; ++i) {
            Rect shown;
            // Damage may reach beyond the surface: x from -20 to 100 is copied as 0 to 100, and
            // what lies wholly outside is passed over.
            rects[i].intersect(whole, &shown);
            if (shown.isEmpty()) continue;
            surface.blitRect(shown.xmin, shown.ymin, shown.width(), shown.height());
        }
        surface.unlock();
        surface.present();
    }
    // Also when the lock failed: that damage isn't tried again.
    displayList.freeDirtyRects();
}

void Player::refreshWindow() {
    if (lifetime.hasWindow) updateWindow();
}

void Player::releaseSurface() {
    if (!rendering.presentationSurface) return;
    // The display list has to let go first, or it would keep a pointer to a deleted surface.
    displayList.setSurface(nullptr);
    delete rendering.presentationSurface;
    rendering.presentationSurface = nullptr;
}

void Player::redrawDirtyRects() {
    Rect rects[DirtyRegion::kMaxRects];
    int32_t count = displayList.dirtyRects(rects);
    // Only tells the window what is out of date. The rectangles stay dirty, so a later paint still
    // finds them.
    for (int32_t i = 0; i < count; ++i) invalidateRect(rects[i]);
}

// --- Without a window

void Player::installWindowTimers(int32_t, int32_t) {}
void Player::setWindowTitleAndSize(int32_t, int32_t) {}
RasterTarget* Player::choosePresentationSurface(int32_t, int32_t) {
    return nullptr;
}
void Player::invalidateRect(const Rect&) {}
void Player::setCursor(Cursor) {}
bool Player::isKeyDown(int32_t) const {
    return false;
}
void Player::pausePlatformTask(bool) {}
bool Player::handleFSCommand(const char*, const char*) {
    return false;
}
void Player::openUrlInBrowser(const UrlRequest&) {}

Rect Player::windowRect() const {
    return Rect();
}
