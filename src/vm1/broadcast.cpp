#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "security/scoped_context.h"
#include "vm1/ork1_machine.h"

bool Ork1Machine::broadcastMessage(Ork1Object* broadcaster, Ork1Atom message, const Ork1Atom* arguments,
                                   uint32_t count) {
    for (uint32_t i = count; i > 0; --i) operandStack.push(arguments[i - 1]);
    Call call;
    call.thisObject = broadcaster;
    call.name = names.broadcastMessage;
    call.argumentCount = count;
    call.quiet = true;
    const Ork1Atom result = callAndPop(call, &message, 1);
    return result.type() == Ork1Atom::kBoolean && result.isTrue();
}

// Outside of scripts the root movie's rights and global objects count.
void Ork1Machine::broadcast(const char* object, const char* message, const Ork1Atom* arguments,
                            uint32_t count) {
    ScopedSecurityContext rights(
        player, player.securityContext ? player.securityContext : player.rootMovie->securityContext);
    Ork1Object* global = getGlobalObject(false);
    Ork1Property* record = global ? global->findPropertyByCString(object) : nullptr;
    if (!record || !record->value.get().isObject()) return;
    broadcastMessage(record->value.get().object(), makeName(message), arguments, count);
}
