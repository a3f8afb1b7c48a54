/*
 * Builds the prototype of Object, answers calls and constructions of the two class objects, and
 * backs the natives that ask about an object's properties and its prototype chain. Questions about
 * a property intern its name first and then look among fixed bindings, dynamic properties or both.
 * The constructor leaves two delegates open, and linkPrototypes must run before code relies on
 * them.
 */
#include "vm2/classes/objects/object.h"

#include "vm2/classes/objects/object.natives.h"
#include "vm2/exec/foreign_objects.h"
#include "vm2/exec/native.h"

namespace ork2 {
namespace {

// A null name asks for the property called "null". Interning also lets callers compare names by
// pointer.
String* internName(OrkCore& core, String* name) {
    return name ? core.internString(name) : core.names.null;
}

}  // namespace

ObjectClass::ObjectClass(VTable* vtable) : ClassClosure(vtable) {
    constexpr uint32_t kRoom = 8;
    prototype = newShapedObject(ivtable(), nullptr, *Shape::first(*ivtable()->traits, kRoom));
}

// Class's class object must exist with its prototype by now, because that prototype becomes the
// delegate here.
void ObjectClass::linkPrototypes() {
    toplevel().delegate = prototype;
    delegate = toplevel().builtinClass(CoreClass::kClass)->prototype;
}

// argv[0] is the receiver, so the first argument is argv[1]. It comes back as it is, without a
// copy or wrapper.
Atom ObjectClass::construct(int32_t argc, Atom* argv) {
    return argc >= 1 && !argv[1].isNullOrUndefined() ? argv[1]
                                                     : toplevel().newPlainObject(Shape::kUsualRoom)->atom();
}

Atom ClassClass::construct(int32_t, Atom*) {
    toplevel().throwTypeError(ErrorId::kNotAConstructor, "Class$");
}

bool ObjectNatives::_hasOwnProperty(NativeCall& call, ObjectClass*, Atom o, String* name) {
    if (o.isNullOrUndefined()) return false;
    name = internName(call.core, name);
    // Declared members count only if they are public. This part serves primitives too, which have
    // traits but no dynamic properties.
    if (call.toplevel().toTraits(o)->findBinding({call.core.publicNamespace, name})) return true;
    return o.isObject() && o.object()->hasAtomProperty(name->atom());
}

bool ObjectNatives::_propertyIsEnumerable(NativeCall& call, ObjectClass*, Atom o, String* name) {
    name = internName(call.core, name);
    if (o.isNamespace()) return name == call.core.names.uri || name == call.core.names.prefix;
    return o.isObject() && o.object()->getAtomPropertyIsEnumerable(name->atom());
}

void ObjectNatives::_setPropertyIsEnumerable(NativeCall& call, ObjectClass* self, Atom o, String* name,
                                             bool enumerable) {
    name = internName(call.core, name);
    // The throw has to leave the function, since what follows treats o as an object.
    if (!o.isObject())
        call.toplevel().throwReferenceError(ErrorId::kCannotCreateProperty, name, self->traits());
    o.object()->setAtomPropertyIsEnumerable(name->atom(), enumerable);
}

bool ObjectNatives::_isPrototypeOf(NativeCall& call, ObjectClass*, Atom o, Atom value) {
    if (value.isNullOrUndefined()) return false;
    // The value itself is not compared first: the walk starts at what toPrototype gives for it and
    // ends at a null delegate.
    for (const ScriptObject* object = call.toplevel().toPrototype(value); object; object = object->delegate) {
        if (object->atom() == o) return true;
    }
    return false;
}

String* ObjectNatives::_toString(NativeCall& call, ObjectClass*, Atom o) {
    return call.toplevel().toTraits(o)->getObjectText();
}

Atom ClassNatives::get_prototype(NativeCall& call, ClassClosure* self) {
    if (!self->prototype) return Atom::undefined();
    // The calling code's toplevel takes part in the choice, so the answer need not be the
    // prototype field itself.
    return prototypeFor(*self, callersToplevel(call.toplevel()))->atom();
}

}  // namespace ork2
