#pragma once

#include <functional>

#include "display/drawing/draw_context.h"
#include "foundation/geometry/point.h"

class DisplayList;
class DisplayObject;
struct Scale9Grid;

// Finds what lies at a point of the stage, by what can be seen there: holes, strokes and masks count.
//
// One object serves one search. It leaves no trace in the objects that it visits. Masks can be hit only where
// they are clips with mouse handlers.
class HitTest {
  public:
    HitTest(DisplayList& list, Point subpixels) : list_(list), point_(subpixels) {}

    bool ignoreVisibility = false;  // hidden objects count too
    bool offStageToo = false;       // what is on no stage counts as standing at the corner of this one
    // Hears of every object whose own shape is there, from back to front.
    std::function<void(DisplayObject&)> onShape;

    // The one in front whose own shape is there: `root`, or one in it. Null: none.
    DisplayObject* findShape(DisplayObject& root);

    // The one that the mouse acts on: a button, a text, a clip with handlers, or what the second script
    // machine lets react. With `anyClip` clips without handlers count where nothing else is found.
    DisplayObject* findMouseTarget(DisplayObject& root, bool anyClip);

  private:
    // Where the search stands: around an object or, once it has been entered, in it.
    struct Place {
        DrawContext context;               // to sub-pixels of the surface that is drawn into there
        Point point;                       // on that surface
        const Scale9Grid* grid = nullptr;  // or none
        bool inMask = false;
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
    Found search(DisplayObject& object, const Place& around);
    void searchChildren(DisplayObject& object, const Place& inside, Found* found);
    bool covers(DisplayObject& object, const Place& inside);

    bool isBehindMask(DisplayObject& object);  // or has none
    bool masksPoint(DisplayObject& mask, const DrawContext& around, Point point, bool whenEmpty);

    void chooseTarget(DisplayObject& object, const Place& inside, Found* found);
    void chooseText(DisplayObject& text, Found* found);
    bool isOnButton(DisplayObject& button, const Place& inside);
    bool isOnArea(DisplayObject& owner, DisplayObject& area, const Place& inside);

    DisplayList& list_;
    const Point point_;
    bool wantsTarget_ = false, anyClip_ = false;
    bool isArea_ = false;  // the search is for a button's area, which need not be seen
};
