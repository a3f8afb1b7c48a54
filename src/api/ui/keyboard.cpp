/*
 * Tells scripts whether the lock keys are down and whether they may hear keys, asking the player
 * that the call belongs to.
 */
#include "api/integration/abstract_class.h"
#include "api/integration/toplevel.h"
#include "api/ui/keyboard.natives.h"
#include "foundation/key_event.h"
#include "player/core/player.h"
#include "security/asker.h"

namespace ork2 {

bool KeyboardNatives::get_capsLock(NativeCall& call, AbstractClass*) {
    return PlayerToplevel::of(call).player().isKeyDown(KeyEvent::kCapsLockCode);
}

bool KeyboardNatives::get_numLock(NativeCall& call, AbstractClass*) {
    return PlayerToplevel::of(call).player().isKeyDown(KeyEvent::kNumLockCode);
}

bool KeyboardNatives::isAccessible(NativeCall& call, AbstractClass*) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // The security context is fetched only while some code context is current; otherwise
    // mayHearKeys gets null.
    return mayHearKeys(top.player(), currentCodeContext(call.core) ? &top.currentSecurityContext() : nullptr);
}

}  // namespace ork2
