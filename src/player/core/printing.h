#pragma once

#include <cstdint>
#include <memory>

#include "foundation/clock.h"
#include "memory/member.h"
#include "memory/root_region.h"
#include "player/core/print_session.h"

class Player;
class SecurityContext;
class Timeline;

// Decides what is printed: which objects and frames become pages, and which area each page shows. Movies are
// printed in two ways. printMovie() prints the frames of a movie or clip, for the user or by a script's
// action. A print job takes one page after the other from its script.
//
// The platform lets the user choose a printer and draws the pages: see Player::choosePrinter().

// --- Movies

// A movie has a page for each frame with the label "#p". Without such labels, its current frame is the only
// page.
enum PrintOption : uint32_t {
    kPrintAllFrames = 0x1,  // without labels, every frame is a page
    kOfferAllFrames = 0x2,  // the dialog counts all frames as pages, though only the current one is printed
    kAskedByUser = 0x4,     // the user has chosen to print, not a movie
    kFitAllFrames = 0x8,    // the pages show an area that holds all frames. The label "#b" does not count
    kFitEachFrame = 0x10,   // each page shows the bounds of its own frame
    kPrintAsBitmap = 0x20,
};
// `clip`: null for the root movie. `asker`: the rights of the movie that wants to print. Null: the user wants
// it, so the dialog need not wait.
void printMovie(Player& player, Timeline* clip, uint32_t options, const SecurityContext* asker = nullptr);

// --- The print job of a script

// A player has one job at a time. It ends when it is sent, when it fails, or with the script run that has
// made it. Jobs of the second machine outlast that run, but they end when they have been idle for long.
//
// Scripts of the second machine often make a job and drop it without starting it. So that such a job ends,
// too, it does not keep its script object alive until it is started.
struct PrintState : public GCRootRegion {
    PrintState(Player& player, GCRefCounted& owner, bool outlastsRun);

    bool isOf(const GCRefCounted* object) const { return object && known->get() == object; }

    Member<GCWeakRef> known;     // the script object
    Member<GCRefCounted> owner;  // the same object, while the job keeps it alive
    const bool outlastsRun;
    std::unique_ptr<PrintSession> session;  // null until the job is started
    Member<Timeline> clip;                  // the one on the first page, or null
    int32_t shownFrame = 0;                 // the frame that this clip goes back to in the end
    int32_t pageCount = 0;                  // includes the pages that the user has left out
    Moment lastActivity;
};

namespace print_jobs {

// False: the player has a job already.
bool begin(Player& player, GCRefCounted& owner, bool outlastsRun);
// Lets the user choose a printer. False: the job has ended.
bool start(Player& player, const SecurityContext& asker);
// Adds a page with the object. False: the job has ended.
//
// `area` is in the object's own twips. Null: the page shows what the masks of the object let through. `frame`
// is that of a clip, counted from 0. -1: the one that it shows now.
bool addPage(Player& player, DisplayObject& object, const Rect* area, bool asBitmap, int32_t frame);
void end(Player& player);       // sends the pages to the printer, if there are any
void runEnded(Player& player);  // is called after each script run of the first machine
void endIdle(Player& player);   // is called once a frame, and ends a job that is idle or dropped

}  // namespace print_jobs
