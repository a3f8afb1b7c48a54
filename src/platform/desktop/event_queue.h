#pragma once

#include <gtk/gtk.h>

#include <deque>
#include <memory>
#include <optional>

#include "platform/desktop/composition.h"

// All events on their way from the toolkit to the windows. Some have to wait: what the user does while the
// loop runs inside a call of the player's, what was looked at before its time, and the steps of a hand that
// is faster than its movie: moves of the mouse, and what a held key repeats. None overtakes another.
//
// A movie hears every step as long as it keeps up with the hand. Those for which it would need too long are
// joined, and frames and pictures have their turns between the others.
namespace host::event_queue {

void start(void (*handle)(GdkEvent* event));
void takeMovesOf(GtkWidget* view);  // which the toolkit would join by itself; once it is realized

struct FreeEvent {
    void operator()(GdkEvent* event) const { gdk_event_free(event); }
};
using EventPtr = std::unique_ptr<GdkEvent, FreeEvent>;

struct Queued {
    GdkEvent* get() const { return event.get(); }

    EventPtr event;
    std::optional<MethodAnswer> answer;  // of an input method that had to be asked at once
};

// Those that have yet to be handled, oldest first. What has arrived by now is among them, but for a move
// behind all others, which the toolkit may keep for some more milliseconds.
const std::deque<Queued>& waiting();

// What a method has already made of the key that is handled now; null: it has yet to be asked.
const MethodAnswer* earlyAnswerTo(const GdkEventKey* event);

bool isMoveNext();  // the event that is handled now is followed by a move of the mouse

// To be called for what an input method has made of keys: it may have handed back others before these.
void handleOlderKeys();

// On: only those events are handled by which programs hand over data and the screen is repaired, and keys
// that are awaited.
void keepUsersEvents(bool on);

}  // namespace host::event_queue
