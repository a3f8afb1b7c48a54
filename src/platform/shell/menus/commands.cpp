/*
 * Holds one table that says of each Command when it can be chosen, when it has a check mark and
 * what it does. isEnabled, isChecked and both forms of run find the row by the command's number
 * and call the function there. run does not ask isEnabled; a caller that needs the answer has to
 * ask first. The form of run with a point lets the row's function know that the command comes from
 * a context menu, and where that was opened.
 */
#include "platform/shell/menus/commands.h"

#include <iterator>

#include "platform/shell/application.h"
#include "platform/shell/dialogs/dialogs.h"
#include "platform/shell/menus/services.h"
#include "platform/shell/standalone_player.h"
#include "player/calls/events.h"
#include "player/core/playback.h"
#include "player/core/rendering.h"
#include "player/core/stage_view.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_object.h"

// The header is enough: a movie that is still loading counts, until it fails or its content is
// marked bad.
bool hasMovie(const Player& player) {
    return player.rootMovie->headerRead() && !player.rootMovie->hasFailed() && !player.playback.badContent;
}

namespace {

using event_calls::EditCommand;

// --- When a command can be chosen, and when it has a check mark

bool always(StandalonePlayer&) {
    return true;
}

bool isReady(StandalonePlayer& player) {
    return hasMovie(player);
}

// Playing and looping need a second frame to go to.
bool hasFrames(StandalonePlayer& player) {
    return hasMovie(player) && player.rootMovie->frameCount >= 2;
}

// The flag is a template argument and not a parameter, so that each use is a function of the one
// player, as Row wants it.
template <uint32_t flag>
bool hasState(StandalonePlayer& player) {
    return hasMovie(player) && (player.rootMovie->state & flag);
}

template <EditCommand edit>
bool mayEdit(StandalonePlayer& player) {
    return player.mayEdit(edit);
}

template <int level>
bool hasQuality(StandalonePlayer& player) {
    return hasMovie(player) && player.rendering.quality == level;
}

// A movie can forbid its printing by a label.
bool isPrintable(StandalonePlayer& player) {
    // findFrameLabel gives a negative number when there is no such label, so finding it turns
    // printing off. hasMovie comes first, because the labels are looked up only in a movie that
    // can be used.
    return hasMovie(player) && printService.enabled(player) &&
           player.rootMovie->findFrameLabel("!#p", 0, true) < 0;
}

// --- What it does

template <EditCommand command>
void edit(StandalonePlayer& player, const Point*) {
    player.edit(command);
}

// Choosing a level by hand ends the automatic choice, which could otherwise replace it. From the
// menu bar `clicked` is null and bestQuality keeps the value that it had. The layout comes last,
// when the new values are in place.
template <int level>
void setQuality(StandalonePlayer& player, const Point* clicked) {
    player.rendering.quality = level;
    player.rendering.automaticQuality = false;
    if (clicked) player.rendering.bestQuality = true;  // the context menu also smooths bitmaps
    player.recalcLayout();
}

// Factors of the shown area's sides, 16.16.
constexpr int32_t kHalf = 0x8000, kTwice = 0x20000;

// These are plain function pointers, so a lambda fits only without captures: what it needs has to
// come through its arguments. `clicked` is null when there is no point.
struct Row {
    Command command;
    bool (*enabled)(StandalonePlayer&);
    bool (*checked)(StandalonePlayer&);
    void (*run)(StandalonePlayer&, const Point* clicked);
};

// `checked` is asked of disabled commands too, as updateMenu does, so the functions that look into
// rootMovie for it test hasMovie first. The `run` functions do not test it. Zooming in halves the
// sides of the shown area, 0x8000 being 0.5 in 16.16, and so shows a quarter of it around the
// click; zooming out doubles the sides and passes no point.
constexpr Row kRows[] = {
    {Command::kOpen, [](StandalonePlayer& p) { return !isDialogOpen() && !p.application().playsOwnMovie(); },
     never, [](StandalonePlayer& p, const Point*) { askForMovie(p); }},
    {Command::kClose, always, never, [](StandalonePlayer& p, const Point*) { p.application().close(p); }},
    {Command::kPrint, isPrintable, never, [](StandalonePlayer& p, const Point*) { printService.run(p); }},
    {Command::kCreateProjector,
     [](StandalonePlayer& p) {
         return hasMovie(p) && p.rootMovie->hasEnded() && !p.application().playsOwnMovie();
     },
     never, [](StandalonePlayer& p, const Point*) { askForProjector(p); }},
    {Command::kQuit, always, never, [](StandalonePlayer& p, const Point*) { p.application().quit(); }},

    {Command::kCut, mayEdit<EditCommand::kCut>, never, edit<EditCommand::kCut>},
    {Command::kCopy, mayEdit<EditCommand::kCopy>, never, edit<EditCommand::kCopy>},
    {Command::kPaste, mayEdit<EditCommand::kPaste>, never, edit<EditCommand::kPaste>},
    {Command::kDelete, mayEdit<EditCommand::kClear>, never, edit<EditCommand::kClear>},
    {Command::kSelectAll, mayEdit<EditCommand::kSelectAll>, never, edit<EditCommand::kSelectAll>},

    {Command::kPlay, hasFrames, hasState<Timeline::kPlaying>,
     [](StandalonePlayer& p, const Point*) {
         p.rootMovie->state& Timeline::kPlaying ? p.rootMovie->stop() : p.rootMovie->play();
     }},
    {Command::kRewind, [](StandalonePlayer& p) { return hasMovie(p) && p.rootMovie->currentFrame >= 1; },
     never, [](StandalonePlayer& p, const Point*) { p.gotoFrameAndRun(0); }},
    {Command::kLoop, hasFrames, hasState<Timeline::kLoop>,
     [](StandalonePlayer& p, const Point*) { p.rootMovie->state ^= Timeline::kLoop; }},
    {Command::kDebugger, [](StandalonePlayer& p) { return hasMovie(p) && debuggerService.enabled(p); },
     [](StandalonePlayer& p) { return debuggerService.checked(p); },
     [](StandalonePlayer& p, const Point*) { debuggerService.run(p); }},

    {Command::kActualSize, isReady,
     [](StandalonePlayer& p) { return hasMovie(p) && p.stageView.showsActualSize(); },
     [](StandalonePlayer& p, const Point*) { p.showActualSize(); }},
    {Command::kShowAll, isReady, never, [](StandalonePlayer& p, const Point*) { p.showAll(); }},
    {Command::kZoomIn, isReady, never,
     [](StandalonePlayer& p, const Point* clicked) { p.zoomRect(kHalf, clicked); }},
    {Command::kZoomOut,
     [](StandalonePlayer& p) { return hasMovie(p) && !p.stageView.zoomRectangle.isEmpty(); }, never,
     [](StandalonePlayer& p, const Point*) { p.zoomRect(kTwice, nullptr); }},
    {Command::kFullScreen, isReady, [](StandalonePlayer& p) { return p.isFullScreen(); },
     [](StandalonePlayer& p, const Point*) { p.fullScreen.setForUser(!p.isFullScreen()); }},
    {Command::kLowQuality, isReady, hasQuality<0>, setQuality<0>},
    {Command::kMediumQuality, isReady, hasQuality<1>, setQuality<1>},
    {Command::kHighQuality, isReady, hasQuality<2>, setQuality<2>},
    {Command::kRedrawRegions, isReady, [](StandalonePlayer& p) { return p.rendering.redrawRegionMode != 0; },
     [](StandalonePlayer& p, const Point*) { p.setDisplayListDirty(!p.rendering.redrawRegionMode); }},

    {Command::kSettings, [](StandalonePlayer& p) { return settingsService.enabled(p); }, never,
     [](StandalonePlayer& p, const Point*) { settingsService.run(p); }},
    {Command::kAbout, always, never, [](StandalonePlayer& p, const Point*) { showAbout(p); }},
};

// The command's number is the index, which is right only as long as isInOrder holds.
const Row& rowOf(Command command) {
    return kRows[size_t(command)];
}

// Command(3) is kCreateProjector, so kRows[3] has to be its row, and so on. A new command needs
// its row at the same position as in the enum; a row out of place stops the build.
constexpr bool isInOrder() {
    for (size_t i = 0; i < std::size(kRows); ++i) {
        if (kRows[i].command != Command(i)) return false;
    }
    return true;
}
static_assert(isInOrder());

}  // namespace

bool isEnabled(Command command, StandalonePlayer& player) {
    return rowOf(command).enabled(player);
}

bool isChecked(Command command, StandalonePlayer& player) {
    return rowOf(command).checked(player);
}

void run(Command command, StandalonePlayer& player) {
    rowOf(command).run(player, nullptr);
}

void run(Command command, StandalonePlayer& player, int x, int y) {
    // The point lives only for this call, so a row's function must not keep the pointer.
    const Point clicked{x, y};
    rowOf(command).run(player, &clicked);
}
