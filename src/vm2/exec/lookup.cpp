// From a name to the object that holds it.

#include "vm2/core/domain.h"
#include "vm2/exec/env.h"
#include "vm2/exec/foreign_objects.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {

bool MethodEnv::hasScopeProperty(Atom scope, const Multiname& name) const {
    if (toplevel().getScopeBinding(toplevel().toTraits(scope), name)) return true;
    ScriptObject* object = scope.isObject() ? scope.object() : toplevel().toPrototype(scope);
    for (; object; object = delegateFor(*object, toplevel())) {
        if (object->hasMultinameProperty(name)) return true;
    }
    return false;
}

// The innermost scope with a member of our libraries that the name may mean; null when there is none.
static Atom findLibraryScope(const Toplevel& toplevel, std::span<const Atom> scopes, const ScopeChain& outer,
                             const Multiname& name) {
    auto isOwner = [&](Atom scope) { return bool(toplevel.toTraits(scope)->findLibraryMember(name)); };
    for (size_t i = scopes.size(); i-- > 0;) {
        if (isOwner(scopes[i])) return scopes[i];
    }
    for (uint32_t i = outer.size(); i-- > 1;) {
        if (isOwner(outer.at(i))) return outer.at(i);
    }
    return Atom::null();
}

ScriptEnv* MethodEnv::findScript(const Multiname& name) const {
    if (!name.isBinding()) return nullptr;
    const PoolEnv& poolEnv = *vtable->poolEnv;
    Found<ScriptEnv> found = poolEnv.domainEnv->getNamedScriptEnv(name);
    if (!found) found = poolEnv.privateScripts.getMulti(name);
    if (found.ambiguous) toplevel().throwReferenceError(ErrorId::kAmbiguousName, name);
    return found.value;
}

ScriptObject* MethodEnv::finddef(const Multiname& name) const {
    ScriptEnv* script = findScript(name);
    if (!script) toplevel().throwReferenceError(ErrorId::kVariableUndefined, name);
    return script->global();
}

Atom MethodEnv::findproperty(LocalScopes scopes, const Multiname& name, bool strict) {
    const Toplevel& top = toplevel();
    const ScopeChain& outer = *scope;
    const ScopeTypeChain& types = *outer.types;

    for (uint32_t i = uint32_t(scopes.values.size()); i-- > 0;) {
        const Atom scope = scopes.values[i];
        if (i >= scopes.withBase) {
            if (hasScopeProperty(scope, name)) return scope;
        } else if (i > 0 || outer.size() > 0) {  // else it is the global object, which comes last
            // A method sees of its receiver only what its own class declares.
            Traits* type =
                i == 0 && types.fullSize > types.size ? types[types.size].type.get() : top.toTraits(scope);
            if (top.getScopeBinding(type, name)) return scope;
        }
    }
    for (uint32_t i = outer.size(); i-- > 1;) {
        const Atom scope = outer.at(i);
        if (types[i].isWith ? hasScopeProperty(scope, name) : bool(top.getScopeBinding(types[i].type, name)))
            return scope;
    }

    const Atom global = outer.size() > 0        ? outer.at(0)
                        : scopes.values.empty() ? Atom::null()
                                                : scopes.values[0];
    if (!name.isAttribute()) {
        if (ScriptEnv* script = findScript(name)) return script->global()->atom();
        for (ScriptObject* object = global.isObject() ? global.object() : nullptr; object;
             object = object->delegate) {
            if (object->hasMultinameProperty(name)) return global;
        }
    }
    // A store to an unknown public name makes a property of the global object; no other name can do that.
    if (strict || !name.containsNamespace(core->publicNamespace)) {
        const Atom scope = findLibraryScope(top, scopes.values, outer, name);
        if (!scope.isNull()) return scope;
    }
    if (strict) top.throwReferenceError(ErrorId::kVariableUndefined, name);
    return name.isAttribute() ? Atom::undefined() : global;
}

}  // namespace ork2
