/*
 * Sends a message to listeners by calling the broadcasting method of a script object, either of
 * one given object or of the object with a given name in each domain that has it.
 */
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"
#include "vm1/guest_listeners.h"
#include "vm1/ork1_machine.h"

bool Ork1Machine::broadcastMessage(Ork1Object* broadcaster, Ork1Atom message, const Ork1Atom* arguments,
                                   uint32_t count) {
    // Pushed from last to first, so the first argument ends on top.
    for (uint32_t i = count; i > 0; --i) operandStack.push(arguments[i - 1]);
    const Ork1Atom result = callAndPop(
        {.thisObject = broadcaster, .name = names.broadcastMessage, .argumentCount = count, .quiet = true},
        &message, 1);
    // Only a real boolean counts: a method that returns 1 gives false here.
    return result.type() == Ork1Atom::kBoolean && result.isTrue();
}

// Each domain has the object, and listeners of its own.
void Ork1Machine::broadcast(const char* object, const char* message, const Ork1Atom* arguments,
                            uint32_t count) {
    guestListeners->beforeBroadcast();
    // A listener may add domains, and the collector may take some away.
    for (size_t i = 0; DomainRecord* domain = player.securityManager->domainWithGlobal(i); ++i) {
        auto* global = static_cast<Ork1Object*>(domain->globalObject.get());
        // Made anew in each turn, so the listeners of a domain run with the context of its own
        // global object.
        ExactRights rights(player, global->securityContext);
        Ork1Property* record = global->findPropertyByCString(object);
        if (!record || !record->value.get().isObject()) continue;
        broadcastMessage(record->value.get().object(), makeName(message), arguments, count);
    }
}
