#include <algorithm>
#include <iterator>

#include "player/core/player.h"
#include "security/context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// Key: the last key, and those that are held.
namespace {

// What is typed into the content of another domain is none of the code's business.

bool mayHear(const Player& player) {
    return !player.lastKeyContext ||
           (player.securityContext && player.securityContext->canAccess(player.lastKeyContext));
}

int32_t characterCode(const KeyEvent& event) {
    if (!event.isSpecialKey) return int32_t(event.key);
    constexpr struct {
        KeyEvent::SpecialKey key;
        int32_t code;
    } kCodes[] = {{KeyEvent::del, 127}, {KeyEvent::backspace, 8}, {KeyEvent::enter, 13},
                  {KeyEvent::tab, 9},   {KeyEvent::escape, 27},   {KeyEvent::space, 32}};
    for (const auto& [key, code] : kCodes) {
        if (event.key == key) return code;
    }
    return 0;
}

void getAscii(Ork1NativeCall& call) {
    const int32_t code = mayHear(call.player) ? characterCode(call.player.lastKeyEvent) : 0;
    call.result = call.machine().integer(code);
}

void getCode(Ork1NativeCall& call) {
    const int32_t code = mayHear(call.player) ? call.player.lastKeyEvent.scriptKeyCode() : 0;
    call.result = call.machine().integer(code);
}

void isDown(Ork1NativeCall& call) {
    const int32_t code = call.machine().toInt32(call.argument(0));
    call.result = Ork1Atom::boolean(mayHear(call.player) && call.player.isKeyDown(code));
}

// Only locks can be on while nobody holds them.
void isToggled(Ork1NativeCall& call) {
    constexpr int32_t kLocks[] = {20, 144, 145};
    const int32_t code = call.machine().toInt32(call.argument(0));
    const bool isLock = std::find(std::begin(kLocks), std::end(kLocks), code) != std::end(kLocks);
    call.result = Ork1Atom::boolean(isLock && mayHear(call.player) && call.player.isKeyDown(code));
}

void isAccessible(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(mayHear(call.player));
}

constexpr Ork1NativeMethod kMethods[] = {
    {0, getAscii}, {1, getCode}, {2, isDown}, {3, isToggled}, {4, isAccessible}};

}  // namespace

extern const Ork1NativeClass keyClass;
const Ork1NativeClass keyClass{800, kMethods};
