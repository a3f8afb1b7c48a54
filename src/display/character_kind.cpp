#include "display/character_kind.h"

#include "player/movie/character.h"

// Whoever draws a kind puts its constant here, for example &shapeOps at kShapeKind. The others draw nothing.
static const CharacterKindOps* const kinds[kStageKind + 1] = {};

const CharacterKindOps& characterKind(int kind) {
    static constexpr CharacterKindOps drawsNothing = {};
    bool known = kind >= 0 && kind <= kStageKind && kinds[kind];
    return known ? *kinds[kind] : drawsNothing;
}
