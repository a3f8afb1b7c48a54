/*
 * Lets scripts put clips into other clips, restack, play and drag them, and ask what they were
 * loaded from. The attaching and creating methods convert their arguments, look up the parent and
 * hand over to placeClip, which describes the new child in a placement record for the display
 * list. Scripts count depths from their own zero, while the list stores them shifted by
 * kFirstDepth; storedDepth makes that shift, and getNextHighestDepth undoes it. The remaining
 * methods mostly pass a request on to the clip's timeline or to the player.
 */
#include "vm1/builtins/clip/movie_clip.h"

#include <algorithm>
#include <memory>

#include "bitmap/data/shown_bitmaps.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/placement_record.h"
#include "foundation/strings/byte_text.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/exports.h"
#include "player/movie/movie.h"
#include "vm1/builtins/bitmap/bitmap_data.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// MovieClip: clips that scripts make and move between depths, the playhead and dragging.

int32_t storedDepth(Ork1NativeCall& call, uint32_t argument) {
    // Added as unsigned numbers because a signed overflow would be undefined. A sum beyond the
    // largest int32_t comes out negative, which callers that test for depths below 0 then refuse.
    return int32_t(uint32_t(call.machine().toInt32(call.argument(argument))) + kFirstDepth);
}

DisplayObject* placeClip(Player& player, DisplayObject& parent, Character* character, Ork1Atom name,
                         int32_t depth, Ork1Object* initObject) {
    PlacementRecord record;
    record.flags = PlacementRecord::kCharacter | PlacementRecord::kName | PlacementRecord::kByScript;
    record.character = character;
    record.depth = depth;
    record.name = name.plain();
    record.initObject = initObject;
    // Whether the matrix holds floating-point numbers depends on the rules the player applies, not
    // on the character.
    record.matrix.setIdentity(player.version8RulesApply());
    record.clipDepth = parent.ext->clipDepth;  // what is put into a mask belongs to it
    // What lies at this depth makes way first, since the new child is to take its place. Callers
    // therefore check their arguments before they come here: once this has run, the old child is
    // gone even if placing fails.
    parent.removeChildAtDepth(depth);
    return player.displayList.placeCharacter(&parent, record);
}

void removeMovieClip(Ork1NativeCall& call) {
    call.machine().removeClipForScript(call.thisClip());
}

namespace {

constexpr int32_t kLastDepth = 2130706428;  // the player has its own objects above

Ork1Object* initObject(Ork1NativeCall& call, uint32_t argument) {
    // A missing argument gives null, meaning no members to copy, and is told apart from one that
    // is passed and has to be converted.
    Ork1Atom value = call.argument(argument);
    return argument < call.argumentCount ? call.machine().toObject(&value) : nullptr;
}

// Callers test the outcome of toName with this before they use it to name a clip.
bool isName(Ork1Atom name) {
    return name.type() == Ork1Atom::kName;
}

// --- New clips. Movies up to version 5 get no answer

Ork1Atom newClip(Ork1NativeCall& call, DisplayObject* object) {
    // An object without a timeline of its own is still placed, but the script gets undefined for
    // it.
    const bool answers = object && object->hasOwnTimeline() && call.machine().version() >= 6;
    return answers ? call.machine().clipAtom(object->timeline) : Ork1Atom::undefined();
}

void attachMovie(Ork1NativeCall& call) {
    if (call.argumentCount < 3) return;
    Ork1Machine& machine = call.machine();
    const OwnedText linkageName = machine.toCString(call.arguments[0]);
    const Ork1Atom name = machine.toName(call.arguments[1]);
    const int32_t depth = storedDepth(call, 2);
    Ork1Object* const from = initObject(call, 3);
    DisplayObject* const parent = call.thisClip();
    // Each refusal comes before placeClip, so a failed call leaves the clip that already lies at
    // this depth in place. The same holds for an unknown linkage name further down.
    if (!parent || !linkageName || !isName(name) || depth > kLastDepth) return;
    // Movies up to version 5 may still attach below stored depth 0.
    if (depth < 0 && machine.version() >= 6) return;
    Character* character = findExportFor(call.asker(), *parent->timeline, linkageName.get());
    if (character) call.result = newClip(call, placeClip(call.player, *parent, character, name, depth, from));
}

void createEmptyMovieClip(Ork1NativeCall& call) {
    if (call.argumentCount < 2) return;
    const Ork1Atom name = call.machine().toName(call.arguments[0]);
    const int32_t depth = storedDepth(call, 1);
    DisplayObject* const parent = call.thisClip();
    if (!parent || !isName(name)) return;
    Character* const character = parent->timeline->movie->emptySpriteCharacter();
    call.result = newClip(call, placeClip(call.player, *parent, character, name, depth, nullptr));
}

ShownBitmap::Snapping pixelSnapping(Ork1NativeCall& call, uint32_t argument) {
    const OwnedText text = call.machine().toCString(call.argument(argument));
    // Case does not matter, and any other text, or none, means snapping only while unscaled.
    if (text && equalsNoCase(text.get(), "never")) return ShownBitmap::kNever;
    return text && equalsNoCase(text.get(), "always") ? ShownBitmap::kAlways : ShownBitmap::kWhenUnscaled;
}

void attachBitmap(Ork1NativeCall& call) {
    const std::shared_ptr<BitmapData> bitmap = ork1BitmapDataOfAtom(call.argument(0));
    if (!bitmap || call.argumentCount < 2) return;
    const int32_t depth = storedDepth(call, 1);
    const ShownBitmap::Snapping snapping = pixelSnapping(call, 2);
    const bool smooth = call.machine().toBoolean(call.argument(3));
    DisplayObject* const parent = call.thisClip();
    // The bitmap is tested after the conversions, because a script that they run may have disposed
    // of it. Negative depths are refused here in every version, unlike in attachMovie.
    if (!parent || !bitmap->isValid() || depth < 0) return;
    // Each attached bitmap gets a character made for it alone. Until the object is placed this
    // pointer owns it, so that a failed placement frees it on return.
    std::unique_ptr<Character> character = AttachedBitmap::makeCharacter(parent->timeline->movie);
    DisplayObject* object =
        placeClip(call.player, *parent, character.get(), Ork1Atom::undefined(), depth, nullptr);
    if (!object) return;
    character.release();  // the object has it now
    AttachedBitmap::attach(*object, bitmap, snapping, smooth);
}

void duplicateMovieClip(Ork1NativeCall& call) {
    const Ork1Atom name = call.machine().toName(call.argument(0));
    const int32_t depth = storedDepth(call, 1);
    Ork1Object* const from = initObject(call, 2);
    DisplayObject* const clip = call.thisClip();
    if (!clip || !call.argumentCount || !isName(name)) return;
    call.result = newClip(call, call.machine().duplicateClip(clip->timeline, name, depth, from));
}

// --- Depths

void getNextHighestDepth(Ork1NativeCall& call) {
    DisplayObject* const clip = call.thisClip();
    if (!clip) return;
    DisplayList& list = call.player.displayList;
    // The search is made for its side effect: it aims just past the last depth open to scripts,
    // and lastFound is then the highest child below that. A child at script depth 4 gives 5. If
    // there is none, or the highest lies below the scripts' zero, the answer is 0.
    list.findDepth(clip, kLastDepth + 1);
    const DisplayObject* const last = list.lastFound.get();  // the one before that depth
    call.result = call.machine().integer(last ? std::max(last->depth - kFirstDepth + 1, 0) : 0);
}

void getInstanceAtDepth(Ork1NativeCall& call) {
    if (call.argument(0).isUndefined()) return;
    const int32_t depth = storedDepth(call, 0);
    DisplayObject* const clip = call.thisClip();
    if (!clip || depth > kLastDepth) return;
    DisplayObject* child = *call.player.displayList.findDepth(clip, depth);
    // The search can end at a child of another depth, hence the comparison. Children without a
    // timeline, such as plain shapes, are not handed out.
    if (!child || child->depth != depth || !child->hasOwnTimeline()) return;
    const Ork1Atom value = call.machine().clipAtom(child->timeline);
    Ork1Object* object = child->timeline->scriptObject;
    // The clip is named only to scripts that may access its object; others get no result, as if
    // the depth were empty.
    if (object && call.machine().canAccessObject(object, Access::kName)) call.result = value;
}

void swapDepths(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    const Ork1Atom target = call.arguments[0];
    int32_t depth;
    // Only a real number is a depth. A text such as "5" is taken as the name of a clip, which must
    // then have the same parent.
    if (target.isNumber()) {
        depth = storedDepth(call, 0);
    } else {
        const DisplayObject* other = call.clipNamedBy(target);
        const DisplayObject* clip = call.clipNamedBy(call.thisValue);
        if (!other || !clip || other->parent != clip->parent) return;
        depth = other->depth;
    }
    const DisplayObject* clip = call.clipNamedBy(call.thisValue);
    // Tests the range alone, not whether the depth is empty. Both depths must pass, so a clip that
    // lies outside the scripts' range cannot be swapped into it.
    auto isFree = [](int32_t d) { return d >= 0 && d <= kLastDepth; };
    if (!clip || !isFree(clip->depth) || !isFree(depth) || !call.machine().mayReplace(*clip)) return;
    call.player.displayList.swapDepths(clip->parent, clip->depth, clip->parent, depth);
}

// --- The playhead

void play(Ork1NativeCall& call) {
    if (const DisplayObject* clip = call.thisClip()) clip->timeline->play();
}

void stop(Ork1NativeCall& call) {
    if (const DisplayObject* clip = call.thisClip()) clip->timeline->stop();
}

void nextFrame(Ork1NativeCall& call) {
    if (const DisplayObject* clip = call.thisClip())
        clip->timeline->gotoFrame(clip->timeline->currentFrame + 1);
}

void prevFrame(Ork1NativeCall& call) {
    if (const DisplayObject* clip = call.thisClip())
        clip->timeline->gotoFrame(clip->timeline->currentFrame - 1);
}

Timeline* gotoFrame(Ork1NativeCall& call) {
    if (!call.argumentCount) return nullptr;
    // Numbers become text too, so that resolveFrame deals with frame numbers and labels alike. It
    // may answer with another timeline than that of this clip, so the jump, and the play that
    // follows in gotoAndPlay, use the one it returns.
    const OwnedText text = call.machine().toCString(call.arguments[0]);
    DisplayObject* const clip = call.thisClip();
    int32_t frame;
    Timeline* timeline =
        clip && text ? call.machine().resolveFrame(text.get(), clip->timeline, &frame) : nullptr;
    if (timeline) timeline->gotoFrame(frame);
    return timeline;
}

void gotoAndStop(Ork1NativeCall& call) {
    // No stop follows the jump here; only gotoAndPlay adds a call of its own.
    gotoFrame(call);
}

void gotoAndPlay(Ork1NativeCall& call) {
    if (Timeline* timeline = gotoFrame(call)) timeline->play();
}

// --- Dragging

void startDrag(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    const bool lockCentre = machine.toBoolean(call.argument(0));
    // The second side decides, not the first: with a left side alone the drag is free, and the
    // sides stay 0. Once it is given, sides that are left out are converted like undefined.
    const bool constrain = !call.argument(2).isUndefined();
    int32_t sides[4] = {};  // left, top, right, bottom
    for (uint32_t i = 0; constrain && i < 4; ++i) sides[i] = machine.toInt32(call.argument(i + 1));
    if (const DisplayObject* clip = call.thisClip()) {
        call.player.startDrag(clip->timeline, lockCentre, constrain, sides[0], sides[1], sides[2], sides[3]);
    }
}

void stopDrag(Ork1NativeCall& call) {
    // Dragging belongs to the player as a whole, so this ends it whichever clip the method is
    // called on.
    call.player.stopDrag();
}

// Movies may call it; videos are attached to objects of their own.
void attachVideo(Ork1NativeCall&) {}

// --- What a clip was loaded from

void getBytesTotal(Ork1NativeCall& call) {
    const DisplayObject* clip = call.thisClip();
    if (!clip) return;
    const Movie& movie = *clip->timeline->movie;
    // Relies on the order of the kinds: those above kMovie are taken as images, whose size is kept
    // by the movie and not counted by timeline.
    const bool isImage = movie.contentKind > Movie::kMovie;
    call.result = call.machine().integer(isImage ? movie.totalBytes : byteCountsOf(*clip->timeline).total);
}

void getBytesLoaded(Ork1NativeCall& call) {
    if (const DisplayObject* clip = call.thisClip())
        call.result = call.machine().integer(byteCountsOf(*clip->timeline).loaded);
}

void getVersion(Ork1NativeCall& call) {
    const DisplayObject* clip = call.thisClip();
    const Movie* movie = clip ? clip->timeline->movie.get() : nullptr;
    const bool isMovie = movie && movie->contentKind == Movie::kMovie;
    // The answer is -1 if there is no clip or if it shows something other than a movie, an image
    // for instance.
    call.result = call.machine().integer(isMovie ? getMovieVersion(movie) : -1);
}

// How a request takes the variables of its clip along: 0 not at all, 1 by GET, 2 by POST.
void methodOfRequest(Ork1NativeCall& call) {
    const OwnedText name =
        call.argument(0).isUndefined() ? nullptr : call.machine().toCString(call.arguments[0]);
    const auto is = [&name](const char* method) { return name && equalsNoCase(name.get(), method); };
    call.result = call.machine().integer(is("get") ? 1 : is("post") ? 2 : 0);
}

constexpr Ork1NativeMethod kMethods[] = {
    {0, attachMovie},         {1, swapDepths},   {6, getBytesTotal}, {7, getBytesLoaded},
    {9, attachVideo},         {12, play},        {13, stop},         {14, nextFrame},
    {15, prevFrame},          {16, gotoAndPlay}, {17, gotoAndStop},  {18, duplicateMovieClip},
    {19, removeMovieClip},    {20, startDrag},   {21, stopDrag},     {22, getNextHighestDepth},
    {23, getInstanceAtDepth}, {24, getVersion},  {25, attachBitmap}, {27, methodOfRequest},
};
// Shares class number 901 with drawingClass, whose own methods begin at 1.
constexpr Ork1NativeMethod kEmptyClipMethods[] = {{0, createEmptyMovieClip}};

}  // namespace

const Ork1NativeClass movieClipClass{900, kMethods};
const Ork1NativeClass emptyClipClass{901, kEmptyClipMethods};
