/*
 * Answers scripts that ask where a clip's points and edges lie and what touches it. Scripts count
 * in pixels, the work is done in whole twips, and values are converted on the way in and out. A
 * mapping between two clips goes out of the one with toGlobal and into the other with fromGlobal.
 * Answers built on bounds first bring self-sizing text fields up to date, since those alter the
 * bounds.
 */
#include <algorithm>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/hit_test.h"
#include "display/stage_space.h"
#include "display/tree_walk.h"
#include "foundation/numbers.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "raster/raster.h"
#include "text/classic/bound_variables.h"
#include "vm1/builtins/geometry_objects.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

// MovieClip: points and rectangles between the clip, the stage and other clips, and what lies where.
namespace {

// Fractions of a twip are cut off, not rounded: 1.23 pixels are 24.6 twips and become 24, which
// reads back as 1.2.
Point toTwips(double x, double y) {
    return {truncToInt(x * kTwipsPerPixel), truncToInt(y * kTwipsPerPixel)};
}

// --- Points

// Where an old guest lies on the stage is not known to its scripts: they count from the guest.
void toGlobal(DisplayObject& clip, Point* point) {
    DisplayObject* const guest = oldGuestAround(&clip);
    guest ? localToSpaceAround(clip, *guest, point) : localToStage(clip, point);
}

// Must choose the outer space by the same test as toGlobal; otherwise a point sent out and back
// would not return to its place.
void fromGlobal(DisplayObject& clip, Point* point) {
    DisplayObject* const guest = oldGuestAround(&clip);
    guest ? spaceAroundToLocal(clip, *guest, point) : stageToLocal(clip, point);
}

// Both members must be numbers already; a text is none.
bool readPoint(Ork1Object& object, Point* out) {
    // Leaves *out alone unless both members qualify, so that mapPoint does not write back a
    // half-read point.
    const Ork1Property* x = object.findPropertyByCString("x");
    if (!x || !x->value.get().isNumber()) return false;
    const double first = x->value.get().number();
    const Ork1Property* y = object.findPropertyByCString("y");
    if (!y || !y->value.get().isNumber()) return false;
    *out = toTwips(first, y->value.get().number());
    return true;
}

// The argument object is changed in place and the call sets no result. Any count but exactly one
// argument is ignored.
void mapPoint(Ork1NativeCall& call, void (*map)(DisplayObject&, Point*)) {
    if (call.argumentCount != 1) return;
    DisplayObject* clip = call.clipNamedBy(call.thisValue);
    Ork1Atom value = call.arguments[0];
    Ork1Object* object = clip ? call.machine().toObject(&value) : nullptr;
    Point point;
    if (!object || !readPoint(*object, &point)) return;
    map(*clip, &point);
    // Straight into the members: what watches them hears nothing.
    const Ork1Atom x = call.machine().number(twipsToPixels(point.x)),
                   y = call.machine().number(twipsToPixels(point.y));
    object->findPropertyByCString("x")->value = x;
    object->findPropertyByCString("y")->value = y;
}

void localToGlobal(Ork1NativeCall& call) {
    mapPoint(call, toGlobal);
}

void globalToLocal(Ork1NativeCall& call) {
    mapPoint(call, fromGlobal);
}

// --- Bounds

// Those that take the size of their text, in this clip and in others that it is measured with.
void updateFieldsAround(Ork1NativeCall& call) {
    if (DisplayObject* const clip = call.clipNamedBy(call.thisValue)) updateSelfSizingFields(topOf(*clip));
}

void answerBounds(Ork1NativeCall& call, bool withStrokes) {
    updateFieldsAround(call);
    // Without an argument the bounds stay in the clip's own space. An argument that names no clip
    // leaves the result unset instead of falling back to that space.
    DisplayObject* const space = call.argumentCount ? call.clipNamedBy(call.arguments[0]) : nullptr;
    DisplayObject* const clip = call.clipNamedBy(call.thisValue);
    if (!clip || (call.argumentCount && !space)) return;
    Rect bounds;
    clip->computeBounds(Matrix(), &bounds, true, !withStrokes);
    if (space && space != clip && !bounds.isEmpty()) {
        const Point scrolled = scrollOf(clip);  // the bounds are those of its frame
        Rect mapped;
        // All four corners are needed once a clip is turned. Take a box from (0, 0) to (100, 100)
        // turned by 45 degrees: these two corners land on one vertical line and would give no
        // width, while the other two reach about 71 to either side. The answer is the upright box
        // around the turned one, so it can be larger than the drawing.
        for (int i = 0; i < 4; ++i) {
            Point corner = bounds.getCorner(i);
            corner = {corner.x + scrolled.x, corner.y + scrolled.y};
            toGlobal(*clip, &corner);
            fromGlobal(*space, &corner);
            mapped.includePoint(corner);
        }
        bounds = mapped;
    }
    Ork1Object* object = call.machine().newPlainObject();
    if (!object) return;
    call.result = Ork1Atom::rawObject(object);
    object->setNumberMemberByName("xMin", twipsToPixels(bounds.xmin));
    object->setNumberMemberByName("xMax", twipsToPixels(bounds.xmax));
    object->setNumberMemberByName("yMin", twipsToPixels(bounds.ymin));
    object->setNumberMemberByName("yMax", twipsToPixels(bounds.ymax));
}

void getBounds(Ork1NativeCall& call) {
    answerBounds(call, true);
}

void getRect(Ork1NativeCall& call) {
    answerBounds(call, false);
}

// --- Hits

bool overlaps(Ork1NativeCall& call) {
    // Compares upright boxes, so two slanted lines count as overlapping when their boxes cross,
    // even if the lines do not.
    DisplayObject* const other = call.clipNamedBy(call.arguments[0]);
    DisplayObject* const clip = call.clipNamedBy(call.thisValue);
    if (!clip || !other) return false;
    return boundsOnStage(*clip).intersects(boundsOnStage(*other));
}

// The point is one of the movie in level 0, not of the clip.
bool holdsPoint(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    // The conversions can run scripts that remove the clip, so it is looked up after them.
    const double x = machine.toNumber(call.arguments[0]), y = machine.toNumber(call.arguments[1]);
    const bool byShape = machine.toBoolean(call.argument(2));
    DisplayObject* const clip = call.clipNamedBy(call.thisValue);
    if (!clip) return false;
    Point point = toTwips(x, y);
    if (DisplayObject* root = levelSeenFrom(clip, 0)) localToStage(*root, &point);
    if (!byShape) {
        const Rect bounds = boundsOnStage(*clip);
        return !bounds.isEmpty() && bounds.containsPoint(point);
    }
    DisplayList& list = call.player.displayList;
    list.stageMatrix.transformPoint(point, &point);
    HitTest test(list, point);
    test.asker = call.asker();
    test.ignoreVisibility = true;
    test.offStageToo = true;  // where a guest may play
    return test.findShape(*clip);
}

void hitTest(Ork1NativeCall& call) {
    updateFieldsAround(call);
    // One argument is another clip; two or more are a point, with the optional wish to test the
    // shape and not the box. With none the answer is false.
    const bool hit = call.argumentCount && (call.argumentCount == 1 ? overlaps(call) : holdsPoint(call));
    call.result = Ork1Atom::boolean(hit);
}

// Class 900 is shared with movieClipClass, whose table leaves out 2 to 5 and 26. Keep the numbers
// of the two tables apart.
constexpr Ork1NativeMethod kMethods[] = {
    {2, localToGlobal}, {3, globalToLocal}, {4, hitTest}, {5, getBounds}, {26, getRect}};

}  // namespace

const Ork1NativeClass clipPlacesClass{900, kMethods};
