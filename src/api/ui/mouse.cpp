/*
 * Lets scripts show or hide the mouse pointer and choose its shape by name. The calls act on the
 * player behind the calling toplevel. One table turns names into cursors and back, so a name that
 * was set is the name that is read.
 */
#include "api/integration/abstract_class.h"
#include "api/integration/toplevel.h"
#include "api/ui/mouse.natives.h"
#include "player/core/input.h"
#include "player/core/player.h"

namespace ork2 {
namespace {

constexpr Choice<Player::Cursor> kCursors[] = {{"auto", Player::kNoChange},
                                               {"arrow", Player::kArrow},
                                               {"button", Player::kPointingHand},
                                               {"hand", Player::kOpenHand},
                                               {"ibeam", Player::kIBeam}};

}  // namespace

void MouseNatives::show(NativeCall& call, AbstractClass*) {
    PlayerToplevel::of(call).player().setMouseVisible(true);
}

void MouseNatives::hide(NativeCall& call, AbstractClass*) {
    PlayerToplevel::of(call).player().setMouseVisible(false);
}

String* MouseNatives::get_cursor(NativeCall& call, AbstractClass*) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    return top.enumName(kCursors, "cursor", top.player().input.cursorChoice);
}

void MouseNatives::set_cursor(NativeCall& call, AbstractClass*, String* value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    Player& player = top.player();
    // An unknown name throws here, before the assignment, so the old choice stays. The store comes
    // before updateCursor, so that the shape is worked out with the new choice in place.
    player.input.cursorChoice = top.enumValue(kCursors, "cursor", value);
    player.setCursor(player.updateCursor());
}

}  // namespace ork2
