#include <algorithm>
#include <optional>

#include "player/core/player.h"
#include "player/core/script_run.h"
#include "security/asker.h"
#include "vm1/builtins/library.h"
#include "vm1/builtins/native_call.h"
#include "vm1/guest_listeners.h"
#include "vm1/ork1_machine.h"
#include "vm1/requester.h"

// OdBroadcaster: objects that send messages to listeners.
//
// A message goes round with the rights of all who have a part in it, together: who sends it, the
// broadcaster's movie, that of its list and the listener's. Otherwise a guest could run its page by making it
// a listener. But whom the main movie lets in, it trusts: what he sends by its broadcasters also reaches the
// scripts that are closed to him. Not where that movie comes from the disk: what reads files would tell the
// network.
namespace {

constexpr int32_t kMost = 1 << 20;  // elements of a list that are looked at: a length can be any number

void addListener(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    Ork1Object* const broadcaster = call.thisObject();
    if (!broadcaster) return;
    const ExactRights together(call.player, call.asker());
    call.result = Ork1Atom::boolean(true);
    Ork1Atom listener = call.argument(0).plain(), list;
    machine.callMethod(broadcaster, "removeListener", &listener, 1);
    if (machine.unwindState) return;
    machine.getMemberOrVariable(broadcaster, machine.names.listeners, &list);
    if (Ork1Object* const object = machine.toObject(&list)) machine.callMethod(object, "push", &listener, 1);
    machine.guestListeners->added(listener);
}

// From version 7 on a listener that comes or goes meanwhile changes nothing for the others.
void broadcastMessage(Ork1NativeCall& call) {
    Ork1Object* const broadcaster = call.thisObject();
    Ork1Machine& machine = call.machine();
    const ExactRights together(call.player, call.asker());
    Ork1Atom value;
    if (!broadcaster || !machine.getMemberOrVariable(broadcaster, machine.names.listeners, &value)) return;
    Ork1Object* list = machine.toObject(&value);
    const Ork1Atom message = machine.toName(call.argument(0));
    if (!list || message.type() != Ork1Atom::kName) return;
    askAlso(call.player, list->securityContext);
    SecurityContext* const page = call.player.securityContextOfRoot();
    const bool isPages = broadcaster->securityContext == page && list->securityContext == page;
    SecurityContext *const all = call.asker(), *const sender = isPages && isFromNetwork(page) ? all : nullptr;
    const ExactRights withoutSender(call.player, sender ? page : all);

    auto send = [&](Ork1Atom listener) {
        const Ork1Atom own = listener.plain();
        Ork1Object* object = machine.toObject(&listener);
        if (!object) return;
        std::optional<ListenerScope> scope;  // without one the running script goes on
        if (!call.player.scriptRun.scriptDepth) scope.emplace(*object, machine.guestListeners->guestOf(own));
        const SavedRights withIt(call.player);
        askAlso(call.player, object->securityContext);
        machine.callIfPresent(object, message, call.arguments + 1,
                              call.argumentCount ? call.argumentCount - 1 : 0, sender);
        call.result = Ork1Atom::boolean(true);
    };
    auto element = [list](int32_t i) {
        Ork1Atom listener;
        list->getElement(i, &listener);
        return listener;
    };
    if (machine.version() < 7) {
        for (int32_t i = 0; i < list->getLength() && !machine.isOutOfTime(); ++i) send(element(i));
        return;
    }
    const uint32_t count = uint32_t(std::clamp(list->getLength(), 0, kMost));
    auto* listeners = static_cast<Ork1Atom*>(
        count ? call.player.gc->calloc(count, sizeof(Ork1Atom), GC::kRecord) : nullptr);
    if (!listeners) return;
    for (uint32_t i = 0; i < count; ++i) storeAtom(&listeners[i], element(int32_t(i)));
    for (uint32_t i = 0; i < count && !machine.isOutOfTime(); ++i) send(listeners[i]);
    GC::free(listeners);
}

constexpr Ork1NativeMethod kMethods[] = {{12, broadcastMessage}, {13, addListener}};

}  // namespace

const Ork1NativeClass broadcasterClass{kObjectNatives, kMethods};
