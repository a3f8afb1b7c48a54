/*
 * Carries out the operators and conversions whose result depends on a toplevel: on its prototypes,
 * its built-in classes and the error classes it throws. Values come in as atoms, and toTraits()
 * and toPrototype() lead from them to the types and prototype chains that property lookup and
 * instanceof walk. Failed checks end in throwError(), which does not return, so the lines after a
 * check rely on what it has established.
 */
#include "vm2/exec/toplevel.h"

#include "vm2/classes/objects/function.h"
#include "vm2/core/e4x_object.h"
#include "vm2/exec/foreign_objects.h"

namespace ork2 {

uint32_t OrkCore::toplevelSize() const {
    return sizeof(Toplevel);
}

Toplevel* OrkCore::createToplevel(VTable* vtable) {
    return newScriptObject<Toplevel>(vtable);
}

Toplevel::Toplevel(VTable* vtable) : ScriptObject(vtable, nullptr) {}

ScriptObject* Toplevel::newObject(uint32_t capacity) const {
    return newScriptObject(objectTable.get(), objectPrototype(), capacity);
}

ScriptObject* Toplevel::newPlainObject(uint32_t room) const {
    return newShapedObject(objectTable, objectPrototype(), *Shape::first(*objectTable->traits, room));
}

// A library's method works for whoever has taken it, but all movies of its own site take the same closure.
ScriptObject* Toplevel::newMethodClosure(MethodEnv* method, Atom receiver) const {
    const Toplevel& own = method->toplevel();
    // The method's own toplevel makes the closure only if all of these hold. While areOfOneSite is
    // not set, the taker always makes it.
    const bool isShared = &own != this && method->isOfLibrary() && areOfOneSite && areOfOneSite(own, *this);
    const Toplevel& taker = isShared ? own : *this;
    return taker.builtinClass<MethodClosureClass>(CoreClass::kMethodClosure)->create(method, receiver);
}

// --- Errors

void Toplevel::throwError(CoreClass type, ErrorId id, ErrorArg a, ErrorArg b, ErrorArg c) const {
    // The class comes from the toplevel that callersToplevel() picks, which need not be this one.
    core().throwErrorV(callersToplevel(*vtable->toplevel).builtinClass(type), id, a, b, c);
}

void Toplevel::throwNullError(Atom value) const {
    throwTypeError(value.isUndefined() ? ErrorId::kUndefinedTerm : ErrorId::kNullReference);
}

// --- Operators

Atom Toplevel::op_call(Atom function, int32_t argc, Atom* argv) const {
    if (!function.isObject()) throwTypeError(ErrorId::kNotAFunction, "value");
    return function.object()->call(argc, argv);
}

Atom Toplevel::op_construct(Atom constructor, int32_t argc, Atom* argv) const {
    if (!constructor.isObject()) throwTypeError(ErrorId::kNotConstructible);
    return constructor.object()->construct(argc, argv);
}

Atom Toplevel::op_applytype(Atom factory, int32_t argc, const Atom* types) const {
    if (!factory.isObject()) throwTypeError(ErrorId::kNotParameterized);
    return factory.object()->applyTypeArgs(argc, types);
}

bool Toplevel::isClassOrFunction(Atom value) const {
    if (value.isObject() && value.object()->vtable->ivtable) return true;
    return core().istype(value, core().traits.classType) || core().istype(value, core().traits.function);
}

bool Toplevel:: instanceof (Atom value, Atom constructor) const {
    // Checked before the value, so a bad right side throws even when the left one is null.
    if (!isClassOrFunction(constructor)) throwTypeError(ErrorId::kInstanceofNeedsClass);
    if (value.isNull()) return false;
    // The cast relies on the check above, which lets only classes and functions through.
    const ScriptObject* prototype = static_cast<ClassClosure*>(constructor.object())->prototype;
    // Begins at the value's prototype, not at the value, so a prototype object is no instance of
    // its own constructor. Undefined, unlike null, throws in toPrototype().
    for (const ScriptObject* object = toPrototype(value); object; object = delegateFor(*object, *this)) {
        if (object == prototype) return true;
    }
    return false;
}

Atom Toplevel::add2(Atom left, Atom right) const {
    OrkCore& c = core();
    const auto joined = [&] {
        // A statement of its own, because C++ leaves the order of arguments open and the left
        // operand has to be converted first.
        String* first = c.string(left);
        return c.concatStrings(first, c.string(right))->atom();
    };
    // Dates are joined as text here, before toPrimitive() could make numbers of them.
    if (left.isString() || right.isString() || c.isDate(left) || c.isDate(right)) return joined();
    if ((c.isXML(left) || c.isXMLList(left)) && (c.isXML(right) || c.isXMLList(right)))
        return static_cast<E4XObject*>(left.object())->add(right);

    left = OrkCore::toPrimitive(left);
    right = OrkCore::toPrimitive(right);
    // Asked again, since an object may have become a string: 1 and an object that yields "2" give
    // "12", while 1 and true add up to 2.
    if (left.isString() || right.isString()) return joined();
    return c.doubleToAtom(c.number(left) + c.number(right));
}

// --- Types

Atom Toplevel::coerce(Atom value, Traits* type) const {
    // No type means untyped, and then even undefined passes unchanged.
    if (!type) return value;
    OrkCore& c = core();
    switch (type->rep) {
        case Rep::kBoolean:
            return OrkCore::booleanAtom(value);
        case Rep::kNumber:
            return c.numberAtom(value);
        case Rep::kString:
            return Atom::fromString(c.coerce_s(value));
        case Rep::kInt:
            return c.intToAtom(c.integer(value));
        case Rep::kUint:
            return c.uintToAtom(c.toUint32(value));
        default:
            break;
    }
    // Object takes any value but undefined, which becomes null.
    if (type == c.traits.object) return value.isUndefined() ? Atom::null() : value;
    // Null and undefined fit every type that is left, as undefined for void and as null for the
    // others. This also keeps them away from traitsOf().
    if (value.isNullOrUndefined()) return type == c.traits.voidType ? Atom::undefined() : Atom::null();
    if (!c.traitsOf(value)->isSubtypeOf(type))
        throwTypeError(ErrorId::kCoercionFailed, c.formatAtom(value), type);
    return value;
}

void Toplevel::coerceobj(ScriptObject* object, Traits* type) const {
    // A null pointer passes for any type.
    if (!object || object->traits()->isSubtypeOf(type)) return;
    throwTypeError(ErrorId::kCoercionFailed, core().formatAtom(object->atom()), type);
}

ClassClosure* Toplevel::classOfPrimitive(Atom value) const {
    if (value.isNullOrUndefined()) throwNullError(value);
    switch (value.tag()) {
        case Atom::kString:
            return builtinClass(CoreClass::kString);
        case Atom::kNamespace:
            return builtinClass(CoreClass::kNamespace);
        case Atom::kBoolean:
            return builtinClass(CoreClass::kBoolean);
        // Whatever is left counts as a number, so objects must not come here; toPrototype() sends
        // only primitives.
        default:
            return builtinClass(CoreClass::kNumber);
    }
}

Traits* Toplevel::toTraits(Atom value) const {
    if (value.isNullOrUndefined()) throwNullError(value);
    // An int atom answers with the traits of Number, so a lookup on 3 finds the members that
    // Number declares.
    return value.isInt() ? core().traits.number : core().traitsOf(value);
}

ScriptObject* Toplevel::toPrototype(Atom value) const {
    // An object's chain starts at its delegate, a primitive's at the prototype of its class. Null
    // and undefined throw in classOfPrimitive().
    return value.isObject() ? delegateFor(*value.object(), *this) : classOfPrimitive(value)->prototype.get();
}

Namespace* Toplevel::getDefaultNamespace() const {
    Namespace* ns = currentDefaultXmlNamespace(core());
    if (!ns) throwTypeError(ErrorId::kNoDefaultNamespace);
    return ns;
}

}  // namespace ork2
