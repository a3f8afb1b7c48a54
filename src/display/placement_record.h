#pragma once

#include <cstdint>

#include "foundation/geometry/matrix.h"
#include "raster/color_transform.h"
#include "raster/scan/blend_groups.h"
#include "vm1/object/ork1_atom.h"

struct Character;
class DisplayObjectFilterList;
class GCRefCounted;
class Ork1Object;
class SecurityContext;

// A display object as somebody wants it: what a placement tag says, or a script, a button's state, a seek.
//
// Lives on its maker's stack and owns nothing. Fields whose flag is clear hold their defaults.
struct PlacementRecord {
    enum Flag : uint32_t {
        kMove = 0x1,  // change the object at the depth; with kCharacter also what it shows
        kCharacter = 0x2,
        kMatrix = 0x4,
        kColorTransform = 0x8,
        kRatio = 0x10,
        kName = 0x20,
        kClipDepth = 0x40,
        kClipActions = 0x80,
        kFilters = 0x100,
        kBlendMode = 0x200,
        kCacheAsBitmap = 0x400,
        kClassName = 0x800,   // tags only: resolved to `character` by the movie reader
        kImage = 0x1000,      // tags only: a bitmap, wrapped by the movie reader
        kOwnMovie = 0x10000,  // a loaded movie's root clip gets a movie instance of its own
        kByScript = 0x20000,  // asked for by code that runs: the object is ready when that goes on
    };

    Matrix matrix;
    ColorTransform colorTransform;
    uint32_t flags = 0;
    Character* character = nullptr;  // needed for a new object
    int32_t depth = 0;
    uint16_t ratio = 0;
    uint16_t clipDepth = 0;  // masks its siblings up to that depth; 0: no mask
    bool scriptControlled = false;
    bool levelRoot = false;
    bool cacheAsBitmap = false;
    uint8_t blendMode = kBlendNormal;
    Ork1Atom name = Ork1Atom::undefined();  // an interned one
    Ork1Object* initObject = nullptr;       // its members go to the new clip's script object
    const DisplayObjectFilterList* filters = nullptr;
    GCRefCounted* ork2Object = nullptr;  // the second machine's object for it

    // The clip-action records: from their leading 16 bits on, in the movie's own bytes.
    const uint8_t* clipActions = nullptr;
    uint32_t clipActionsLength = 0;
    uint32_t clipActionsOffset = 0;  // in the movie, for the debugger
    int32_t movieVersion = 0;        // of the movie they come from: their flags' width
    SecurityContext* clipActionsContext = nullptr;
};
