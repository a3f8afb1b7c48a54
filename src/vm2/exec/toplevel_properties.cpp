// Reading, writing, calling and constructing a property of any value.

#include "vm2/exec/late/calls.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {

// Resolves a name against a value and reads, writes, calls or constructs what it finds. The
// versions without a binding look one up in the traits of the table and hand it to the versions
// that take one, which go by its kind: slot, accessor, method or none. Where there is no binding,
// an object answers for itself and a primitive value is searched through its prototype. The
// functions for public names build the name, take the table from the receiver and join the same
// path.
Binding Toplevel::getScopeBinding(const Traits* traits, const Multiname& name) const {
    if (!traits) return {};
    const Binding binding = traits->findBinding(name);
    if (binding.isAmbiguous()) throwTypeError(ErrorId::kAmbiguousName, name);
    return binding;
}

// An ambiguous name has thrown before the second search. That search is for names without the
// public namespace, and the test for null traits must come before it, as they are dereferenced
// there.
Binding Toplevel::getBinding(const Traits* traits, const Multiname& name) const {
    const Binding binding = getScopeBinding(traits, name);
    if (binding || !traits || name.containsNamespace(core().publicNamespace)) return binding;
    return traits->findLibraryMember(name);
}

bool Toplevel::childrenHideMethods(Atom receiver, const Multiname& name) const {
    // A method stays visible on XML when the name has the core namespace and lacks the public one.
    // A name with both, or with neither, means the children.
    return (core().isXML(receiver) || core().isXMLList(receiver)) &&
           (name.containsNamespace(core().publicNamespace) || !name.containsNamespace(core().coreNamespace));
}

Atom Toplevel::getproperty(Atom receiver, const Multiname& name, VTable* table) const {
    return getproperty(receiver, name, table, getBinding(table->traits, name));
}

void Toplevel::setproperty(Atom receiver, const Multiname& name, Atom value, VTable* table) const {
    setproperty(receiver, name, value, table, getBinding(table->traits, name));
}

Atom Toplevel::callproperty(Atom receiver, const Multiname& name, int32_t argc, Atom* argv,
                            VTable* table) const {
    // The callee comes from findCallee and not from getBinding. The verifier's callProperty asks
    // the same function, so early and late calls bind alike.
    return callproperty(receiver, name, argc, argv, table, late::findCallee(*this, table->traits, name));
}

Atom Toplevel::constructprop(const Multiname& name, int32_t argc, Atom* argv, VTable* table) const {
    return constructprop(name, argc, argv, table, getBinding(table->traits, name));
}

Atom Toplevel::getproperty(Atom receiver, const Multiname& name, VTable* table, Binding binding) const {
    if (binding.isSlot()) return receiver.object()->getSlotAtom(binding.index());
    // The getter must be tested before the setter: an accessor that has both is readable, and the
    // error below is for one that has just a setter.
    if (binding.hasGetter()) return table->method(binding.getterId())->coerceEnter(receiver);
    if (binding.hasSetter()) throwReferenceError(ErrorId::kWriteOnlyProperty, name, table->traits);
    if (binding.isMethod() && !childrenHideMethods(receiver, name)) {
        return newMethodClosure(table->method(binding.index()), receiver)->atom();
    }
    // A method of XML that the children hide also arrives here, so the object looks the name up
    // itself.
    if (receiver.isObject()) return receiver.object()->getMultinameProperty(name);

    const ScriptObject* prototype = toPrototype(receiver);
    if (!isPlainName(name)) return getLibraryMethod(name, prototype, toTraits(receiver));
    return getAtomPropertyFromProtoChain(name.name->atom(), prototype, toTraits(receiver));
}

void Toplevel::setproperty(Atom receiver, const Multiname& name, Atom value, VTable* table,
                           Binding binding) const {
    // The value is converted to the slot's type before the store. If the conversion throws, the
    // slot keeps its old value.
    if (binding.kind() == Binding::kVariable) {
        value = coerce(value, table->traits->slots()[binding.index()].type);
        receiver.object()->setSlotAtom(binding.index(), value);
    } else if (binding.hasSetter()) {
        const Atom argv[] = {receiver, value};
        // The count leaves out the receiver: argv has two entries, but argc is 1.
        table->method(binding.setterId())->coerceEnter(1, argv);
    } else if (binding.isMethod() && !childrenHideMethods(receiver, name)) {
        throwReferenceError(ErrorId::kAssignToMethod, name, table->traits);
    } else if (binding.isSlot() || binding.isAccessor()) {
        // Slots that are not variables and accessors without a setter are what is left for this
        // branch.
        throwReferenceError(ErrorId::kReadOnlyProperty, name, table->traits);
    } else if (receiver.isObject()) {
        receiver.object()->setMultinameProperty(name, value);
    } else {
        throwReferenceError(ErrorId::kCannotCreateProperty, name, table->traits);
    }
}

// What a call or `new` finds on the prototypes of a primitive value. A missing public name is undefined here.
Atom Toplevel::getPrimitiveMethod(Atom receiver, const Multiname& name) const {
    ScriptObject* prototype = toPrototype(receiver);
    // A name with a set of namespaces is looked up like a plain one here, whereas getproperty
    // sends it to getLibraryMethod.
    if (isPlainName(name) || name.hasNamespaceSet()) return prototype->getMultinameProperty(name);
    return getLibraryMethod(name, prototype, prototype->traits());
}

Atom Toplevel::callproperty(Atom receiver, const Multiname& name, int32_t argc, Atom* argv, VTable* table,
                            Binding binding) const {
    if (binding.isMethod()) {
        // The method finds its receiver in argv[0], so the caller's array is overwritten. It needs
        // argc + 1 writable entries: three for two arguments.
        argv[0] = receiver;
        return table->method(binding.index())->coerceEnter(argc, argv);
    }
    // The value is read from `receiver`, but argv[0] goes to the function as the caller left it.
    // The two may differ.
    if (binding) return op_call(getproperty(receiver, name, table, binding), argc, argv);
    if (receiver.isObject()) return receiver.object()->callProperty(name, argc, argv);
    return op_call(getPrimitiveMethod(receiver, name), argc, argv);
}

Atom Toplevel::constructprop(const Multiname& name, int32_t argc, Atom* argv, VTable* table,
                             Binding binding) const {
    const Atom receiver = argv[0];
    // Tested before the property is read, since getproperty would make a closure of the method.
    if (binding.isMethod())
        throwTypeError(ErrorId::kMethodAsConstructor, table->method(binding.index())->method);
    if (!binding) {
        if (receiver.isObject()) return receiver.object()->constructProperty(name, argc, argv);
        return op_construct(getPrimitiveMethod(receiver, name), argc, argv);
    }
    const Atom constructor = getproperty(receiver, name, table, binding);
    // Testing a slot's value here lets the error carry the property's name. A getter's result goes
    // to op_construct untested.
    if (binding.isSlot() && !isClassOrFunction(constructor)) throwTypeError(ErrorId::kNotAConstructor, name);
    return op_construct(constructor, argc, argv);
}

Atom Toplevel::getPublicProperty(Atom receiver, String* name) const {
    return getproperty(receiver, Multiname(core().publicNamespace, name, true), toVTable(receiver));
}

void Toplevel::setPublicProperty(Atom receiver, String* name, Atom value) const {
    setproperty(receiver, Multiname(core().publicNamespace, name, true), value, toVTable(receiver));
}

Atom Toplevel::callPublicProperty(String* name, int32_t argc, Atom* argv) const {
    // The receiver is also argv[0], so a function found in a slot gets the same object as a method
    // would.
    return callproperty(argv[0], Multiname(core().publicNamespace, name, true), argc, argv,
                        toVTable(argv[0]));
}

}  // namespace ork2
