#pragma once

#include <vector>

// The application and its event loop. Main thread only: the one that called `start`.
//
// The layer calls the player only from inside `run`, so no window event or timer comes while a call of the
// player's into the layer is under way (dialogs excepted: they run the loop until the user answers). A
// callback must return: no longjmp may pass through the layer.
namespace host {

// The program's first call. False when there is no display. Takes the toolkit's own options out of `argv`.
// Numbers keep their point: only the language of the texts follows the user's settings.
bool start(int& argc, char** argv);

// Handles events until `quit`; after a `quit` that came first it returns at once.
void run();
void quit();

// The desktop may take the display away, as when its user logs out. The program ends when `act` has returned,
// which may come inside any call into the layer and must not call it. Null: nothing is left to do.
void whenDisplayIsLost(void (*act)(void*), void* arg);

// Handles events and timers for `ms`: what a script does that waits for a debugger. The one exception to the
// rule above besides dialogs.
void handleEvents(int ms);

// Fires after `firstMs` and then every `periodMs` (at least 1). Firings that the main thread was too busy for
// are dropped. A timer never fires inside its own firing.
struct Timer;
Timer* startTimer(double firstMs, double periodMs, void (*fire)(void*), void* arg);
void delayTimer(Timer* timer, double ms);  // the next firing is that far away; the period stays
// The next firing comes at that time of clock.h, in milliseconds, but not sooner than without a rest. A later
// call may shorten it.
constexpr double kForever = 1e12;
void restTimer(Timer* timer, double untilMs);
void stopTimer(Timer* timer);  // also from inside its own firing

// Calls `ready` from the loop as long as one of the descriptors can be read, or its other end is gone.
struct Watch;
Watch* startWatch(const std::vector<int>& descriptors, void (*ready)(void*), void* arg);
void stopWatch(Watch* watch);  // also from inside `ready`

}  // namespace host
