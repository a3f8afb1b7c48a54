#include "player/core/player.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// Mouse: both methods answer 1 when the pointer was visible, else 0.
namespace {

void show(Ork1NativeCall& call) {
    call.result = call.machine().integer(call.player.setMouseVisible(true));
}

void hide(Ork1NativeCall& call) {
    call.result = call.machine().integer(call.player.setMouseVisible(false));
}

constexpr Ork1NativeMethod kMethods[] = {{0, show}, {1, hide}};

}  // namespace

const Ork1NativeClass mouseClass{5, kMethods};
