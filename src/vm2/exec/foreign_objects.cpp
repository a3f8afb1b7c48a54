#include "vm2/exec/foreign_objects.h"

#include "vm2/core/domain.h"
#include "vm2/core/pool.h"

namespace ork2 {
namespace {

// Of the nearest type that a script of the library defines.
ScriptObject* libraryPrototype(const Toplevel& toplevel, const Traits* instances) {
    for (const Traits* type = instances; type; type = type->base) {
        if (!type->pool || !type->pool->isBuiltin) continue;
        const Multiname name(type->ns, type->name, true);
        ScriptEnv* script = toplevel.vtable->poolEnv->domainEnv->getNamedScriptEnv(name).value;
        if (!script) continue;
        const ScriptObject* global = script->global();
        const Atom found = global->getSlotAtom(global->traits()->findBinding(name).index());
        if (found.isObject()) return static_cast<ClassClosure*>(found.object())->prototype;
    }
    return toplevel.objectPrototype();
}

}  // namespace

ScriptObject* foreignDelegate(const ScriptObject& object, const Toplevel& reader) {
    if (!object.delegate || !mayScript || mayScript(object)) return object.delegate;
    return libraryPrototype(reader, object.traits());
}

ScriptObject* visibleDelegate(const ScriptObject& object) {
    if (!object.delegate) return nullptr;
    const CallStackNode* running = object.core().callStack;
    const MethodEnv* reader = running ? running->env : nullptr;
    return reader && !reader->method->is(MethodInfo::kNative) ? delegateFor(object, reader->toplevel())
                                                              : object.delegate.get();
}

ScriptObject* prototypeFor(const ClassClosure& type, const Toplevel& reader) {
    const bool seesAll = &type.toplevel() == &reader || !mayScript || mayScript(type);
    return seesAll ? type.prototype.get() : libraryPrototype(reader, type.traits()->itraits);
}

// A PseudoFrame ends the search: what a script or a class sets up for itself is its own, whoever needs it
// first.
Toplevel& callersToplevel(Toplevel& own) {
    const CallStackNode* caller = own.core().callStack;
    while (caller && caller->env && !caller->env->vtable->poolEnv->codeContext) caller = caller->next;
    return caller && caller->env ? caller->env->toplevel() : own;
}

}  // namespace ork2
