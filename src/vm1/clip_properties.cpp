/*
 * Reads and writes the numbered properties of clips, as plain numbers or as script values. The
 * reader of script values answers texts, booleans and frame counts itself and leaves the rest to
 * getClipPropertyNumber. The writer handles names, a clip's own focus rectangle and the quality
 * text, then turns the value into a number for setClipProperty. That conversion may run scripts,
 * so the display object is fetched again after it. Quality and sound buffer time belong to the
 * whole player, whichever clip is named. Legacy code gets scales and rotation worked out from a
 * fixed-point matrix.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>

#include "display/action_queue.h"
#include "display/clip_names.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/moving.h"
#include "display/stage_space.h"
#include "foundation/geometry/fixed_math.h"
#include "foundation/numbers.h"
#include "foundation/strings/char_buffer.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/rendering.h"
#include "player/core/rights.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "text/classic/bound_variables.h"
#include "vm1/clip_properties.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

namespace {

// What scripts set there holds for the whole player.
bool isMainClip(const DisplayObject& object) {
    // An object without a character counts as the stage, as it does in getClipProperty.
    return !object.character || object.character->kind == kStageKind || isOldGuest(object);
}

Matrix fixedMatrix(const DisplayObject& object) {
    // A copy, so that the object's own matrix keeps its precision.
    Matrix matrix = object.matrix;
    matrix.toFixed();
    return matrix;
}

// The length of a column, with the sign that the scale was set with: the column alone does not tell it.
double legacyScale(int32_t x, int32_t y, double scale) {
    // A length of 65536 gives 100, one of 32768 gives 50. From 21474836 on the product is held at
    // 2147483600, since 21474837 * 100 would no longer fit into 32 bits; the result then stays
    // just below 32768.
    const int32_t length = Point{x, y}.length();
    return std::copysign((length >= 21474836 ? 2147483600 : length * 100) / 65536.0, scale);
}

// The direction of the first column, which a negative scale turns round. Without a length it has none.
double legacyRotation(DisplayObject& object) {
    const Matrix m = fixedMatrix(object);
    // With a scale below 0 both parts change their sign, which turns the angle by 180 degrees: the
    // column (-65536, 0) is read as (65536, 0) and gives 0.
    const int32_t sign = object.xScale < 0 ? -1 : 1;
    return m.a || m.b ? fixedAtan2(sign * m.b, sign * m.a) / 65536.0
                      : transformOf(object, DisplayObject::kRotation);
}

double legacyTransform(DisplayObject& object, uint32_t property) {
    const Matrix m = fixedMatrix(object);
    if (property == kXScale) return legacyScale(m.a, m.b, object.xScale);
    return property == kYScale ? legacyScale(m.c, m.d, object.yScale) : legacyRotation(object);
}

const char* qualityText(const Player& player) {
    // "BEST" has no level of its own: it is level 2 or higher with bestQuality set. The level is
    // clamped to 0 to 2, so the table is not read past its ends.
    constexpr const char* kNames[] = {"LOW", "MEDIUM", "HIGH"};
    return player.rendering.quality >= 2 && player.rendering.bestQuality
               ? "BEST"
               : kNames[std::clamp(player.rendering.quality, 0, 2)];
}

}  // namespace

void settleSize(const Timeline& clip, int32_t property) {
    const DisplayObject* object = clip.displayObject;
    if (!object) return;
    const bool isPlace = property == kX || property == kY;  // a field may grow to its left
    if (property == kWidth || property == kHeight || (isPlace && object->isTextField()))
        updateSelfSizingFields(*object);
}

// --- Reading

double Ork1Machine::getClipPropertyNumber(DisplayObject* object, uint32_t index) {
    if (!object) return 0;
    switch (index) {
        case kX:
            return twipsToPixels(shownPosition(*object).x);
        case kY:
            return twipsToPixels(shownPosition(*object).y);
        case kXScale:
        case kYScale:
        case kRotation:
            // For legacy code these three come from the fixed-point matrix; other code falls
            // through to the stored transform.
            if (isLegacyCode()) return legacyTransform(*object, index);
            [[fallthrough]];
        case kWidth:
        case kHeight:
            return transformOf(*object, DisplayObject::TransformProperty(index));
        case kAlpha:
            return alphaOf(*object);
        case kVisible:
            return object->hasFlag(DisplayObject::kVisible);
        case kXMouse:
            return twipsToPixels(mouseIn(*object).x);
        case kYMouse:
            return twipsToPixels(mouseIn(*object).y);
        default:
            // A property without a case above, such as kCurrentFrame, gives 1 here; its proper
            // value comes from getClipProperty.
            return index >= kClipPropertyCount && index <= 25 ? 0 : 1;
    }
}

bool Ork1Machine::getClipProperty(Timeline* clip, uint32_t index, Ork1Atom* out) {
    *out = Ork1Atom::undefined();
    DisplayObject* object = clip->displayObject;
    // False means that nothing could be looked up. True may still come with undefined in `out`: a
    // button or text field has no frames to tell of.
    if (index >= kClipPropertyCount || !clip->movie || !object) return false;
    const int32_t movieVersion = getMovieVersion(clip->movie);
    const CharacterKind kind = object->character ? object->character->kind : kStageKind;
    const bool hasFrames = kind != kEditTextKind && kind != kButtonKind;

    switch (index) {
        case kCurrentFrame:
            // currentFrame counts from 0 and scripts count from 1. A value below 0 is taken for
            // the first frame, so -1 and 0 both read as 1.
            if (hasFrames) *out = integer(std::max(clip->currentFrame, 0) + 1);
            return true;
        case kTotalFrames:
            if (hasFrames) *out = integer(clip->frameCount);
            return true;
        case kFramesLoaded:
            // Held to frameCount, so that it does not exceed what kTotalFrames gives.
            if (hasFrames) *out = integer(std::min(clip->framesLoaded(), clip->frameCount));
            return true;
        case kVisible:
            *out = Ork1Atom::boolean(object->hasFlag(DisplayObject::kVisible));
            return true;
        case kTarget: {
            CharBuffer path;
            getTargetPath(clip, '/', &path, staysInside(clip));
            *out = text(path.text(), movieVersion);
            return true;
        }
        case kName: {
            // An old guest does not show its name: it reads as empty, like a name that is no name
            // atom.
            const Ork1Atom name = object->name.get().plain();
            *out = name.tag() == Ork1Atom::kName && !isOldGuest(*object) ? name : Ork1Atom::name(emptyString);
            return true;
        }
        case kDropTarget:
            if (hasFrames) *out = text(object->ext->dropTargetPath.get(), movieVersion);
            return true;
        case kUrl:
            *out = text(clip->movie->url.text.text(), movieVersion);
            return true;
        // Levels 0 and 1 read as 0, level 2 as 1, or as 2 with bestQuality. setClipProperty turns
        // these numbers back into the same state, except that level 1 becomes 0.
        case kHighQuality:
            *out = integer(player.rendering.quality < 2 ? 0 : player.rendering.bestQuality ? 2 : 1);
            return true;
        case kFocusRect: {
            const bool shown = player.displayList.focusRectEnabled;
            // Up to version 5 this is the player's setting as a number. From version 6 on, main
            // clips give it as a boolean, and other clips give their own, where a value below 0
            // means unset and reads as null.
            if (movieVersion <= 5) {
                *out = integer(shown);
            } else if (isMainClip(*object)) {
                *out = Ork1Atom::boolean(shown);
            } else {
                const int8_t own = object->ext->focusRect;
                *out = own < 0 ? Ork1Atom::null() : Ork1Atom::boolean(own);
            }
            return true;
        }
        case kSoundBufferTime:
            *out = integer(player.playback.soundBufferTime);
            return true;
        case kQuality:
            *out = text(qualityText(player), movieVersion);
            return true;
        default:
            *out = number(getClipPropertyNumber(object, index));
            return true;
    }
}

// --- Writing

// What legacy code reads is a little off. A scale that it only writes back stays, or the clip would shrink
// step by step.
static bool isWrittenBack(DisplayObject& object, uint32_t scale, double value) {
    // One step of a legacy scale is 100 / 65536, about 0.0015. A value as close as this is
    // therefore the one that was read, not its neighbour.
    constexpr double kSame = 1e-6;
    return object.player().ork1->isLegacyCode() && std::abs(value - legacyTransform(object, scale)) < kSame;
}

void Ork1Machine::setClipProperty(DisplayObject* object, uint32_t index, double value) {
    if (!object) return;
    switch (index) {
        case kX:
            return setX(*object, value);
        case kY:
            return setY(*object, value);
        case kXScale:
        case kYScale:
            if (isWrittenBack(*object, index, value)) {
                // The scale is left alone, but the clip still counts as controlled by scripts.
                object->flags |= DisplayObject::kScriptControlled;
                return;
            }
            [[fallthrough]];
        case kRotation:
        case kWidth:
        case kHeight:
            return setTransform(*object, DisplayObject::TransformProperty(index), value);
        case kAlpha:
            return setAlpha(*object, value);
        case kVisible:
            return setVisible(*object, value != 0);
        case kHighQuality:
            // A value of 0 gives level 0, 1 gives level 2, and 2 gives level 2 with bestQuality.
            player.rendering.quality = value != 0 ? 2 : 0;
            player.rendering.bestQuality = value > 1.5;
            return player.recalcLayout();
        case kFocusRect:
            // An unchanged setting returns early, which spares redrawing everything.
            if (player.displayList.focusRectEnabled == (value != 0)) return;
            player.displayList.focusRectEnabled = value != 0;
            player.invalidateFocusRect();
            return player.displayList.invalidateAll();
        case kSoundBufferTime:
            if (mayUseStage()) player.playback.soundBufferTime = truncToInt(value);
            return;
        default:
            // Properties that can only be read, such as kTotalFrames or kXMouse, end here without
            // effect.
            return;
    }
}

void Ork1Machine::setClipMemberByName(Timeline* clip, int32_t property, Ork1Atom value) {
    DisplayObject* object = clip->displayObject;
    // These cannot be written. Leaving before the value is converted also means that none of its
    // scripts run.
    if (!object || property == kTarget || property == kDropTarget || property == kUrl) return;
    // The player's own content is moved by nobody else.
    const SecurityContext* its = clip->scriptObject ? clip->scriptObject->securityContext.get() : nullptr;
    if (its && its->isTrusted() && player.rights.asker && player.rights.asker != its) return;
    switch (property) {
        case kName:
            return renameClip(clip, toName(value));
        case kFocusRect: {
            // Here the clip has no setting of its own; `break` leads on to the player's, which is
            // written as a number below.
            if (getMovieVersion(clip->movie) < 6 || isMainClip(*object)) break;
            // -1 takes the clip's own setting away, so that it reads as null again; 0 and 1 set
            // it.
            const int8_t own = value.isUndefined() || value.isNull() ? -1 : toBoolean(value);
            if (own == object->ext->focusRect) return;
            object->setFocusRect(own);
            player.invalidateFocusRect();
            return player.displayList.invalidateAll();
        }
        case kQuality: {
            OwnedText name = toCString(value);
            return player.setQuality(name.get());
        }
        default:
            break;
    }
    const double number = toNumber(value, true);  // may remove the clip
    // After the conversion, since its scripts may have written into the clip's texts.
    settleSize(*clip, property);
    // The object is fetched anew because the one from above may be gone; setClipProperty accepts
    // null. NaN leaves the property as it is.
    if (!isNaN(number)) setClipProperty(clip->displayObject, uint32_t(property), number);
}

bool hasPassedOnName(DisplayObject& object) {
    // The name is still its own as long as the lookup in the parent comes back with this very
    // object.
    return object.parent && isLeaving(object) &&
           object.player().ork1->childClip(object.parent, object.name, Ork1Machine::kOfNext) != &object;
}

void Ork1Machine::renameClip(Timeline* clip, Ork1Atom name) {
    // Goes through the callers as well as the innermost context, since each of them may have the
    // clip as its target.
    for (Ork1ActionContext* context = player.displayList.actions.currentContext; context;
         context = context->previous) {
        if (context->target == clip) context->target = nullptr;  // `this` is made anew
    }
    DisplayObject* const object = clip->displayObject;
    if (!object || !mayPlace(*object)) return;  // the script that gave the name has removed it
    // Has to come before setClipName, while the old name is still there.
    keepFirstName(*object);
    setClipName(*object, name);
    // Told last, so that the callback finds the new name in place.
    if (onClipRenamed) onClipRenamed(*object);
}
