#pragma once

#include <cstdint>

#include "bitmap/filters/filter.h"
#include "foundation/geometry/matrix.h"
#include "foundation/geometry/rect.h"

class DisplayObject;

// How large the cached picture of an object is.
//
// Rectangles are in sub-pixels, and begin at the corner of the pixel that the object's origin lies in. So
// they hold wherever the object moves. Where in that pixel the origin lies is the picture's phase.
struct PictureLayout {
    struct Phase : Point {
        int16_t restX = 0, restY = 0;  // parts of a sub-pixel, as in Matrix

        bool operator==(const Phase&) const = default;
        void putInto(Matrix* matrix) const {
            matrix->restX = restX;
            matrix->restY = restY;
        }
    };

    // What is the same for all pictures of one stage, or of one plane in space.
    struct Units {
        int32_t pixel = 1;        // its length in sub-pixels
        FilterScale filterScale;  // pixels of the picture for each pixel of the movie

        static Units of(const DisplayObject& object);

        bool operator==(const Units&) const = default;
        // The corner of the pixel that the object's origin lies in. In a window that enlarges the movie the
        // way since the phase is rounded instead: pictures that move together have different phases there,
        // and must still all step to the next pixel at the same time.
        Point cornerOf(const Matrix& matrix, const Phase& phase) const;
        Phase phaseOf(const Matrix& matrix) const {
            return {{matrix.tx & (pixel - 1), matrix.ty & (pixel - 1)}, matrix.restX, matrix.restY};
        }
        Rect snapOutward(const Rect& rect) const;  // to whole pixels
    };

    // Measures an object. `around` leads from its parent to sub-pixels.
    static PictureLayout of(DisplayObject& object, const Matrix& around, const Phase& phase,
                            const Units& units);

    // The part of `area` that the object's mask leaves open. Both lie where `around` leads to.
    static Rect seenThroughMask(DisplayObject& object, const Matrix& around, const Rect& area,
                                const Units& units);

    bool operator==(const PictureLayout&) const = default;

    Phase phase;
    Rect picture;   // whole pixels; empty: there is nothing to show
    Rect filtered;  // `picture` with what its filters add around it
    // `filtered` without letters that stand out of their text fields. An object around this one with a
    // background fills that only so far.
    Rect boxes;
    // The scroll rectangle, moved to (0, 0), or else the background of an object that is turned. In twips of
    // the object; empty: neither.
    Rect frame;
    // What shapes and bitmaps in the object cover, in its twips. Pictures that touch in the movie have such
    // boxes that touch, too, and StraightSides joins them in the window. Empty where the window does not
    // enlarge the movie, and where the picture does not end with its content.
    Rect box;

    // Some pictures depend on things that do not move with the object, and hold only while these stay. So
    // here are digests of where they were; 0: there are none.
    uint64_t eye = 0;           // the eye, as it sees objects in space that are in the picture
    uint64_t masks = 0;         // masks outside of the picture that cut something in it
    bool masksOutside = false;  // a mask in the picture cuts something outside of it

    bool keepsToItself() const { return !masks && !masksOutside; }  // no mask reaches in or out
    bool standsAlone() const { return !eye && keepsToItself(); }    // nothing outside counts for the picture
    Rect filteredInTwips(const Units& units) const;                 // for a picture in space
};

// Whether an object is a text field that its background fills exactly. One with device fonts is not: there
// the background ends with whole pixels.
bool isTextWithGround(const DisplayObject& object);

// Whether an object is a visible text field with a border. That is drawn around the field.
bool isTextWithBorder(const DisplayObject& object);

// Whether an object counts for the box of a picture around it: not while it is invisible, and no plain text.
bool isSeenInBox(const DisplayObject& object);

// The version of the movie that an object belongs to.
int owningMovieVersion(const DisplayObject& object);
