/*
 * Answers scripts about the keyboard: the codes of the last key event, whether a key is down and
 * whether a lock is on. Each native asks mayHear for the caller, and a refusal looks like no key
 * at all, 0 or false; isAccessible tells a script which it is.
 */
#include <algorithm>
#include <iterator>

#include "player/core/devices.h"
#include "player/core/player.h"
#include "security/asker.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// Key: the last key, and those that are held.
namespace {

bool mayHear(const Ork1NativeCall& call) {
    return mayHearKeys(call.player, call.asker());
}

void getAscii(Ork1NativeCall& call) {
    const int32_t code = mayHear(call) ? call.player.devices.lastKeyEvent.characterCode() : 0;
    call.result = call.machine().integer(code);
}

void getCode(Ork1NativeCall& call) {
    Player& player = call.player;
    const int32_t code = mayHear(call) ? player.devices.lastKeyEvent.scriptKeyCode(player.movieVersion()) : 0;
    call.result = call.machine().integer(code);
}

void isDown(Ork1NativeCall& call) {
    // The argument is converted before permission is asked, so its conversion happens even when
    // the answer is false.
    const int32_t code = call.machine().toInt32(call.argument(0));
    call.result = Ork1Atom::boolean(mayHear(call) && call.player.isKeyDown(code));
}

// Only locks can be on while nobody holds them.
void isToggled(Ork1NativeCall& call) {
    constexpr int32_t kLocks[] = {KeyEvent::kCapsLockCode, KeyEvent::kNumLockCode, KeyEvent::kScrollLockCode};
    const int32_t code = call.machine().toInt32(call.argument(0));
    // An ordinary key that is held gives false here, though isDown gives true for it.
    const bool isLock = std::find(std::begin(kLocks), std::end(kLocks), code) != std::end(kLocks);
    call.result = Ork1Atom::boolean(isLock && mayHear(call) && call.player.isKeyDown(code));
}

void isAccessible(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(mayHear(call));
}

constexpr Ork1NativeMethod kMethods[] = {
    {0, getAscii}, {1, getCode}, {2, isDown}, {3, isToggled}, {4, isAccessible}};

}  // namespace

const Ork1NativeClass keyClass{800, kMethods};
