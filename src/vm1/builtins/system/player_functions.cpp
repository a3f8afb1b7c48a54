#include "display/action_queue.h"
#include "display/display_list.h"
#include "player/core/devices.h"
#include "player/core/playback.h"
#include "security/asker.h"
#include "text/classic/editing/clipboard_text.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// Single functions, each with a class number of its own, that pass a wish on to the player or ask it.
namespace {

void updateAfterEvent(Ork1NativeCall& call) {
    call.player.playback.updateRequested = true;
}

void showRedrawRegions(Ork1NativeCall& call) {
    constexpr uint32_t kOpaque = 0xFF000000, kRed = 0xFF0000;
    if (!call.argumentCount) return;
    call.player.setDisplayListDirty(call.machine().toBoolean(call.arguments[0]));
    const uint32_t color =
        call.argumentCount > 1 ? uint32_t(call.machine().toInt32(call.arguments[1])) : kRed;
    call.player.displayList.redrawOutlineColor = kOpaque | color;
}

void setClipboard(Ork1NativeCall& call) {
    if (!mayActNow(call.asker(), call.player.devices.actionHere())) return;
    if (call.argumentCount == 1) setClipboardText(call.machine().toString(call.arguments[0])->utf8());
}

void isConstructing(Ork1NativeCall& call) {
    const Ork1ActionContext* context = call.player.displayList.actions.currentContext;
    call.result = Ork1Atom::boolean(context && context->kind == Ork1ActionContext::kConstruct);
}

constexpr Ork1NativeMethod kUpdateMethods[] = {{0, updateAfterEvent}};
constexpr Ork1NativeMethod kRedrawMethods[] = {{1, showRedrawRegions}};
constexpr Ork1NativeMethod kClipboardMethods[] = {{0, setClipboard}};

}  // namespace

const Ork1NativeClass updateClass{9, kUpdateMethods};
const Ork1NativeClass redrawRegionsClass{1021, kRedrawMethods};
const Ork1NativeClass clipboardClass{1066, kClipboardMethods};
const Ork1NativeClass constructingClass{2, {}, isConstructing};
