#pragma once

#include <cstdint>

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/rect.h"

enum CharacterKind : uint8_t;
class DisplayObject;
struct DrawContext;
struct FillColorRecord;
class RenderPass;
struct Scale9Grid;

enum LineSorts : uint8_t {
    kScalingLines = 1,  // grow with the object
    kFixedLines = 2,    // keep their width, in one direction at least
};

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

    // Fills the object's render cache with edges and fills. Paints nothing. False: the movie's data are
    // damaged; what was made until then stays.
    bool (*draw)(DisplayObject& object, const DrawRequest& request) = nullptr;
    // For what cannot go through the render cache: adds the object to the pass by itself. False: not this
    // time.
    bool (*render)(DisplayObject& object, RenderPass& pass, DrawContext& context,
                   FillColorRecord* clip) = nullptr;
    // Bounds in the object's own space. Null: those of the character.
    void (*bounds)(const DisplayObject& object, bool withStrokes, Rect* out) = nullptr;
    uint8_t (*lines)(const DisplayObject& object) = nullptr;  // LineSorts in it; null: maybe both
};

const CharacterKindOps& characterKind(CharacterKind kind);

// For what the object shows. A drawing that a script has made in a shape stands in the place of the shape.
const CharacterKindOps& contentOf(const DisplayObject& object);
