// The instructions on properties and types that need more than Toplevel has.

#include <algorithm>

#include "vm2/core/pool.h"
#include "vm2/exec/env.h"
#include "vm2/exec/foreign_objects.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {
namespace {

// Where the dynamic properties of a value begin.
ScriptObject* firstHolder(const Toplevel& toplevel, Atom value) {
    // An object starts with itself, any other value at the prototype that this toplevel gives it.
    return value.isObject() ? value.object() : toplevel.toPrototype(value);
}

}  // namespace

// --- The base class. Unlike other names, these are never looked for among dynamic properties.

// So a library's member is meant even where the name may also be a public one.
static Binding bindingOfBase(const Toplevel& toplevel, const Traits& base, const Multiname& name) {
    // The usual lookup wins and the library's member comes second. An empty binding means that
    // neither has the name, for which each caller throws its own error.
    const Binding binding = toplevel.getScopeBinding(&base, name);
    return binding ? binding : base.findLibraryMember(name);
}

Atom MethodEnv::getsuper(Atom object, const Multiname& name) const {
    // The search starts above the type this environment runs for, not at the type of `object`.
    // Where C extends B and B extends A, a method of B running on a C finds A's member, even if B
    // or C overrides it. Only code of a type with a base may come here.
    VTable* base = vtable->base;
    const Binding binding = bindingOfBase(toplevel(), *base->traits, name);
    if (!binding) toplevel().throwReferenceError(ErrorId::kPropertyNotFound, name, base->traits);
    return toplevel().getproperty(object, name, base, binding);
}

void MethodEnv::setsuper(Atom object, const Multiname& name, Atom value) const {
    VTable* base = vtable->base;
    const Binding binding = bindingOfBase(toplevel(), *base->traits, name);
    // A name that the base lacks is an error even on a dynamic object; no property is created
    // instead.
    if (!binding) toplevel().throwReferenceError(ErrorId::kCannotCreateProperty, name, base->traits);
    toplevel().setproperty(object, name, value, base, binding);
}

Atom MethodEnv::callsuper(const Multiname& name, int32_t argc, Atom* argv) const {
    VTable* base = vtable->base;
    const Binding binding = bindingOfBase(toplevel(), *base->traits, name);
    if (!binding) toplevel().throwReferenceError(ErrorId::kMethodNotFound, name, base->traits);
    return toplevel().callproperty(argv[0], name, argc, argv, base, binding);
}

// --- Properties

void MethodEnv::initproperty(Atom object, const Multiname& name, Atom value, VTable* table) const {
    Binding binding = toplevel().getBinding(table->traits, name);
    // A constant is treated as a variable of the same slot only for the constructor of this type
    // or of a base. If the base has slotCount 2, its constructor may set slots 0 and 1 of a
    // subclass instance; slot 2 is the subclass's and stays constant.
    if (binding.kind() == Binding::kConstant) {
        // The constructor of a base class sets its own constants on the instances of subclasses too.
        const bool isInitializer = vtable->init == this && table->traits->isSubtypeOf(vtable->traits) &&
                                   binding.index() < vtable->traits->slotCount;
        if (isInitializer) binding = Binding(Binding::kVariable, binding.index());
    }
    toplevel().setproperty(object, name, value, table, binding);
}

bool MethodEnv::delproperty(Atom object, const Multiname& name) const {
    Traits* type = toplevel().toTraits(object);
    if (!object.isObject()) toplevel().throwReferenceError(ErrorId::kCannotDelete, name, type);
    const Binding binding = toplevel().getBinding(type, name);
    // A declared member cannot be deleted, which gives false and no error. A method that children
    // hide is no obstacle: the name goes on to the object's own deletion.
    if (binding && !(binding.isMethod() && toplevel().childrenHideMethods(object, name))) return false;
    return object.object()->deleteMultinameProperty(name);
}

Atom MethodEnv::getdescendants(Atom object, const Multiname& name) const {
    if (object.isObject()) return object.object()->getDescendants(name);
    toplevel().throwTypeError(ErrorId::kDescendantsUnsupported, toplevel().toTraits(object));
}

bool MethodEnv::in(Atom name, Atom object) const {
    Traits* type = toplevel().toTraits(object);
    // A Dictionary takes objects themselves as keys, so such a key stays an atom and skips the
    // declared members. Any other key becomes text first: 3 is looked for as "3".
    if (!(name.isObject() && OrkCore::isDictionary(object))) {
        String* text = core->intern(name);
        if (type->findBinding({core->publicNamespace, text})) return true;
        name = text->atom();
    }
    for (ScriptObject* holder = firstHolder(toplevel(), object); holder;
         holder = delegateFor(*holder, toplevel())) {
        if (holder->hasAtomProperty(name)) return true;
    }
    return false;
}

// --- Enumeration

// Movies put what they like there, functions mostly. The loops of the libraries are not about that.
static bool isOfAll(const Toplevel& toplevel, const ScriptObject& prototype) {
    constexpr CoreClass kClasses[] = {CoreClass::kObject,       CoreClass::kArray,
                                      CoreClass::kObjectVector, CoreClass::kIntVector,
                                      CoreClass::kUintVector,   CoreClass::kDoubleVector};
    return std::ranges::any_of(kClasses, [&](CoreClass id) {
        const ClassClosure* type = toplevel.builtinClass(id);
        return type && type->prototype == &prototype;
    });
}

int32_t MethodEnv::hasnext(Atom object, int32_t index, ForInSite site) const {
    // Null and undefined give an empty loop instead of an error, and are caught before firstHolder
    // would ask for their prototype.
    if (index < 0 || object.isNullOrUndefined()) return 0;
    if (object.isNamespace()) return object.ns()->nextNameIndex(index);
    return firstHolder(toplevel(), object)->nextNameIndex(index, site);
}

bool MethodEnv::hasnext2(Atom& object, int32_t& index, ForInSite site) const {
    if (index < 0) return false;
    index = hasnext(object, index, site);
    if (index) return true;

    ScriptObject* next = nullptr;
    if (object.isNamespace()) {
        next = toplevel().toPrototype(object);
    } else if (!object.isNullOrUndefined()) {
        next = delegateFor(*firstHolder(toplevel(), object), toplevel());
    }
    const auto isPassedOver = [&] { return method->pool->isBuiltin && isOfAll(toplevel(), *next); };
    // Goes on until a holder has a name or the chain ends. `index` is 0 on entry and again after
    // each holder without names, so running off the end answers false.
    while (next && (isPassedOver() || !(index = next->nextNameIndex(0, site))))
        next = delegateFor(*next, toplevel());
    // The index counts within the holder just found, so the caller's variable has to move there
    // too; nextname and nextvalue need the two as a pair.
    object = Atom::fromObject(next);
    return index;
}

Atom MethodEnv::nextname(Atom object, int32_t index) const {
    if (index <= 0) return Atom::nullString();
    if (object.isNamespace()) return object.ns()->nextName(index);
    // Must pick the same holder as hasnext, or the index would not fit.
    return firstHolder(toplevel(), object)->nextName(index);
}

Atom MethodEnv::nextvalue(Atom object, int32_t index) const {
    if (index <= 0) return Atom::undefined();
    if (object.isNamespace()) return object.ns()->nextValue(index);
    return firstHolder(toplevel(), object)->nextValue(index);
}

// --- Types

void MethodEnv::throwNullError(Atom value) const {
    toplevel().throwNullError(value);
}

void MethodEnv::checkfilter(Atom value) const {
    if (core->isXML(value) || core->isXMLList(value)) return;
    toplevel().throwTypeError(ErrorId::kFilterUnsupported, toplevel().toTraits(value));
}

Traits* MethodEnv::toClassITraits(Atom classObject) const {
    if (!classObject.isObject()) throwNullError(classObject);
    // Leads from a class object to the type of its instances. It is null for an object that is no
    // class.
    Traits* instances = classObject.object()->traits()->itraits;
    if (!instances) toplevel().throwTypeError(ErrorId::kOperatorNeedsClass);
    return instances;
}

Namespace* MethodEnv::internRtns(Atom ns) const {
    if (!ns.isNamespace()) toplevel().throwTypeError(ErrorId::kIllegalNamespace);
    return core->internNamespace(ns.ns());
}

}  // namespace ork2
