/*
 * Holds a compile-time table from character kind to the functions that draw and measure it, and
 * chooses the entry for a display object by what it shows at the moment.
 */
#include "display/character_kind.h"

#include <array>

#include "display/display_object.h"
#include "player/movie/character.h"

extern const CharacterKindOps shapeOps, morphShapeOps, staticTextOps, textFieldOps, videoOps, placedBitmapOps,
    graphicsOps, textLineOps;

static constexpr CharacterKindOps drawsNothing = {};

// Whoever draws a kind puts its constant here.
static constexpr auto kinds = [] {
    // Indexed by the kind itself without a check, so kStageKind has to be the greatest kind asked
    // for; a larger one listed here fails to compile.
    std::array<const CharacterKindOps*, kStageKind + 1> table{};
    table.fill(&drawsNothing);
    table[kShapeKind] = &shapeOps;
    table[kSpriteKind] = table[kLoadedMovieKind] = table[kStageKind] = &graphicsOps;
    table[kMorphShapeKind] = &morphShapeOps;
    table[kStaticTextKind] = &staticTextOps;
    table[kEditTextKind] = &textFieldOps;
    table[kTextLineKind] = &textLineOps;
    table[kVideoKind] = &videoOps;
    table[kPlacedBitmapKind] = &placedBitmapOps;
    return table;
}();

const CharacterKindOps& characterKind(CharacterKind kind) {
    return *kinds[kind];
}

const CharacterKindOps& contentOf(const DisplayObject& object) {
    // An object without a character gets graphicsOps, as a sprite does.
    if (!object.character) return characterKind(kStageKind);
    const Character& character = *object.character;
    // A shape that a script has made holds nothing else, drawn in or not.
    const bool isDrawing = character.kind == kShapeKind && (object.ext->graphics || !character.data);
    return characterKind(isDrawing ? kSpriteKind : character.kind);
}
