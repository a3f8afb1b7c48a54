/*
 * Lets scripts read and change how the movie is shown: frame rate, scaling, full screen, focus and
 * the stage's own children. The settings live in the player and its parts, not in the StageObject.
 * Many members reach the player through ownedPlayer, which throws unless the caller may access the
 * root movie, so it has to come before a change. Focus and children are judged by the rights to
 * the object concerned instead, and a few harmless queries are open to everybody.
 */
#include "api/display/stage.h"

#include <algorithm>
#include <utility>

#include "api/display/container.natives.h"
#include "api/display/stage.natives.h"
#include "api/events/broadcasts.h"
#include "api/geom/values.h"
#include "api/integration/toplevel.h"
#include "display/display_list.h"
#include "foundation/player_globals.h"
#include "platform/host/window.h"
#include "player/calls/storage.h"
#include "player/core/input.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/core/rendering.h"
#include "player/core/stage_view.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"

namespace ork2 {
namespace {

// These tables serve both directions: enumName looks up the string for a stored value and
// enumValue the value for a string, so one row is enough for a new mode.
constexpr Choice<StageMode::Scale> kScaleModes[] = {{"showAll", StageMode::kShowAll},
                                                    {"noBorder", StageMode::kNoBorder},
                                                    {"exactFit", StageMode::kExactFit},
                                                    {"noScale", StageMode::kNoScale}};
constexpr Choice<bool> kDisplayStates[] = {{"normal", false}, {"fullScreen", true}};
constexpr Choice<int32_t> kColorCorrections[] = {{"default", 0}, {"on", 1}, {"off", 2}};

// The player, for a caller that may access the root movie.
Player& ownedPlayer(NativeCall& call) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    SecurityContext& caller = top.currentSecurityContext();
    SecurityContext* owner = top.player().securityContextOfRoot();
    // If the root has no security context there is nothing to compare with, and the caller gets
    // the player.
    if (owner && !caller.canAccess(owner))
        top.throwSecurityError(ErrorId::kSandboxStage, urlOf(caller), urlOf(*owner));
    return top.player();
}

// Those of older movies always have the window's size.
Point stageSize(const Player& player) {
    // In a window of 800 by 600, a version 9 movie reads 800 by 600, while version 10 reads the
    // size kept in rendering. An empty window falls back on that size too, so older movies do not
    // read 0.
    const Rect window = player.windowRect();
    if (player.movieVersion() >= 10 || window.isEmpty())
        return {player.rendering.stageWidth, player.rendering.stageHeight};
    return {window.width(), window.height()};
}

InteractiveObjectObject* focusedObject(NativeCall& call) {
    return InteractiveObjectObject::of(PlayerToplevel::of(call).player().input.focus.object);
}

// False for a child without a script object.
bool requireAccessToChild(NativeCall& call, const StageObject& stage, int32_t index, const char* operation) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // The cast lets one comparison catch both ends: index -1 becomes 4294967295 and is out of
    // range as well.
    if (uint32_t(index) >= stage.numChildren()) top.throwRangeError(ErrorId::kIndexOutOfBounds);
    const DisplayObjectObject* child = DisplayObjectObject::of(stage.nativeObject->childIndex[index]);
    SecurityContext& caller = top.currentSecurityContext();
    if (child && !caller.canAccess(child->creatorContext)) {
        top.throwSecurityError(ErrorId::kSandboxAccess, operation, urlOf(caller),
                               urlOf(*child->creatorContext));
    }
    return child;
}

}  // namespace

// Called for the error alone; the player it returns is not needed.
void StageNatives::requireOwnerPermissions(NativeCall& call, StageObject*) {
    ownedPlayer(call);
}

// While the settings panel shows, it has the mouse whatever the movie has set: the user must get rid of it.
void StageObject::describeMouse(MouseRules* rules) const {
    DisplayObjectContainerObject::describeMouse(rules);
    // The panel can only switch the children on: with |= a movie's own setting of true survives
    // when no panel shows.
    rules->children |= storage_calls::panel(PlayerToplevel::of(this).player()) != nullptr;
}

void StageNatives::refuse(NativeCall& call, StageObject*) {
    PlayerToplevel::of(call).throwIllegalOperationError(ErrorId::kStageLacksMember);
}

// --- Frames

double StageNatives::get_frameRate(NativeCall& call, StageObject*) {
    return PlayerToplevel::of(call).player().rootMovie->frameRate;
}

// Zero and negative rates become 0.01 frames a second, which is a period of 100000 ms, and rates
// above 1000 become 1000. NaN passes through both comparisons unchanged and is then ignored, as is
// the rate already in force.
void StageNatives::set_frameRate(NativeCall& call, StageObject*, double value) {
    constexpr double kSlowest = 0.01, kFastest = 1000;
    Player& player = ownedPlayer(call);
    const double rate = value <= 0 ? kSlowest : std::min(value, kFastest);
    if (isNaN(value) || rate == player.rootMovie->frameRate) return;
    // Must be worked out before framePeriod changes. With a frame due at 1040 and a period of 40,
    // the last one was at 1000; at 50 frames a second the next is then due at 1020. Counting from
    // the present moment instead would let a script that keeps changing the rate put off the next
    // frame for ever.
    const double lastFrame = player.lifetime.frameDue - player.rootMovie->framePeriod;
    player.rootMovie->frameRate = rate;
    player.rootMovie->framePeriod = 1000 / rate;
    player.setFrameRate();
    player.lifetime.frameDue = lastFrame + player.rootMovie->framePeriod;  // however often it changes
}

// Needs no rights to the root movie. It merely notes the caller's context, which later decides who
// hears the "render" broadcast.
void StageNatives::invalidate(NativeCall& call, StageObject*) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    requestRender(top.vm(), top.currentSecurityContext());
}

// --- The movie in its window

String* StageNatives::get_scaleMode(NativeCall& call, StageObject*) {
    return PlayerToplevel::of(call).enumName(kScaleModes, "scaleMode",
                                             ownedPlayer(call).stageView.stageMode.scale);
}

void StageNatives::set_scaleMode(NativeCall& call, StageObject*, String* value) {
    Player& player = ownedPlayer(call);
    // setStageMode takes scale and alignment together, so the one not being changed is passed back
    // as it is.
    player.setStageMode({PlayerToplevel::of(call).enumValue(kScaleModes, "scaleMode", value),
                         player.stageView.stageMode.alignment});
}

String* StageNatives::get_align(NativeCall& call, StageObject*) {
    const uint8_t alignment = ownedPlayer(call).stageView.stageMode.alignment;
    StringBuilder letters(call.gc());
    // The letters come out in this fixed order, whatever order they were set in: "LT" reads back
    // as "TL".
    for (const char16_t letter : Text(u"TBLR")) {
        if (alignment & StageMode::sideOf(letter)) letters.append(letter);
    }
    return letters.finish();
}

void StageNatives::set_align(NativeCall& call, StageObject*, String* value) {
    Player& player = ownedPlayer(call);
    PlayerToplevel::of(call).checkNullArgument(value, "align");
    // Sides are collected as bits, so the order and repetition of letters make no difference, and
    // an empty string clears the alignment.
    uint8_t alignment = 0;
    for (const char16_t letter : value->view()) alignment |= StageMode::sideOf(letter);
    player.setStageMode({player.stageView.stageMode.scale, alignment});
}

int32_t StageNatives::get_stageWidth(NativeCall& call, StageObject*) {
    return stageSize(ownedPlayer(call)).x;
}

// The value is ignored, but a caller without rights to the root movie still gets the error.
void StageNatives::set_stageWidth(NativeCall& call, StageObject*, int32_t) {
    ownedPlayer(call);
}

int32_t StageNatives::get_stageHeight(NativeCall& call, StageObject*) {
    return stageSize(ownedPlayer(call)).y;
}

void StageNatives::set_stageHeight(NativeCall& call, StageObject*, int32_t) {
    ownedPlayer(call);
}

String* StageNatives::get_quality(NativeCall& call, StageObject*) {
    return call.core.internStringUTF8(ownedPlayer(call).qualityName());
}

void StageNatives::set_quality(NativeCall& call, StageObject*, String* value) {
    // The rights are checked before the value, so a caller without them gets the security error
    // even for null.
    Player& player = ownedPlayer(call);
    PlayerToplevel::of(call).checkNullArgument(value, "quality");
    player.setQuality(value->toUTF8().c_str());
}

bool StageNatives::get_showDefaultContextMenu(NativeCall& call, StageObject*) {
    return ownedPlayer(call).stageView.showMenu;
}

void StageNatives::set_showDefaultContextMenu(NativeCall& call, StageObject*, bool value) {
    ownedPlayer(call).setShowMenu(value);
}

String* StageNatives::get_colorCorrection(NativeCall& call, StageObject*) {
    return PlayerToplevel::of(call).enumName(kColorCorrections, "colorCorrection",
                                             ownedPlayer(call).stageView.colorCorrection);
}

void StageNatives::set_colorCorrection(NativeCall& call, StageObject*, String* value) {
    Player& player = ownedPlayer(call);
    const int32_t correction =
        PlayerToplevel::of(call).enumValue(kColorCorrections, "colorCorrection", value);
    // The whole display is redrawn only if the setting really changes.
    if (std::exchange(player.stageView.colorCorrection, correction) != correction)
        player.displayList.invalidateAll();
}

String* StageNatives::get_colorCorrectionSupport(NativeCall& call, StageObject*) {
    PlayerVmCore& core = PlayerVmCore::of(call.core);
    // Having no display profile from the host is what makes correction unsupported.
    return host::displayProfile(nullptr).empty() ? core.name<"unsupported">() : core.name<"defaultOff">();
}

// --- Full screen

String* StageNatives::get_displayState(NativeCall& call, StageObject*) {
    return PlayerToplevel::of(call).enumName(kDisplayStates, "displayState",
                                             ownedPlayer(call).isFullScreen());
}

void StageNatives::set_displayState(NativeCall& call, StageObject*, String* value) {
    Player& player = ownedPlayer(call);
    PlayerToplevel& top = PlayerToplevel::of(call);
    const bool fullScreen = top.enumValue(kDisplayStates, "displayState", value);
    // This stands in the way of entering full screen only; a script can still ask to leave it
    // while the focus is saved for the panel.
    if (fullScreen && player.input.focus.savedForPanel)
        top.throwSecurityError(ErrorId::kFullScreenWithSettings);
    // The request is judged with the caller's context, and a refusal reaches the script as an
    // error.
    if (!player.requestFullScreen(fullScreen, &top.currentSecurityContext()))
        top.throwSecurityError(ErrorId::kFullScreenNotAllowed);
}

ScriptObject* StageNatives::get_fullScreenSourceRect(NativeCall& call, StageObject*) {
    const Rect& pixels = ownedPlayer(call).stageView.fullScreenSourceRect;
    // An empty rectangle means that none is set, and reads as null.
    return pixels.isEmpty() ? nullptr : newRectangle(PlayerToplevel::of(call), pixels);
}

void StageNatives::set_fullScreenSourceRect(NativeCall& call, StageObject*, ScriptObject* value) {
    Player& player = ownedPlayer(call);
    // Null stores an empty rectangle, which takes an earlier one away.
    Rect pixels = value ? toIntRect(value) : Rect();
    pixels.normalize();
    // In full screen the new value is dropped without an error, so a script has to set it before
    // it switches.
    if (!player.isFullScreen()) player.stageView.fullScreenSourceRect = pixels;
}

uint32_t StageNatives::get_fullScreenWidth(NativeCall& call, StageObject*) {
    return uint32_t(ownedPlayer(call).screenRect().width());
}

uint32_t StageNatives::get_fullScreenHeight(NativeCall& call, StageObject*) {
    return uint32_t(ownedPlayer(call).screenRect().height());
}

// --- Focus

InteractiveObjectObject* StageNatives::get_focus(NativeCall& call, StageObject* self) {
    // Focus on an object the caller may not access reads as null. A script can tell that from no
    // focus by isFocusInaccessible.
    return isFocusInaccessible(call, self) ? nullptr : focusedObject(call);
}

void StageNatives::set_focus(NativeCall& call, StageObject*, InteractiveObjectObject* value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // The caller's context goes along in place of a check by ownedPlayer. A null value, or an
    // object without a native one, passes on null.
    moveFocusFor(top.player(), &top.currentSecurityContext(), value ? value->nativeObject.get() : nullptr);
}

bool StageNatives::isFocusInaccessible(NativeCall& call, StageObject*) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    SecurityContext& caller = top.currentSecurityContext();
    const InteractiveObjectObject* focus = focusedObject(call);
    // Being refused is an ordinary answer here, so warnings are held back. The object must stay a
    // named local, to live until canAccess below has run.
    const ScopedSecurityWarnings quiet(top.player(), false);
    return focus && !caller.canAccess(focus->creatorContext);
}

bool StageNatives::get_stageFocusRect(NativeCall& call, StageObject*) {
    return ownedPlayer(call).displayList.focusRectEnabled;
}

void StageNatives::set_stageFocusRect(NativeCall& call, StageObject*, bool value) {
    Player& player = ownedPlayer(call);
    // An unchanged value costs no redrawing.
    if (std::exchange(player.displayList.focusRectEnabled, value) != value) player.invalidateFocusRect();
}

// --- Children

DisplayObjectObject* StageNatives::removeChildAt(NativeCall& call, StageObject* self, int32_t index) {
    // A child without a script object stays where it is, and the script gets null.
    if (!requireAccessToChild(call, *self, index, "Stage.removeChildAt")) return nullptr;
    return DisplayObjectContainerNatives::removeChildAt(call, self, index);
}

void StageNatives::swapChildrenAt(NativeCall& call, StageObject* self, int32_t index1, int32_t index2) {
    // Both places are checked before anything moves, so an error leaves the order as it was. The
    // result is ignored: a child without a script object can be swapped.
    for (const int32_t index : {index1, index2})
        requireAccessToChild(call, *self, index, "Stage.swapChildrenAt");
    DisplayObjectContainerNatives::swapChildrenAt(call, self, index1, index2);
}

}  // namespace ork2
