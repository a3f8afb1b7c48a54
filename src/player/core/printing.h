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

// What is printed of movies, and when: whole movies, for the user, and the pages of a script's print job. How
// a page gets onto paper is the platform's business (Player::choosePrinter).

// --- Movies. Frames with the label "#p" are the pages; without any, one frame is, or all are.
enum PrintOption : uint32_t {
    kPrintAllFrames = 0x1,
    kOfferAllFrames = 0x2,  // the dialog shows them all, though only the current one is printed
    kAskedByUser = 0x4,     // who is at the window, and waits for the dialog
    kFitAllFrames = 0x8,    // the printed area holds what any frame shows, not the one labelled "#b"
    kFitEachFrame = 0x10,   // each page just what its frame shows
    kPrintAsBitmap = 0x20,
};
// Null: the root movie; the user asks for it, not a movie.
void printMovie(Player& player, Timeline* clip, uint32_t options, const SecurityContext* asker = nullptr);

// --- The print job of a script. A player has one at a time, until it is sent, fails, or its script has
// ended; one of the second machine may go on, but not be idle. Scripts drop those that they have not started,
// and nobody hears of it: until then such a job does not keep its object.
struct PrintState : public GCRootRegion {
    PrintState(Player& player, GCRefCounted& owner, bool outlastsRun);

    bool isOf(const GCRefCounted* object) const { return object && known->get() == object; }

    Member<GCWeakRef> known;     // the script object
    Member<GCRefCounted> owner;  // the same, as long as the job keeps it
    const bool outlastsRun;
    std::unique_ptr<PrintSession> session;  // once it has started
    Member<Timeline> clip;                  // of the first page, or null
    int32_t shownFrame = 0;                 // in it, before
    int32_t pageCount = 0;                  // with those that the user does not want
    Moment lastActivity;
};

namespace print_jobs {

bool begin(Player& player, GCRefCounted& owner, bool outlastsRun);  // false: there is one already
bool start(Player& player, const SecurityContext& asker);           // asks for the printer
// One frame of a clip, counted from 0, or -1: what it shows. `area` in its own twips; null: its bounds.
bool addPage(Player& player, DisplayObject& object, const Rect* area, bool asBitmap, int32_t frame);
void end(Player& player);  // prints what there is
void runEnded(Player& player);
void endIdle(Player& player);  // once a frame

}  // namespace print_jobs
