#pragma once

#include <cstdint>

#include "bitmap/filters/filter.h"
#include "foundation/geometry/matrix.h"
#include "foundation/geometry/rect.h"

class DisplayObject;

// How large the picture of an object with a cache is.
//
// Rectangles are sub-pixels, from the corner of the pixel that the object's origin lies in, so they hold
// wherever the object moves. Where in that pixel the origin lies is the picture's phase.
struct PictureLayout {
    struct Phase : Point {
        int16_t restX = 0, restY = 0;  // see Matrix

        bool operator==(const Phase&) const = default;
        void putInto(Matrix* matrix) const {
            matrix->restX = restX;
            matrix->restY = restY;
        }
    };

    // What is the same for all pictures of one stage, or of one plane in space.
    struct Units {
        int32_t pixel = 1;  // in sub-pixels
        FilterScale filterScale;

        static Units of(const DisplayObject& object);

        bool operator==(const Units&) const = default;
        // Of the pixel that the origin lies in. Where a window enlarges its movie, pictures that move
        // together have other phases, and must all cross to the next pixel at once.
        Point cornerOf(const Matrix& matrix, const Phase& phase) const;
        Phase phaseOf(const Matrix& matrix) const {
            return {{matrix.tx & (pixel - 1), matrix.ty & (pixel - 1)}, matrix.restX, matrix.restY};
        }
        Rect snapOutward(const Rect& rect) const;
    };

    // `around` maps from the object's parent to sub-pixels.
    static PictureLayout of(DisplayObject& object, const Matrix& around, const Phase& phase,
                            const Units& units);

    // What the object's mask leaves open of an area around it; both in the units of `around`.
    static Rect seenThroughMask(DisplayObject& object, const Matrix& around, const Rect& area,
                                const Units& units);

    bool operator==(const PictureLayout&) const = default;

    Phase phase;
    Rect picture;   // whole pixels; empty: there is nothing to show
    Rect filtered;  // the same, with what the filters add
    Rect boxes;     // the same without letters that stand out of their text fields, where a background ends
    Rect frame;     // twips of the object: its scroll rectangle at (0, 0), or a background that is turned
    // What shapes and bitmaps in the object cover, in its twips, so that what touches in the movie has one
    // side in the window. Empty where the window does not enlarge it, and for pictures that do not end with
    // their content.
    Rect box;

    // Digests of where things are that do not move with the object; 0: there are none. The picture holds only
    // while they stay.
    uint64_t eye = 0;           // as seen from what is in space
    uint64_t masks = 0;         // from outside
    bool masksOutside = false;  // a mask in the object covers something that is not

    bool standsAlone() const { return !eye && keepsToItself(); }
    bool keepsToItself() const { return !masks && !masksOutside; }
    Rect filteredInTwips(const Units& units) const;  // of a picture in space
};

// Whether an object is a text field that its background fills up to its sides. With fonts of the device that
// ends with whole pixels.
bool isTextWithGround(const DisplayObject& object);

// Whether an object is a text field with a border, which stands out of its sides.
bool isTextWithBorder(const DisplayObject& object);

// Whether an object counts for the box of a picture around it.
bool isSeenInBox(const DisplayObject& object);

// Of the movie that an object belongs to.
int owningMovieVersion(const DisplayObject& object);
