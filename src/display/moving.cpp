/*
 * Turns pixels, degrees and percent from scripts into an object's matrix, scales and colours, and
 * reads them back. Each setter compares old with new, so that setting the same value again draws
 * nothing anew. Moving and fading set kScriptControlled even when the value stays the same.
 */
#include "display/moving.h"

#include <algorithm>
#include <cmath>

#include "display/looks.h"
#include "foundation/numbers.h"
#include "player/core/input.h"
#include "player/core/player.h"

Point shownPosition(DisplayObject& object) {
    Point position{object.matrix.tx, object.matrix.ty};
    Rect box;
    // The box of a text need not start at its origin, so its corner goes through the matrix. With
    // an empty box the origin stands.
    if (object.isTextField()) object.getShownBounds(true, &box);
    if (!box.isEmpty()) object.matrix.transformPoint({box.xmin, box.ymin}, &position);
    return position;
}

static void moveTo(DisplayObject& object, double pixels, int32_t Point::*shown, int32_t Matrix::*stored) {
    object.flags |= DisplayObject::kScriptControlled;
    // The fraction of a twip is dropped: 1.99 pixels are 39 twips.
    int32_t twips = isNaN(pixels) ? 0 : truncToInt(pixels * kTwipsPerPixel);
    // The wanted place is that of the box's corner, but the origin is stored, so their distance
    // comes off. Origin 100, corner 140 and wanted 200 store 160. In 64 bits the difference cannot
    // overflow.
    if (object.isTextField())
        twips = saturateToInt32(twips - (int64_t{shownPosition(object).*shown} - object.matrix.*stored));
    if (object.matrix.*stored == twips) return;
    object.matrix.*stored = twips;
    object.invalidate(object.isTextField() ? DisplayObject::kChanged : DisplayObject::kMoved);
}

void setX(DisplayObject& object, double pixels) {
    moveTo(object, pixels, &Point::x, &Matrix::tx);
}
void setY(DisplayObject& object, double pixels) {
    moveTo(object, pixels, &Point::y, &Matrix::ty);
}

static double angleIn180(double degrees) {
    // fmod() keeps the sign: 270 becomes -90, -270 becomes 90, and 180 stays.
    degrees = std::fmod(degrees, 360);
    if (degrees > 180) return degrees - 360;
    return degrees < -180 ? degrees + 360 : degrees;
}

double transformOf(DisplayObject& object, DisplayObject::TransformProperty property) {
    if (property == DisplayObject::kXScale) return object.xScale;
    if (property == DisplayObject::kYScale) return object.yScale;
    if (property == DisplayObject::kRotation) return angleIn180(object.rotation);
    Rect bounds;
    object.boundsInParent(&bounds, false, false);
    return twipsToPixels(property == DisplayObject::kWidth ? bounds.width() : bounds.height());
}

void setTransform(DisplayObject& object, DisplayObject::TransformProperty property, double value) {
    // Returns before the flag is set: a negative size changes nothing at all.
    if (value < 0 && (property == DisplayObject::kWidth || property == DisplayObject::kHeight)) return;
    const Looks before(object);
    object.setTransformProperty(property, value);
    before.markChanges(object);
    object.flags |= DisplayObject::kScriptControlled;
}

double alphaOf(const DisplayObject& object) {
    return object.ext->colorTransform.alphaMultiplier * 100 * 0.00390625;
}

void setAlpha(DisplayObject& object, double percent) {
    object.flags |= DisplayObject::kScriptControlled;
    constexpr double kMost = ColorTransform::kMostAlpha;
    // Clamped before the cast, as int16_t could not hold large values. The cast drops the
    // fraction: 33 percent are 84.48, stored as 84 and read back as 32.8125.
    const double in256ths = std::clamp(isNaN(percent) ? 0 : percent * 2.56, -kMost, kMost);
    const int16_t multiplier = int16_t(in256ths);
    ColorTransform transform = object.ext->colorTransform;
    if (transform.alphaMultiplier == multiplier) return;
    transform.alphaMultiplier = multiplier;
    transform.updateFlags();
    object.setColorTransform(transform);
    object.invalidate(DisplayObject::kMoved);
}

void setVisible(DisplayObject& object, bool visible) {
    if (object.hasFlag(DisplayObject::kVisible) == visible) return;
    // Toggling is right only because the return above leaves the case where the flag differs.
    object.flags ^= DisplayObject::kVisible;
    object.flags |= DisplayObject::kRepaintCacheArea;
    Player& player = object.player();
    if (!visible && player.input.focus.object && player.input.focus.object->isSelfOrDescendantOf(&object)) {
        player.setStageFocus(nullptr, Player::kFocusByScript);  // its handlers may remove the object
    }
    if (object.character) object.invalidate(DisplayObject::kMoved);
}
