#pragma once

#include "foundation/matrix.h"
#include "foundation/point.h"
#include "foundation/rect.h"

class DisplayObject;
struct DrawContext;
struct Scale9Grid;

// What a display object does by the kind of its character.
//
// Each kind has one constant, defined in the file that draws the kind and listed in character_kind.cpp.
// Members may be null: then nothing is drawn, and for the rest the common way of DisplayObject holds.
struct CharacterKindOps {
    struct DrawRequest {
        const DrawContext& context;  // from the object itself to sub-pixels
        const Scale9Grid* grid;      // or null
        bool transient;              // for a hit test: the next ordinary draw builds the cache anew
        bool clipOnly;               // geometry only, for masks: no strokes
    };

    // Fills the object's render cache with edges and fills. Paints nothing.
    void (*draw)(DisplayObject& object, const DrawRequest& request);
    // Whether a point in sub-pixels is on the object. Null: whether its render cache covers the point.
    bool (*hitTest)(DisplayObject& object, const DrawContext& context, Point point);
    // Bounds in the object's own space. Null: those of the character.
    void (*bounds)(const DisplayObject& object, bool withStrokes, Rect* out);
};

const CharacterKindOps& characterKind(int kind);  // for a CharacterKind
