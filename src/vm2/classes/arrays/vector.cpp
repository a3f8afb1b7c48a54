/*
 * Implements how the four kinds of Vector read, write and resize their elements, and how the class
 * for an element type is found or made. Access by name is first parsed to an index and then goes
 * through getUintProperty or setUintProperty, which convert between atoms and the stored element
 * type. Changes of length are checked against `fixed` before the elements are touched.
 * VectorClass::of picks a built-in class for int, uint, Number and the untyped vector; for any
 * other type it builds a class on the model of the untyped one and keeps it in a weak table. The
 * instances take their element type from that class when it creates them.
 */
#include "vm2/classes/arrays/vector.h"

#include "vm2/classes/arrays/array.h"
#include "vm2/core/number_text.h"
#include "vm2/core/unkept_key.h"
#include "vm2/exec/foreign_objects.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {

namespace {

// `index` is set only together with `isNumeric`. A number that can name no element, such as "1.5",
// has `isNumeric` alone, which lets the callers keep it away from the prototypes.
struct IndexName {
    std::optional<uint32_t> index;
    bool isNumeric = false;
};

// More texts are indexes here than for an Array: "01" and "1.0" name element 1.
IndexName parseIndexName(Atom name) {
    constexpr double kWholeLimit = 0x1p63;
    if (name.isInt()) return {uint32_t(name.intValue()), true};
    if (const std::optional<uint32_t> index = indexOfName(name)) return {index, true};
    const Text text = name.isString() ? name.string()->view() : Text();
    // A text has to begin with a digit to count as a number here, so "Infinity" stays an ordinary
    // name.
    if (text.empty() || MathUtils::digitValue(text[0]) >= 10) return {};
    const double number = MathUtils::parseNumber(text);
    // The bound of 2^63 keeps the cast to int64_t defined. NaN fails the comparison and ends below
    // as not numeric; "1.5" passes the bound but is not whole, so it ends as numeric without an
    // index.
    if (number < kWholeLimit && number == std::floor(number)) return {uint32_t(int64_t(number)), true};
    return {{}, !isNaN(number)};
}

// The cast is unchecked: `type` must be a class whose instances are of type Vector. Resizing the
// elements directly is enough, as a new vector is not fixed yet.
template <class Vector>
Vector* newVector(ClassClosure* type, uint32_t length) {
    auto* vector = static_cast<Vector*>(type->newInstance());
    vector->elements.resize(length);
    return vector;
}

}  // namespace

// --- Length

template <class T>
void TypedVectorObject<T>::checkNotFixed() const {
    if (fixed) toplevel().throwRangeError(ErrorId::kVectorFixed);
}

// A fixed vector of numbers refuses also what would leave its length as it is; one of atoms does not.
template <class T>
void TypedVectorObject<T>::setLength(uint32_t newLength) {
    if (!std::is_same_v<T, Atom> || newLength != length()) ensureLength(newLength);
}

template <class T>
void TypedVectorObject<T>::splice(uint32_t at, uint32_t deleteCount, std::span<const T> inserted) {
    // A fixed vector of atoms may have 2 elements replaced by 2 others, since its length stays;
    // one of numbers refuses even that.
    if (!std::is_same_v<T, Atom> || inserted.size() != deleteCount) checkNotFixed();
    elements.splice(at, deleteCount, inserted);
}

template <class T>
void TypedVectorObject<T>::ensureLength(uint32_t newLength) {
    checkNotFixed();
    elements.resize(newLength);
}

// --- Elements

template <class T>
void TypedVectorObject<T>::throwOutOfRange(int64_t index) const {
    toplevel().throwRangeError(ErrorId::kIndexRange, double(index), length());
}

template <class T>
void TypedVectorObject<T>::append(int64_t index, T element) {
    // With a length of 3, index 3 appends, while 4 and -1 throw. A fixed vector throws for 3 as
    // well.
    if (index != length() || fixed) throwOutOfRange(index);
    elements.push(element);
}

template <class T>
T TypedVectorObject<T>::toElement(Atom value) const {
    if constexpr (std::is_same_v<T, Atom>) {
        // Without element traits any value is stored as it is.
        return elementTraits_ ? toplevel().coerce(value, elementTraits_) : value;
    } else if constexpr (std::is_same_v<T, double>) {
        return core().number(value);
    } else {
        // The conversion to T wraps, so -1 stored in a vector of uint becomes 4294967295.
        return T(core().integer(value));
    }
}

template <class T>
Atom TypedVectorObject<T>::toAtom(T element) const {
    if constexpr (std::is_same_v<T, Atom>) {
        // A zero word marks an element that was never stored; it must not leave the vector as an
        // atom.
        return element.word() ? element : blank_;
    } else {
        // Only NaN differs from itself. Whatever its bits are, it is replaced by the one NaN atom
        // of the core.
        return element == element ? core().doubleToAtom(element) : core().nan;
    }
}

template <class T>
Atom TypedVectorObject<T>::getUintProperty(uint32_t index) {
    // Vectors of numbers report a large index as an int: 4294967295 becomes -1, which `get`
    // refuses just the same, but the message shows -1.
    return toAtom(get(std::is_same_v<T, Atom> ? int64_t{index} : int64_t{int32_t(index)}));
}

template <class T>
void TypedVectorObject<T>::setUintProperty(uint32_t index, Atom value) {
    // The range is checked before the conversion, so a bad index throws without running a script.
    // `set` checks once more, because that script may have changed the length.
    if (index > length() || (index == length() && fixed)) throwOutOfRange(index);
    set(index, toElement(value));
}

// --- By name

template <class T>
Atom TypedVectorObject<T>::getAtomProperty(Atom name) {
    const IndexName parsed = parseIndexName(name);
    if (parsed.index) return getUintProperty(*parsed.index);
    // A numeric name without an index starts from no delegate, so a prototype cannot answer for
    // "1.5".
    return getAtomPropertyFromProtoChain(name, parsed.isNumeric ? nullptr : visibleDelegate(*this), traits());
}

template <class T>
void TypedVectorObject<T>::setAtomProperty(Atom name, Atom value) {
    const std::optional<uint32_t> index = parseIndexName(name).index;
    // Vectors take no properties besides their elements: both "foo" and "1.5" end here.
    if (!index) toplevel().throwReferenceError(ErrorId::kCannotCreateProperty, core().string(name), traits());
    setUintProperty(*index, value);
}

template <class T>
bool TypedVectorObject<T>::hasAtomProperty(Atom name) {
    const IndexName parsed = parseIndexName(name);
    return parsed.isNumeric ? parsed.index && *parsed.index < length() : ScriptObject::hasAtomProperty(name);
}

template <class T>
Atom TypedVectorObject<T>::nextName(int32_t index) {
    // Enumeration counts from 1, as 0 means the end. With a length of 2, the indexes 1 and 2 give
    // the names 0 and 1; index 0 wraps to 4294967295 and fails the comparison.
    return uint32_t(index) - 1 < length() ? Atom::fromSmallInt(index - 1) : Atom::nullString();
}

template <class T>
Atom TypedVectorObject<T>::nextValue(int32_t index) {
    return uint32_t(index) - 1 < length() ? getUintProperty(index - 1) : Atom::undefined();
}

// The members are defined in this file and not in the header, so each element type has to be
// instantiated here for other files to link.
template class TypedVectorObject<int32_t>;
template class TypedVectorObject<uint32_t>;
template class TypedVectorObject<double>;
template class TypedVectorObject<Atom>;

// --- The four kinds

IntVectorObject* IntVectorObject::make(const Toplevel& toplevel, uint32_t length) {
    return newVector<IntVectorObject>(toplevel.builtinClass(CoreClass::kIntVector), length);
}

UIntVectorObject* UIntVectorObject::make(const Toplevel& toplevel, uint32_t length) {
    return newVector<UIntVectorObject>(toplevel.builtinClass(CoreClass::kUintVector), length);
}

DoubleVectorObject* DoubleVectorObject::make(const Toplevel& toplevel, uint32_t length) {
    return newVector<DoubleVectorObject>(toplevel.builtinClass(CoreClass::kDoubleVector), length);
}

ObjectVectorObject* ObjectVectorObject::make(const Toplevel& toplevel, ClassClosure* type, uint32_t length) {
    // `of` would answer int with the class of int vectors, which the cast in newVector would then
    // misread; hence the precondition on `type`.
    return newVector<ObjectVectorObject>(toplevel.builtinClass<VectorClass>(CoreClass::kVector)->of(type),
                                         length);
}

ObjectVectorObject::ObjectVectorObject(VTable* vtable, ScriptObject* delegate, ClassClosure* elementType)
    : TypedVectorObject(vtable, delegate), type(elementType) {
    if (type) elementTraits_ = type->instanceTraits();
    // A Boolean element that was never stored reads as false instead of null.
    if (elementTraits_ == core().traits.boolean) blank_ = Atom::fromBool(false);
}

// --- Their classes

Atom TypedVectorClass::call(int32_t argc, Atom* argv) {
    // Whatever is not to be converted is left to the coercion, which passes it or tells why not.
    if (argc == 1 && argv[1].isNullOrUndefined()) {
        toplevel().throwTypeError(ErrorId::kCoercionFailed, core().formatAtom(argv[1]), instanceTraits());
    }
    // argv[0] is the receiver, so the single argument is argv[1]. A vector that already has this
    // type is not copied.
    if (argc != 1 || !argv[1].isObject() || core().istype(argv[1], instanceTraits())) {
        return ClassClosure::call(argc, argv);
    }
    ScriptObject* source = argv[1].object();
    ScriptObject* vector = newInstance();
    const uint32_t length = ArrayClass::getLengthProperty(source);
    for (uint32_t index = 0; index < length; ++index) {
        core().checkInterrupt();
        // The new vector starts empty, so each index equals its length and the write appends after
        // converting the element.
        vector->setUintProperty(index, source->getUintProperty(index));
    }
    return vector->atom();
}

ScriptObject* ObjectVectorClass::createInstance(VTable* ivtable, ScriptObject* prototype) {
    return newScriptObject<ObjectVectorObject>(ivtable, prototype, type.get());
}

VectorClass::VectorClass(VTable* vtable)
    : ClassClosure(vtable), instantiations_(gcNew<WeakValueHashtable>(gc(), 0)) {}

ScriptObject* VectorClass::createInstance(VTable*, ScriptObject*) {
    toplevel().throwTypeError(ErrorId::kNotConstructible);
}

Atom VectorClass::applyTypeArgs(int32_t argc, const Atom* types) {
    if (argc != 1)
        toplevel().throwTypeError(ErrorId::kTypeParameterCount, traits()->getQualifiedName(), 1, argc);
    auto* type = static_cast<ClassClosure*>(toplevel().coerce(types[0], core().traits.classType).object());
    // A null type and a class without an instance table both give the vector of any type.
    return of(type && type->ivtable() ? type : nullptr)->atom();
}

// By its type, so that the `int` of another security domain gives no vector of atoms.
ClassClosure* VectorClass::of(ClassClosure* type) {
    const BuiltinTraits& builtin = core().traits;
    if (!type) return toplevel().builtinClass(CoreClass::kObjectVector);
    if (type->instanceTraits() == builtin.intType) return toplevel().builtinClass(CoreClass::kIntVector);
    if (type->instanceTraits() == builtin.uintType) return toplevel().builtinClass(CoreClass::kUintVector);
    if (type->instanceTraits() == builtin.number) return toplevel().builtinClass(CoreClass::kDoubleVector);
    // While the class lives, applying the same type again gives the same object. Once it has been
    // collected the lookup yields no object, and a new one is made and entered.
    const Atom key = unkeptKey(type), known = instantiations_->get(key);
    if (known.isObject()) return static_cast<ClassClosure*>(known.object());
    ObjectVectorClass* made = instantiate(type);
    instantiations_->add(key, made->atom());
    return made;
}

ObjectVectorClass* VectorClass::instantiate(ClassClosure* type) {
    const ClassClosure* model = toplevel().builtinClass(CoreClass::kObjectVector);
    const auto tableLike = [this](const VTable* like, Traits* of, VTable* base) {
        of->resolveSignatures(&toplevel());
        VTable* table = VTable::make(of, base, like->scope, like->poolEnv, &toplevel());
        table->resolveSignatures();
        return table;
    };
    Traits* instances = Traits::vectorOf(core(), type->instanceTraits());
    String* className = core().internString(core().concatStrings({instances->name.get(), "$"}));
    Traits* statics = Traits::newInstantiatedClassTraits(className, instances->ns, model->traits());
    statics->itraits = instances;

    // The instance table has the model's as its base, so the new class inherits the methods of the
    // untyped vector.
    VTable* instanceTable = tableLike(model->ivtable(), instances, model->ivtable());
    instanceTable->init = model->ivtable()->init;
    VTable* classTable = tableLike(model->vtable, statics, model->vtable->base);
    classTable->ivtable = instanceTable;

    auto* made = newScriptObject<ObjectVectorClass>(classTable, model->delegate.get());
    made->type = type;
    // The prototype is the model's own object, so whatever a script adds to it shows in all
    // classes made here.
    made->setPrototype(model->prototype);
    // Methods such as `concat` and `filter` create their results through the factory of the
    // instance table, so it must be set before the class is handed out.
    instanceTable->factory = made;
    return made;
}

}  // namespace ork2
