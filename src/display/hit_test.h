#pragma once

#include <functional>
#include <optional>

#include "display/bitmap_cache.h"
#include "display/drawing/draw_context.h"
#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"

class DisplayList;
class DisplayObject;
class SecurityContext;
struct Scale9Grid;

// Finds what lies at a point of the stage, by what the next picture will show there: holes, strokes and masks
// count, what was last drawn does not.
//
// One object serves one search. It leaves no trace in the objects that it visits. Masks can be hit only where
// they are clips with mouse handlers.
class HitTest {
  public:
    HitTest(DisplayList& list, Point subpixels) : list_(list), point_(subpixels) {}

    // Whose scripts ask; null: the player itself, for the mouse. What belongs to a movie that is closed to
    // them counts as the rectangle around it all: they could read its texts from their outlines.
    SecurityContext* asker = nullptr;
    bool passesOverClosed = false;  // what is closed does not count at all
    bool ignoreVisibility = false;  // hidden objects count too
    bool offStageToo = false;       // what is on no stage counts as standing at the corner of this one
    // Hears of every object whose own shape is there, from back to front.
    std::function<void(DisplayObject&)> onShape;

    // The one in front whose own shape is there: `root`, or one in it. Null: none.
    DisplayObject* findShape(DisplayObject& root);

    // The one that the mouse acts on: a button, a text, a clip with handlers, or what the second script
    // machine lets react. With `anyClip` clips without handlers count, too, also above one of these.
    DisplayObject* findMouseTarget(DisplayObject& root, bool anyClip);

    // The same while the mouse stands still. Scripts could then move a movie that is closed to them below it,
    // and hear by its coming and going where that has ink. So it comes to none, and stays with the one that
    // it has come to as long as it is in the rectangle around it. `before` is the last target, or null.
    static DisplayObject* findTargetAtRest(DisplayList& list, Point pixels, DisplayObject* before);

  private:
    // Where the search stands: around an object or, once it has been entered, in it.
    struct Place {
        DrawContext context;               // to sub-pixels of the window, or of the plane in space around
        Point point;                       // there
        const Scale9Grid* grid = nullptr;  // or none
        // The corner of the surface that was last drawn into there. None: something has changed since.
        std::optional<Point> drawnAt;
        bool inMask = false;
        bool isFlat = true;   // what is in the object lies in the same plane
        int32_t density = 1;  // pixels there for each of the window's
    };
    struct Found {
        bool covered = false;  // something is seen there
        DisplayObject* shape = nullptr;
        DisplayObject* target = nullptr;
        bool targetYields = false;  // to any other target, above it or below

        void add(const Found& nearer);
        void takeTarget(DisplayObject& object);
    };

    bool placeAround(DisplayObject& object, Scale9Grid* grid, Place* out);
    bool enterFromStage(DisplayObject& object, Scale9Grid* grid, Place* place);
    bool enter(DisplayObject& object, const Place& around, Scale9Grid* grid, Place* inside);
    void enterPlane(DisplayObject& object, PlaceInSpace::Part part, Place* inside);
    void leaveDrawing(DisplayObject& object, Place* inside);  // for what is in the object
    DisplayObject* behindMasked(DisplayObject& mask, const DrawContext& around);
    Found search(DisplayObject& object, const Place& around);
    std::optional<Rect> reachOnSurface(const Place& inside) const;
    void searchChildren(DisplayObject& object, const Place& inside, Found* found);
    bool covers(DisplayObject& object, const Place& inside);
    bool isClosed(const DisplayObject& object);
    DisplayObject* closedMovieAround(DisplayObject* object, const DisplayObject& region);

    bool isBehindMask(DisplayObject& object);  // or has none
    bool masksPoint(DisplayObject& mask, const DrawContext& around, Point point, bool whenEmpty,
                    int64_t* joined = nullptr);  // with others, as a part of a mask: what they add up to

    void chooseTarget(DisplayObject& object, const Place& inside, Found* found);
    void chooseText(DisplayObject& text, Found* found);
    bool isOnButton(DisplayObject& button, const Place& inside);
    bool isOnArea(DisplayObject& owner, DisplayObject& area, const Place& inside);

    DisplayList& list_;
    const Point point_;
    bool wantsTarget_ = false, anyClip_ = false;
    SecurityContext* open_ = nullptr;  // the last one that the asker may use
};
