#pragma once

#include <gtk/gtk.h>

// Keys that are still on their way. Many input methods are programs of their own, which hand a key back, or
// what they have made of it, when the user's next click is waiting already.
namespace host {

struct Window;

GdkEvent* makeKeyOfNoKeyboard(Window* window, GdkEventType type);

// Lets the player hear of all that are older than `until`, the display's time. GDK_CURRENT_TIME: of all that
// come.
void awaitKeys(Window* window, guint32 until);

bool isAwaitedKey(const GdkEvent* event);
void endAwaiting();  // all of them have come

}  // namespace host
