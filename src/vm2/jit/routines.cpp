/*
 * Holds the functions that compiled code calls for what it does not do in line, and the table that
 * describes them to the code generator. Most are thin: they turn the words, longs, doubles and
 * Atoms of compiled code into what the late operations, Arrays and vectors take, and turn the
 * answer back. describe reads the kinds of parameters and result off each function's signature at
 * compile time, so the table follows the functions by itself. routineInputs then picks the inputs
 * of a record that go to its routine, and fitsRoutine compares their kinds with the table's.
 */
#include "vm2/jit/routines.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <type_traits>

#include "memory/gc_layout.h"
#include "memory/references.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/classes/arrays/vector.h"
#include "vm2/core/own_box.h"
#include "vm2/exec/call_recorder.h"
#include "vm2/exec/function_image.h"
#include "vm2/exec/late/calls.h"
#include "vm2/exec/late/properties.h"
#include "vm2/exec/late/texts.h"
#include "vm2/exec/line_observer.h"

namespace ork2::jit {

namespace {

// --- Entry, exit, hooks and errors

void attend(MethodEnv* env) {
    env->core->attend(env);
}

// The hook runs before attention is looked at, so what the hook itself raises is served before the
// method's body starts.
void enter(MethodEnv* env) {
    env->debugEnter(*env->core->callStack);
    if (env->core->attention) attend(env);
}

void exit(MethodEnv* env) {
    env->debugExit(*env->core->callStack);
}

bool openLog(CallRecorder* recorder) {
    return recorder->openLog();
}

void debugLine(MethodEnv* env) {
    announceLine(*env->core->callStack);
}

void throwValue(MethodEnv* env, Value value) {
    env->core->throwAtom(value.toAtom(*env->core));
}

void throwNullPointer(MethodEnv* env) {
    env->throwNullError(Atom::null());
}

void stackOverflow(MethodEnv* env) {
    env->core->stackOverflow(env);
}

// --- Conversions

Value coerce(MethodEnv* env, Value value, Traits* type) {
    return late::coerce(env, value, type);
}

// Null and undefined are caught before late::toString sees them: both become a null pointer and
// not a text.
String* coerceToText(MethodEnv* env, Value value) {
    return value.isNullOrUndefined() ? nullptr : late::toString(env, value);
}

// The first comparison also settles two nulls, so equals runs only with two strings that are
// there.
bool sameText(const String* a, const String* b) {
    return a == b || (a && b && a->equals(b));
}

// The parameter is not used but has to stay: describe counts it, and fitsRoutine compares that
// count with the record's inputs.
String* noText(Value) {
    return nullptr;
}

String* upperCaseOf(String* text) {
    return text->toUpperCase();
}

String* lowerCaseOf(String* text) {
    return text->toLowerCase();
}

// For a local that other blocks read only while it holds a number.
double numberIn(Value value) {
    return value.isNumber() ? value.asNumber() : 0;
}

// The argument has to lie within the range of int64_t, for C++ does not define the conversion of
// anything else, a NaN included.
int64_t realToLong(double whole) {
    return static_cast<int64_t>(whole);
}

String* nullText(MethodEnv* env) {
    return env->core->names.null;
}

Atom toAtom(MethodEnv* env, Value value) {
    return value.toAtom(*env->core);
}

ScriptObject* cast(MethodEnv* env, Value value, Traits* type) {
    return late::coerceSlowly(env, value, type).object();
}

ScriptObject* castAtom(MethodEnv* env, Atom value, Traits* type) {
    return cast(env, Value::of(value), type);
}

// --- Operators

double floorOf(double x) {
    return std::floor(x);
}

double ceilingOf(double x) {
    return std::ceil(x);
}

double sineOf(double x) {
    return std::sin(x);
}

double cosineOf(double x) {
    return std::cos(x);
}

// --- Slots, properties and elements

template <auto function, class... Rest>
auto ofAtom(MethodEnv* env, Atom object, Rest... rest) {
    // Makes a routine that gets its object as an Atom out of one that takes a Value. The wrapped
    // function is a template argument and not a parameter, so each instance is a plain function
    // whose address the table can hold.
    return function(env, Value::of(object), rest...);
}

template <class Field>
void storeField(Field* field, Atom value) {
    *field = value;
}

// A number goes to storeNumber together with its slot and does not pass through toAtom; anything
// else becomes an Atom first and is then assigned.
void storeValue(MethodEnv* env, AtomField* slot, Value value) {
    if (value.isNumber()) return storeNumber(*env->core, *slot, value.asNumber());
    *slot = value.toAtom(*env->core);
}

template <class T>
T getTyped(TypedVectorObject<T>* vector, int64_t index) {
    return vector->get(index);
}

template <class T>
void setTyped(TypedVectorObject<T>* vector, int64_t index, T element) {
    vector->set(index, element);
}

// Gives keys and elements of any machine kind the one form that the late operations take. What is
// neither Value, Atom nor double is taken for a whole number, so a pointer must not come here.
template <class T>
Value toValue(T from) {
    if constexpr (std::is_same_v<T, Value>) {
        return from;
    } else if constexpr (std::is_same_v<T, Atom>) {
        return Value::of(from);
    } else if constexpr (std::is_same_v<T, double>) {
        // The test for kNaNKey behind this has to come before the one for fits, or the key would
        // pass for the number -2^63. A type narrower than 64 bits can never equal it.
        return Value::loaded(from);
    } else if (from == kNaNKey) {
        return Value::fromBits(Value::kNaN);
    } else {
        // A whole number that does not fit becomes a double, which is exact up to 2^53 and may be
        // rounded beyond.
        return Value::fits(from) ? Value::integer(from) : Value::number(static_cast<double>(from));
    }
}

template <class Key, class Element>
Element getKeyed(MethodEnv* env, ScriptObject* object, Key key, PropertySite* site) {
    // The site goes along to the lookup, and Element only decides whether the result is handed
    // back as an Atom or as a Value.
    const Value element = late::getElement(env, Value::of(object), toValue(key), site);
    if constexpr (std::is_same_v<Element, Atom>) {
        return element.toAtom(*env->core);
    } else {
        return element;
    }
}

// By a number. Code takes the result for one of the elements' type; a name like "-1" may lead to anything.
template <class Key, class Element>
Element getFromVector(MethodEnv* env, ScriptObject* vector, Key key, PropertySite* site) {
    const Value element = late::getElement(env, Value::of(vector), toValue(key), site);
    if constexpr (std::is_same_v<Element, Atom>) {
        // A vector without an element type takes anything, so there the Value stays as it is.
        // Otherwise it is coerced here, since the code that gets the result does not look at its
        // type again.
        Traits* type = vector->traits()->element;
        return (type ? late::coerce(env, element, type) : element).toAtom(*env->core);
    } else if constexpr (std::is_same_v<Element, double>) {
        return late::toNumber(env, element);
    } else {
        // For a vector of uint the cast reads the bits of the int anew: -1 becomes 4294967295.
        return static_cast<Element>(late::toInt(env, element));
    }
}

template <class Key, class Element>
Element getOfAny(MethodEnv* env, Value object, Key key, PropertySite* site) {
    // The Value is returned without a conversion, so Element has to be a type that a Value turns
    // into by itself.
    return late::getElement(env, object, toValue(key), site);
}

template <class Key, class Element>
void setOfAny(MethodEnv* env, Value object, Key key, Element element, PropertySite* site) {
    late::setElement(env, object, toValue(key), element, site);
}

template <class Key, class Element>
Element getOfAtom(MethodEnv* env, Atom object, Key key, PropertySite* site) {
    return getOfAny<Key, Element>(env, Value::of(object), key, site);
}

template <class Key, class Element>
void setOfAtom(MethodEnv* env, Atom object, Key key, Element element, PropertySite* site) {
    setOfAny(env, Value::of(object), key, element, site);
}

template <class Key, class Element>
void setKeyed(MethodEnv* env, ScriptObject* object, Key key, Element element, PropertySite* site) {
    late::setElement(env, Value::of(object), toValue(key), toValue(element), site);
}

// Of a `for each`, for what is no element of an Array.
Value nextValueAt(MethodEnv* env, Value object, int64_t element) {
    // The operation counts positions from one: for element 0 it is asked for position 1.
    Value operands[] = {object, Value::integer(element + 1)};
    return late::nextValue(env, operands, nullptr, nullptr);
}

// Behind the last element, or of another object that the loop's register holds.
Value nextOfRest(MethodEnv* env, Value object, int64_t element) {
    // The marker is compared by its bits and must not get any further, because it is no Value that
    // a script could have.
    return object.bits() == kRestInLoop ? Value::undefined() : nextValueAt(env, object, element);
}

// Where only an Array's own element will do.
Value noElement(MethodEnv*, Value, Value, PropertySite*) {
    return Value::undefined();
}

// What is no index inside may be anything that an Array has.
Value getRestElement(MethodEnv* env, Value* first, Value key, uint32_t count, PropertySite* site) {
    // Makes a new Array of the count Values from first on at each call and looks the key up in
    // that, so "length" gives count. Compiled code keeps no such Array, hence the cost falls only
    // on keys that are no index inside.
    return late::getElement(env, Value::of(late::makeExtraArguments(env, first, count)), key, site);
}

// --- Calls

Value globalOf(const MethodEnv* function) {
    // The const matters: describe takes a first parameter for the environment only if it is
    // exactly a MethodEnv*. This one is therefore an ordinary input and need not be the method
    // that runs.
    return Value::of(function->scope->globalObject());
}

ScriptObject* newInstance(ClassClosure* classObject) {
    return classObject->newInstance();
}

ScriptObject* newPlain(const Toplevel* toplevel, const Shape* shape) {
    // Reaping comes first, while there is no new object yet that nothing refers to.
    GCLayout::reapIfDue(toplevel->gc());
    // Code in line stores the prototype into new objects without counting it, so its count has to
    // be out of use by then.
    stopCounting(*toplevel->objectPrototype());  // compiled code makes the next ones
    return newShapedObject(toplevel->objectTable, toplevel->objectPrototype(), *shape);
}

// The function knows the Shape; compiled code makes the next ones.
ScriptObject* newByFunction(const Toplevel*, ClassClosure* function, const Shape*) {
    ScriptObject* made = function->newInstance();
    stopCounting(*function->prototype);
    return made;
}

// Compiled code makes the next ones.
FunctionObject* newFunction(MethodInfo* function, MethodEnv* maker, const Value* scopes, uint32_t count) {
    FunctionObject* const made = late::makeFunction(function, maker, scopes, count);
    // The image is taken of a finished function, so makeFunction has to be done with it.
    FunctionImage::take(*made);
    return made;
}

// The maker stands second, so describe lists it as an ordinary word and not as the environment.
// The unused Traits keep their place because parameters and inputs are matched one by one.
ScriptObject* newActivation(const Traits*, MethodEnv* maker) {
    GCLayout::reapIfDue(maker->core->gc);
    return maker->newactivation();
}

// For a place that holds no earlier Value: start does not look at what was there. The offset
// counts bytes from the start of the object.
void startPlace(ScriptObject* object, Value value, uint32_t offset) {
    GCLayout::noteHolding(*object);
    fromWord<ValueField>(toWord(object) + offset)->start(value);
}

// Of an object that takes an earlier one's place, and still holds its values.
void replacePlace(ScriptObject* object, Value value, uint32_t offset) {
    GCLayout::noteHolding(*object);
    *fromWord<ValueField>(toWord(object) + offset) = value;
}

// The elements are there by number but not yet filled, and startElement has to give each of them
// its Value before they are read.
ArrayObject* newArray(const ClassClosure* type, uint32_t count) {
    return ArrayObject::makeOpen(type->toplevel(), count);
}

void startElement(ArrayObject* array, Value value, uint32_t index) {
    array->startElement(index, value);
}

// Takes all the elements from memory at once, so this Array is never open.
ArrayObject* newLongArray(MethodEnv* env, const Value* elements, uint32_t count) {
    return ArrayObject::makeOf(env->toplevel(), {elements, count});
}

uint32_t callUintGetter(ScriptObject* object, uint32_t dispId) {
    // The receiver lies in front of the arguments and is not counted among them, hence the 0 here
    // and the 1 in arrayPush, which passes two Values.
    Value receiver = Value::of(object);
    return late::enter(object->vtable->method(dispId), 0, &receiver).word();
}

// Of the class itself, while nobody hears of calls.
bool isPlainArray(const MethodEnv* env, const ArrayObject* array) {
    // A subclass may have a push, pop or shift of its own, and a hook has to hear of the call; in
    // both cases the method is called through the VTable instead.
    return array->traits() == env->core->traits.array && !env->core->hooks;
}

uint32_t arrayPush(MethodEnv* env, ArrayObject* array, Value value, uint32_t dispId) {
    // The comma makes sure of the order: the length is read after the append and so counts the new
    // element.
    if (isPlainArray(env, array)) return array->append(value), array->length();
    Value args[] = {Value::of(array), value};
    return late::enter(array->vtable->method(dispId), 1, args).word();
}

Value callArrayMethod(ArrayObject* array, uint32_t dispId) {
    Value receiver = Value::of(array);
    return late::enter(array->vtable->method(dispId), 0, &receiver);
}

Value arrayPop(MethodEnv* env, ArrayObject* array, uint32_t dispId) {
    return isPlainArray(env, array) ? array->pop() : callArrayMethod(array, dispId);
}

Value arrayShift(MethodEnv* env, ArrayObject* array, uint32_t dispId) {
    // isDense is asked in addition because shiftDense serves only Arrays without holes, while pop
    // needs no such test.
    const bool isPlain = isPlainArray(env, array) && array->isDense();
    return isPlain ? array->shiftDense() : callArrayMethod(array, dispId);
}

// Of a method that is looked for by its name.
Value callWithNone(MethodEnv* env, Value receiver, Site* site) {
    return late::callProperty(env, &receiver, nullptr, site);
}

Value callWithOne(MethodEnv* env, Value receiver, Value argument, Site* site) {
    // Receiver and argument lie side by side, as callProperty takes them.
    Value operands[] = {receiver, argument};
    return late::callProperty(env, operands, nullptr, site);
}

// --- The table

template <class T>
constexpr Kind kindOf() {
    // Tells in which kind of register a C++ type travels. Pointers count as words, and the
    // generator moves words and pointers with 32 bits, so what they point to has to lie below 4
    // GiB.
    if constexpr (std::is_void_v<T> || std::is_same_v<T, Result>) {
        return Kind::kNone;
    } else if constexpr (std::is_same_v<T, double>) {
        return Kind::kDouble;
    } else if constexpr (std::is_same_v<T, Value>) {
        return Kind::kValue;
    } else if constexpr (std::is_same_v<T, int64_t>) {
        return Kind::kLong;
    } else {
        static_assert(std::is_pointer_v<T> || sizeof(T) <= sizeof(uint32_t), "no register would hold it");
        return Kind::kWord;
    }
}

// The kNone at the end keeps the array from being empty where a function has no parameters;
// describe cuts it off.
template <class... P>
constexpr Kind kKinds[] = {kindOf<P>()..., Kind::kNone};

template <class R, class... P>
RoutineInfo describe(std::string_view name, R (*function)(P...), Effect effect) {
    constexpr int kWordRegisters = 6;
    // The six registers include the one for the environment. Doubles are left out of the count
    // since they have registers of their own.
    static_assert(((kindOf<P>() != Kind::kDouble) + ... + 0) <= kWordRegisters,
                  "nothing is passed on the stack");
    // The void* behind the parameters gives the tuple a first element even for a function that
    // takes nothing. For getKeyed with a Long key the kinds are word, word, Long, word, of which
    // the table shows the last three and sets takesEnv.
    constexpr bool takesEnv = std::is_same_v<std::tuple_element_t<0, std::tuple<P..., void*>>, MethodEnv*>;
    return {name,
            reinterpret_cast<const void*>(function),
            effect,
            kindOf<R>(),
            std::span(kKinds<P...>).subspan(takesEnv, sizeof...(P) - takesEnv),
            takesEnv,
            std::is_same_v<R, bool>};
}

}  // namespace

const RoutineInfo& routineInfo(Routine routine) {
    // A Routine is an index into this table. The empty entry stands for kNone, and the rest come
    // from the same two lists, in the same order, as the numbers in Routine and LateOp; the late
    // ones start at kFirstLate.
    static const RoutineInfo kRoutines[] = {
        {},
#define ROUTINE(Name, listingName, function, effect) describe(listingName, function, Effect::effect),
#include "vm2/jit/routines.def"
#define LATE(Name, function, listingName, usesScopes) describe(listingName, late::function, Effect::kCall),
#include "vm2/exec/late/operations.def"
    };
    return kRoutines[static_cast<size_t>(routine)];
}

std::span<const Ref> routineInputs(const MirInstruction& record) {
    const std::span<const Ref> all(record.in);
    const auto upTo = [&](size_t most) {
        // Stops at the first empty place, so inputs have to lie without gaps: of {5, 9, 0} with
        // most = 2 both are given, of {5, 0, 0} only the 5.
        return all.first(static_cast<size_t>(std::ranges::find(all.first(most), Ref{0}) - all.begin()));
    };
    switch (record.op) {
        case MirOp::kNullCheck:  // of a null pointer there is nothing to tell
            return upTo(record.routine == Routine::kNullPointer ? 0 : 1);
        case MirOp::kGetNamed:
            return upTo(1);
        case MirOp::kSetNamed:
        case MirOp::kInherits:
        case MirOp::kArrayPush:
        case MirOp::kArrayPop:
        case MirOp::kArrayShift:
        case MirOp::kTextUnit:
            return upTo(2);
        case MirOp::kGetElement:  // the count too where an Array is made of them
            return upTo(record.routine == Routine::kRestElement ? 3 : 2);
        case MirOp::kSetElement:
            return upTo(3);
        case MirOp::kIfEqual:
        case MirOp::kIfUnequal:
            // The first two are compared in line (Generator::guard). The routine gets the last
            // place or nothing: the comparison gives the length, 1 or 0.
            return all.last(record.in.back() != 0);
        default:
            return upTo(all.size());
    }
}

bool fitsRoutine(const Mir& mir, const MirInstruction& record) {
    const std::span<const Kind> parameters = routineInfo(record.routine).parameters;
    const std::span<const Ref> inputs = routineInputs(record);
    const auto kindOf = [&](Ref input) { return mir[input].kind; };
    // The one parameter more is filled from the record's number, which passArguments puts into a
    // general register; hence it may not be a double.
    const bool takesNumber = parameters.size() == inputs.size() + 1 && parameters.back() != Kind::kDouble;
    return (takesNumber || parameters.size() == inputs.size()) &&
           std::ranges::equal(inputs, parameters.first(inputs.size()), {}, kindOf);
}

}  // namespace ork2::jit
