// The class of a placed object whose character is linked to none.
#pragma once

#include <optional>

#include "api/display/bitmaps/bitmap.natives.h"
#include "api/display/movie_clip.natives.h"
#include "api/display/ork1_movie.natives.h"
#include "api/display/shape.natives.h"
#include "api/display/simple_button.natives.h"
#include "api/media/video.natives.h"
#include "api/text/text_field.natives.h"
#include "api/text/text_snapshot.natives.h"
#include "display/display_object.h"
#include "player/movie/character.h"

namespace ork2 {

// Decides by the kind of character alone. The character must be there for content of the second
// machine, as it is read without a check.
inline std::optional<ApiClass> defaultClassOf(const DisplayObject& object) {
    // Asked first: content of the first machine gets this one class whatever its character is, and
    // its character is not looked at.
    if (!object.isOrk2Content()) return ORK1MovieNatives::kClass;
    switch (object.character->kind) {
        case kShapeKind:
            return ShapeNatives::kClass;
        case kMorphShapeKind:
            return MorphShapeNatives::kClass;
        case kPlacedBitmapKind:
            return BitmapNatives::kClass;
        case kButtonKind:
            return SimpleButtonNatives::kClass;
        case kEditTextKind:
            return TextFieldNatives::kClass;
        case kStaticTextKind:
            return StaticTextNatives::kClass;
        case kVideoKind:
            return VideoNatives::kClass;
        // Whatever has frames of this kind starts out as a MovieClip, even if it has a single
        // frame.
        case kSpriteKind:
        case kLoadedMovieKind:
        case kStageKind:
            return MovieClipNatives::kClass;
        default:
            // Other kinds have no default class, so callers must be ready for an empty result.
            return {};
    }
}

}  // namespace ork2
