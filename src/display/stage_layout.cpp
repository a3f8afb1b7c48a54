/*
 * Works out the matrix that maps the movie's frame, in twips, to the sub-pixels of a window or a
 * printed page. layoutStage and layoutForPrint both get their factors from fit, build a matrix in
 * float or fixed form as the player's version rules ask, and end in applyLayout. That one compares
 * the result with the present stage matrix and sets up the raster again only if something differs.
 * While layoutLocked is set, both return early unless the anti-aliasing scale changes.
 */
#include <algorithm>
#include <cmath>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/render_context.h"
#include "display/stage_space.h"
#include "display/window_pixels.h"
#include "foundation/numbers.h"
#include "player/core/player.h"
#include "raster/raster.h"

// How the movie's frame lies in the window.

namespace {

using enum StageMode::Alignment;

// Multiplies in 64 bits, so that large windows saturate instead of overflowing.
Rect scaled(const Rect& r, int32_t factor) {
    return {saturateToInt32(int64_t{r.xmin} * factor), saturateToInt32(int64_t{r.xmax} * factor),
            saturateToInt32(int64_t{r.ymin} * factor), saturateToInt32(int64_t{r.ymax} * factor)};
}

// The window in sub-pixels. One without a size counts as large as the frame.
Rect windowInSubpixels(const Rect& frame, const Rect& window, int scale) {
    const bool usable = !window.isEmpty() && window.width() != 0 && window.height() != 0;
    const Rect pixels = usable ? window
                               : Rect{frame.xmin / kTwipsPerPixel, frame.xmax / kTwipsPerPixel,
                                      frame.ymin / kTwipsPerPixel, frame.ymax / kTwipsPerPixel};
    return scaled(pixels, scale);
}

struct Scales {
    double x, y;
};

// A factor of each axis, in the precision of the matrix it is meant for.
Scales fit(const Rect& frame, const Rect& window, bool floatForm) {
    // Shorter or negative sides count as 16, which rules out a division by zero and a factor of
    // zero or below.
    constexpr int32_t kSmallest = 16;
    auto ratio = [&](int32_t to, int32_t from) {
        const int64_t t = std::max(to, kSmallest), f = std::max(from, kSmallest);
        if (floatForm) return double(float(t) / float(f));
        // One bit more than 16.16 needs, for rounding: 200 to 300 gives 87381, halved and rounded
        // up to 43691, about 0.66667.
        const int64_t twice = (t << 17) / f;
        return saturateToInt32((twice >> 1) + (twice & 1)) / 65536.0;
    };
    return {ratio(window.width(), frame.width()), ratio(window.height(), frame.height())};
}

void setScale(Matrix* out, Scales scales, bool floatForm) {
    if (floatForm) {
        out->setScaleFloat(float(scales.x), float(scales.y));
    } else {
        // The fixed-form factors are multiples of 1/65536, so this gets the exact integers back.
        out->setScale(roundToInt(scales.x * 65536), roundToInt(scales.y * 65536));
    }
}

// On one axis, where a point of the frame comes to lie in the window.
struct Anchor {
    int32_t inFrame, inWindow;
};

// The first flag that matches wins: with both low and high set, the low edge is used. With none,
// the centres meet.
Anchor chooseAnchor(int32_t frameLow, int32_t frameHigh, int32_t windowLow, int32_t windowHigh,
                    uint32_t alignment, uint32_t low, uint32_t high) {
    if (alignment & kOrigin) return {frameLow, -windowLow};
    if (alignment & low) return {frameLow, windowLow};
    if (alignment & high) return {frameHigh, windowHigh};
    return {(frameLow + frameHigh) >> 1, (windowLow + windowHigh) >> 1};
}

// Rounds towards minus infinity, since % keeps the sign of its left side: -5 with a pixel of 4
// becomes -8, not -4.
int64_t downToWhole(int64_t subpixels, int pixel) {
    const int64_t rest = subpixels % pixel;
    return subpixels - (rest < 0 ? rest + pixel : rest);
}

}  // namespace

void DisplayList::layoutStage(const Rect& frame, const Rect& window, int antialiasShift, StageMode mode) {
    const int scale = 1 << antialiasShift;
    if (layoutLocked && scale == raster->scale()) return;
    const bool floatForm = player && player->version8RulesApply();
    // Without a player the density is 1 and the matrix has fixed form.
    const int windowPixel = scale * (player ? pictureDensity(*player) : 1);  // in sub-pixels
    const Rect area = windowInSubpixels(frame, window, windowPixel);

    Scales scales = fit(frame, area, floatForm);
    // The smaller factor shows the whole frame, the larger one fills the window and lets the frame
    // run over on one axis. kExactFit keeps both factors and may distort.
    switch (mode.scale) {
        case StageMode::kShowAll:
            scales.x = scales.y = std::min(scales.x, scales.y);
            break;
        case StageMode::kNoBorder:
            scales.x = scales.y = std::max(scales.x, scales.y);
            break;
        case StageMode::kExactFit:
            break;
        case StageMode::kNoScale:
            // One movie pixel becomes one window pixel. The fixed form cuts off: with 20 twips and
            // a windowPixel of 4 it is 13107 / 65536, slightly below 0.2.
            scales.x = scales.y = floatForm ? float(windowPixel) / kTwipsPerPixel
                                            : (windowPixel << 16) / kTwipsPerPixel / 65536.0;
            break;
    }
    Matrix matrix;
    setScale(&matrix, scales, floatForm);

    const Anchor x =
        chooseAnchor(frame.xmin, frame.xmax, area.xmin, area.xmax, mode.alignment, kLeft, kRight);
    const Anchor y =
        chooseAnchor(frame.ymin, frame.ymax, area.ymin, area.ymax, mode.alignment, kTop, kBottom);
    // Puts the frame's anchor on the window's, then moves down to a whole window pixel. The matrix
    // must have its scale by now, as the fixed form multiplies by its a and d.
    auto offset = [&](Anchor anchor, double factor, int32_t fixedFactor) {
        const int64_t moved = floatForm ? int64_t{truncToInt(float(anchor.inFrame) * float(factor))}
                                        : (int64_t{anchor.inFrame} * fixedFactor + 0x8000) >> 16;
        return saturateToInt32(downToWhole(anchor.inWindow - moved, windowPixel));
    };
    matrix.tx = offset(x, scales.x, matrix.a);
    matrix.ty = offset(y, scales.y, matrix.d);
    applyLayout(matrix, scale);
}

void DisplayList::layoutForPrint(DisplayObject* object, const Rect& frame, Point size, int antialiasShift) {
    const int scale = 1 << antialiasShift;
    if (layoutLocked && scale == raster->scale()) return;
    const bool floatForm = player && player->version8RulesApply();
    const Rect page{0, size.x, 0, size.y};
    Scales scales = fit(frame, windowInSubpixels(frame, page, scale), floatForm);
    scales.x = scales.y = std::min(scales.x, scales.y);
    printScale = scales.x;
    Matrix toPage;
    setScale(&toPage, scales, floatForm);

    // As if the object stood alone, with its frame's corner at that of the page.
    Matrix around;
    // Collects what the ancestors do to the frame's corner, from the parent upwards; the object's
    // own matrix is left out. Each scroll offset is subtracted before the matrix of the ancestor
    // it belongs to.
    around.setIdentity(floatForm);
    around.tx = frame.xmin;
    around.ty = frame.ymin;
    for (const DisplayObject* above = object->parent; above; above = above->parent) {
        const Point scrolled = scrollOf(above);
        around.tx -= scrolled.x;
        around.ty -= scrolled.y;
        Matrix next = above->matrix;
        around.concat(next, &around);
    }
    // The inverse cancels the ancestors when the object is drawn below them: if a parent shifts by
    // 100 and the frame starts at 0, this shifts by -100 before the page scale applies.
    around.invert(&around);
    around.concat(toPage, &around);
    applyLayout(around, scale);
    // Has to follow applyLayout, which may itself set the target to the render context's surface.
    if (vectorOutput) raster->setTarget(nullptr, &page, scale);
}

void DisplayList::applyLayout(Matrix matrix, int antialiasScale) {
    uint32_t quality = 0;
    const bool isFine = antialiasScale != 1 || vectorOutput;
    if (isFine && !bitmapSmoothingOff) quality |= Raster::kSmoothBitmaps;
    if (bestBitmapSmoothing) quality |= Raster::kHighQualityReduction;
    // Brings the old matrix into the new one's form first, because the comparison below looks at
    // raw members.
    if (matrix.isFloat) {
        stageMatrix.toFloat();
    } else {
        stageMatrix.toFixed();
    }
    const bool same = Rect::nearlyEqualRaw(&matrix.a, &stageMatrix.a, 0, 6);
    const auto isStretched = [&](double factor) {
        constexpr double kTolerance = 0.0001;
        // At 0.2, 20 twips and a scale of 4 this is exactly 1, so not stretched. The tolerance
        // also admits the cut-off 13107 / 65536, which is only about 0.000015 away.
        return std::abs(factor * kTwipsPerPixel / antialiasScale - 1) > kTolerance;
    };
    if (isStretched(matrix.getA()) || isStretched(matrix.getD())) matrix.keepRest();
    // The matrix alone is not enough: a changed anti-aliasing scale or quality needs the raster
    // set up again too.
    if (same && raster->scale() == antialiasScale && raster->qualityFlags == quality) return;
    raster->setTarget(renderContext->surface, nullptr, antialiasScale);
    stageMatrix = matrix;
    raster->qualityFlags = quality;
    resetSurfaceBounds();
}
