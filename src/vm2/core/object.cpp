#include "vm2/core/object.h"

#include "memory/gc_layout.h"
#include "memory/references.h"
#include "vm2/core/core.h"
#include "vm2/core/own_box.h"
#include "vm2/exec/foreign_objects.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {
namespace {

const Hashtable::Pair* findAlongChain(const ScriptObject* start, Atom key) {
    for (const ScriptObject* object = start; object; object = visibleDelegate(*object)) {
        if (!object->isDynamic()) continue;  // any object can be made a prototype
        if (const Hashtable::Pair* pair = object->getTable().find(key)) return pair;
    }
    return nullptr;
}

template <class T>
T* slotAt(const ScriptObject* object, uint32_t offset) {
    return fromWord<T>(toWord(object) + offset);
}

}  // namespace

// The usual sizes each have a few instructions of their own.
[[gnu::always_inline]] static inline void* allocate(GC& gc, uint32_t size) {
    constexpr uint32_t kUnit = 8;
    switch ((size + kUnit - 1) / kUnit) {
        case 5:
            return gc.allocFixed<5 * kUnit, GC::kCountedObject>();
        case 6:
            return gc.allocFixed<6 * kUnit, GC::kCountedObject>();
        case 7:
            return gc.allocFixed<7 * kUnit, GC::kCountedObject>();
        case 8:
            return gc.allocFixed<8 * kUnit, GC::kCountedObject>();
        case 9:
            return gc.allocFixed<9 * kUnit, GC::kCountedObject>();
        case 10:
            return gc.allocFixed<10 * kUnit, GC::kCountedObject>();
        default:
            return gc.alloc(size, GC::kCountedObject);
    }
}

void* allocateScriptObject(const VTable* vtable) {
    OrkCore& core = *vtable->traits->core;
    void* block = allocate(*core.gc, vtable->traits->totalSize);
    if (!block) core.throwOutOfMemory();
    return block;
}

ScriptObject::ScriptObject(VTable* vtable, ScriptObject* delegate, uint32_t capacity)
    : ScriptableObject(Atom::kObject, vtable), vtable(vtable), delegate(delegate) {
    if (isDynamic()) getTable().initialize(capacity, Hashtable::Keys::kPropertyNames);
}

// Stands here so that the constructor becomes a part of it: most of what scripts make is made by this.
[[gnu::flatten]] ScriptObject* ClassClosure::newInstance() {
    if (prototypeIsDue_ || !prototype) [[unlikely]] {
        if (!getPrototype()) prototype = toplevel().objectPrototype();
    }
    GCLayout::reapIfDue(gc());
    VTable* table = ivtable();
    ClassClosure* maker = table->factory ? table->factory.get() : this;
    if (maker != table->toplevel->builtinClass<ClassClosure>(CoreClass::kObject))
        return maker->createInstance(table, prototype);
    // Compiled code makes the next ones of a class, if it need not count that they name the prototype.
    if (!vtable->constructorEntry) stopCounting(*prototype);
    return newScriptObject(table, prototype);
}

// --- Slots

Atom ScriptObject::getSlotAtom(uint32_t index) const {
    const Traits::SlotInfo& slot = traits()->slots()[index];
    const Atom value = core().nativeToAtom(slot.rep, slotAt<void>(this, slot.offset));
    return slot.rep == Rep::kAtom ? takeAtom(value) : value;
}

void ScriptObject::setSlotAtom(uint32_t index, Atom value) {
    const Traits::SlotInfo& slot = traits()->slots()[index];
    storeInSlot(slot.rep, value, slotAt<void>(this, slot.offset));
}

// --- By name

// A name that spells an index is stored as that integer, so that o["5"] and o[5] meet.
Atom ScriptObject::keyOf(Atom name) const {
    if (!name.isString()) return name;
    String* text = core().internString(name.string());
    return text->hasCachedIndex() ? Atom::fromSmallInt(int32_t(text->cachedIndex())) : text->atom();
}

Atom ScriptObject::getAtomProperty(Atom name) {
    if (!isDynamic()) return getAtomPropertyFromProtoChain(name, visibleDelegate(*this), traits());
    const Hashtable::Pair* pair = findAlongChain(this, keyOf(name));
    return pair ? takeAtom(pair->value) : Atom::undefined();
}

Atom ScriptObject::getAtomPropertyFromProtoChain(Atom name, const ScriptObject* start, Traits* traits) const {
    if (const Hashtable::Pair* pair = findAlongChain(start, keyOf(name))) return takeAtom(pair->value);
    toplevel().throwReferenceError(ErrorId::kPropertyNotFound, core().string(name), traits);
}

void ScriptObject::setAtomProperty(Atom name, Atom value) {
    if (!isDynamic())
        toplevel().throwReferenceError(ErrorId::kCannotCreateProperty, core().string(name), traits());
    getTable().add(keyOf(name), value);
}

bool ScriptObject::deleteAtomProperty(Atom name) {
    if (!isDynamic()) return false;
    getTable().remove(keyOf(name));
    return true;
}

bool ScriptObject::hasAtomProperty(Atom name) {
    return isDynamic() && getTable().contains(keyOf(name));
}

bool ScriptObject::getAtomPropertyIsEnumerable(Atom name) {
    return isDynamic() && getTable().getAtomPropertyIsEnumerable(keyOf(name));
}

void ScriptObject::setAtomPropertyIsEnumerable(Atom name, bool enumerable) {
    if (!isDynamic())
        toplevel().throwReferenceError(ErrorId::kCannotCreateProperty, core().string(name), traits());
    getTable().setAtomPropertyIsEnumerable(keyOf(name), enumerable);
}

void ScriptObject::defineHiddenProperty(Atom name, Atom value) {
    ScriptObject::setAtomProperty(name, value);
    ScriptObject::setAtomPropertyIsEnumerable(name, false);
}

// --- By multiname

bool ScriptObject::isPlainName(const Multiname& name) const {
    return name.name && !name.isAttribute() && name.containsNamespace(core().publicNamespace);
}

Atom ScriptObject::getMultinameProperty(const Multiname& name) {
    if (isPlainName(name)) return getAtomProperty(name.name->atom());
    if (name.hasNamespaceSet())
        toplevel().throwReferenceError(ErrorId::kPropertyNotFoundInSet, name, traits());
    return getLibraryMethod(name, visibleDelegate(*this), traits());
}

// Strict compilers qualify the methods of the core classes with a namespace of their own. The library's
// functions are told from those of scripts by being hidden.
Atom ScriptObject::getLibraryMethod(const Multiname& name, const ScriptObject* start, Traits* traits) const {
    if (name.isBinding() && !name.hasNamespaceSet() &&
        name.getNamespace()->kind() == Namespace::Kind::kPublic) {
        const Atom key = name.name->atom();
        for (const ScriptObject* object = start; object; object = visibleDelegate(*object)) {
            if (!object->isDynamic()) continue;
            const Hashtable& table = object->getTable();
            if (table.contains(key) && !table.getAtomPropertyIsEnumerable(key)) return table.get(key);
        }
    }
    toplevel().throwReferenceError(ErrorId::kPropertyNotFound, name, traits);
}

void ScriptObject::setMultinameProperty(const Multiname& name, Atom value) {
    if (!isDynamic() || !isPlainName(name)) {
        toplevel().throwReferenceError(ErrorId::kCannotCreateProperty, name, traits());
    }
    setAtomProperty(name.name->atom(), value);
}

bool ScriptObject::deleteMultinameProperty(const Multiname& name) {
    return isDynamic() && isPlainName(name) && deleteAtomProperty(name.name->atom());
}

bool ScriptObject::hasMultinameProperty(const Multiname& name) {
    return isDynamic() && isPlainName(name) && hasAtomProperty(name.name->atom());
}

Atom ScriptObject::getDescendants(const Multiname&) {
    toplevel().throwTypeError(ErrorId::kDescendantsUnsupported, traits());
}

Atom ScriptObject::callProperty(const Multiname& name, int32_t argc, Atom* argv) {
    const Atom function = getMultinameProperty(name);
    if (!function.isObject()) toplevel().throwTypeError(ErrorId::kNotAFunction, name);
    argv[0] = atom();
    return function.object()->call(argc, argv);
}

Atom ScriptObject::constructProperty(const Multiname& name, int32_t argc, Atom* argv) {
    const Atom constructor = getMultinameProperty(name);
    argv[0] = atom();
    return toplevel().op_construct(constructor, argc, argv);
}

// --- By index. What fits no integer atom goes by its text.

Atom ScriptObject::getUintProperty(uint32_t index) {
    if (!Atom::fitsInt(index)) return getAtomProperty(core().internUint(index)->atom());
    return ScriptObject::getAtomProperty(Atom::fromSmallInt(int32_t(index)));
}

void ScriptObject::setUintProperty(uint32_t index, Atom value) {
    if (!Atom::fitsInt(index)) return setAtomProperty(core().internUint(index)->atom(), value);
    ScriptObject::setAtomProperty(Atom::fromSmallInt(int32_t(index)), value);
}

bool ScriptObject::delUintProperty(uint32_t index) {
    if (!Atom::fitsInt(index)) return deleteAtomProperty(core().internUint(index)->atom());
    return ScriptObject::deleteAtomProperty(Atom::fromSmallInt(int32_t(index)));
}

bool ScriptObject::hasUintProperty(uint32_t index) {
    if (!Atom::fitsInt(index)) return hasAtomProperty(core().internUint(index)->atom());
    return ScriptObject::hasAtomProperty(Atom::fromSmallInt(int32_t(index)));
}

// --- Enumeration

int32_t ScriptObject::nextNameIndex(int32_t index) {
    return isDynamic() ? getTable().nextIndex(index) : 0;
}

Atom ScriptObject::nextName(int32_t index) {
    return isDynamic() ? getTable().keyAt(index) : Atom::nullString();
}

Atom ScriptObject::nextValue(int32_t index) {
    return isDynamic() ? takeAtom(getTable().valueAt(index)) : Atom::undefined();
}

// --- As a value

Atom ScriptObject::toPrimitive(String* firstMethod, String* secondMethod) {
    for (String* method : {firstMethod, secondMethod}) {
        Atom receiver = atom();
        const Atom result = toplevel().callPublicProperty(method, 0, &receiver);
        if (result.tag() != Atom::kObject) return result;  // the null object is refused too
    }
    toplevel().throwTypeError(ErrorId::kNoPrimitive, traits());
}

Atom ScriptObject::defaultValue() {
    return toPrimitive(core().names.valueOf, core().names.toString);
}

String* ScriptObject::toString() {
    return core().string(toPrimitive(core().names.toString, core().names.valueOf));
}

Atom ScriptObject::call(int32_t, Atom*) {
    toplevel().throwTypeError(ErrorId::kNotAFunction, "value");
}

Atom ScriptObject::construct(int32_t, Atom*) {
    toplevel().throwTypeError(ErrorId::kNotConstructible);
}

Atom ScriptObject::applyTypeArgs(int32_t, const Atom*) {
    toplevel().throwTypeError(ErrorId::kNotParameterized);
}

String* ScriptObject::format(OrkCore& core) const {
    const ErrorArg type = traits()->name ? ErrorArg(traits()->format()) : ErrorArg("{}");
    return core.concatStrings({type, "@", core.toHexString(atom().word())});
}

uint64_t ScriptObject::size() const {
    constexpr uint32_t kHeader = 16;
    return traits()->totalSize - kHeader + (isDynamic() ? sizeof(Hashtable::Pair) * getTable().count() : 0);
}

}  // namespace ork2
