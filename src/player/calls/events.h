#pragma once

#include <cstdint>

#include "player/core/player.h"

class DisplayObject;

// What the stage tells the listeners of the second script machine; api/events/calls.cpp answers. Nothing
// happens in a player without that machine. Listeners run inside each of these, and none of their errors
// comes out.
namespace event_calls {

// --- Frames and the window
void enterFrame(Player& player);
void render(Player& player);  // before the window is painted
void stageResized(Player& player);
void fullScreenChanged(Player& player);
void activated(Player& player, bool active);

// --- The mouse. Its place, its button and the object under it are the player's fields.
enum class Mouse {
    kMove,
    kDown,
    kUp,
    kWheel,
    kLeave,
    kRest,  // objects may have moved under it
};
void mouse(Player& player, Mouse event, int32_t wheelDelta = 0);

// --- Commands of the Edit menu, for the object with the focus, else for the stage
enum class EditCommand { kCut, kCopy, kPaste, kClear, kSelectAll };
bool hearsEdit(Player& player, EditCommand command);  // where the focus is, or around it
void edit(Player& player, EditCommand command);

// --- Keys and the focus; either object may be null
bool key(Player& player, const KeyEvent& event, bool down);  // true: it clicked the button with the focus
// Before the user moves the focus. True: it stays where it is.
bool keepsFocus(Player& player, DisplayObject* from, DisplayObject* to, Player::FocusReason reason);
void focusChanged(Player& player, DisplayObject* from, DisplayObject* to);

}  // namespace event_calls
