#include "vm2/exec/foreign_objects.h"

#include "vm2/core/domain.h"
#include "vm2/core/pool.h"

namespace ork2 {
namespace {

// The toplevel's own class for a type of the libraries. Null where the class has no name or is not there yet.
ClassClosure* libraryClass(const Toplevel& toplevel, const Traits* instances) {
    for (uint32_t id = 0; id < kCoreClassCount; ++id) {
        ClassClosure* type = toplevel.builtinClass(CoreClass(id));
        if (type && type->traits()->itraits == instances) return type;
    }
    const Multiname name = instances->pool->spell(instances->ns, instances->name);
    ScriptEnv* script = toplevel.vtable->poolEnv->domainEnv->getNamedScriptEnv(name).value;
    const ScriptObject* global = script ? script->global() : nullptr;
    const Atom found =
        global ? global->getSlotAtom(global->traits()->findBinding(name).index()) : Atom::null();
    return found.isObject() ? static_cast<ClassClosure*>(found.object()) : nullptr;
}

ScriptObject* libraryPrototype(const Toplevel& toplevel, const Traits* instances) {
    for (const Traits* type = instances; type; type = type->base) {
        if (!type->pool || !type->pool->isBuiltin) continue;
        if (const ClassClosure* own = libraryClass(toplevel, type)) return own->prototype;
    }
    return toplevel.objectPrototype();
}

// For whose code or movie the frame works. Null: for nobody's.
const Toplevel* toplevelFor(const CallStackNode* running) {
    if (!running || running->env) return running ? running->env->vtable->toplevel.get() : nullptr;
    const CodeContext* const movie = static_cast<const PseudoFrame*>(running)->context;
    return movie && toplevelOfMovie ? &toplevelOfMovie(*movie) : nullptr;
}

}  // namespace

// A movie's functions and classes inherit from the library's prototypes at once. They may be open, and the
// movies that share their library closed.
ScriptObject* foreignDelegate(const ScriptObject& object, const Toplevel& reader) {
    if (!object.delegate || !mayScript) return object.delegate;
    const Toplevel& library = *object.vtable->toplevel;
    const bool isOpen = mayScript(object) && (!object.vtable->poolEnv->codeContext || mayScript(library) ||
                                              object.delegate != libraryPrototype(library, object.traits()));
    return isOpen ? object.delegate.get() : libraryPrototype(reader, object.traits());
}

ScriptObject* visibleDelegate(const ScriptObject& object) {
    const CallStackNode* const running = object.core().callStack;
    const bool seesAll = running && running->env && running->env->method->is(MethodInfo::kNative);
    const Toplevel* const reader = seesAll ? nullptr : toplevelFor(running);
    return reader ? delegateFor(object, *reader) : object.delegate.get();
}

ScriptObject* prototypeFor(const ClassClosure& type, const Toplevel& reader) {
    const bool seesAll = &type.toplevel() == &reader || !mayScript || mayScript(type);
    return seesAll ? type.prototype.get() : libraryPrototype(reader, type.traits()->itraits);
}

Atom foreignReceiverOf(const MethodEnv& function, const ScriptObject& given) {
    const bool isCalledAtHome = toplevelFor(function.core->callStack) == function.vtable->toplevel;
    return isCalledAtHome || isOpenTo(function, given) ? given.atom() : function.scope->globalObject();
}

CodeContext* contextOfCallFor(const Toplevel& taker, const MethodEnv& method) {
    if (!contextWithTaker || !method.isOfLibrary()) return nullptr;
    const CallStackNode* const caller = method.core->callStack;
    const VTable* const running = caller && caller->env ? caller->env->vtable.get() : nullptr;
    if (running && running->poolEnv->codeContext && running->toplevel == &taker) return nullptr;
    return contextWithTaker(taker);
}

// A PseudoFrame ends the search, unless it belongs to a call: what a script or a class sets up for itself is
// its own, whoever needs it first.
Toplevel& callersToplevel(Toplevel& own) {
    const auto goesOn = [](const CallStackNode& node) {
        return node.env ? node.env->isOfLibrary() : static_cast<const PseudoFrame&>(node).isOfCall;
    };
    const CallStackNode* caller = own.core().callStack;
    while (caller && goesOn(*caller)) caller = caller->next;
    return caller && caller->env ? caller->env->toplevel() : own;
}

}  // namespace ork2
