// The methods of Array that go through the elements and change none.

#include <algorithm>

#include "vm2/classes/arrays/array_methods.h"
#include "vm2/exec/late/properties.h"
#include "vm2/exec/toplevel.h"

namespace ork2::array_methods {

namespace {

constexpr Value kYes = Value::boolean(true);

// Calls visit(element, index) until it answers false; true when it never did.
template <class Visit>
bool whileElements(ScriptObject* object, Visit visit) {
    OrkCore& core = object->core();
    // Only an Array proper takes the short cut; a subclass has other traits and is read through
    // late::getByIndex throughout.
    const auto* const array =
        object->traits() == core.traits.array ? static_cast<ArrayObject*>(object) : nullptr;
    // Asked just once, while denseSize() is asked again for each element, as visit may run a
    // script that changes the Array. Of 5 elements cut down to 2 on the way, indexes 2 to 4 are
    // still visited, through the slower read.
    const uint32_t length = ArrayClass::getLengthProperty(object);
    for (uint32_t index = 0; index < length; ++index) {
        core.checkInterrupt();
        const bool isDense = array && index < array->denseSize();
        const Value element = isDense ? array->dense()[index] : late::getByIndex(core, *object, index);
        if (!visit(element, index)) return false;
    }
    return true;
}

// Null and undefined are left empty.
template <class Append>
String* joinElements(ScriptObject* object, Text separator, Append append) {
    StringBuilder out(object->gc());
    whileElements(object, [&](Value element, uint32_t index) {
        // Comes before each element but the first, even an empty one: 1, null and 3 joined with a
        // comma give "1,,3".
        if (index) out.append(separator);
        if (!element.isNullOrUndefined()) append(out, element);
        return true;
    });
    return out.finish();
}

// Calls visit(answer, element) with what the callback says to each element, until it answers false.
template <class Visit>
bool whileCalls(ScriptObject* object, const Callback& callback, Visit visit) {
    // visit gets the element as it was read, even if the callback has put another in its place
    // since.
    return whileElements(object, [&](Value element, uint32_t index) {
        return visit(callback(element, index, object), element);
    });
}

// The index of the first Value with one of the two forms, or their count.
size_t findEither(std::span<const Value> values, Value one, Value other) {
    return std::ranges::find_if(values, [&](Value value) { return value == one || value == other; }) -
           values.begin();
}

size_t findText(std::span<const Value> values, const String& text) {
    const auto isText = [&](Value value) {
        return value.isString() && value.string()->length() == text.length() && value.string()->equals(&text);
    };
    return std::ranges::find_if(values, isText) - values.begin();
}

// The place of the first value that is strictly equal; the length when there is none.
size_t find(OrkCore& core, std::span<const Value> values, Atom wanted) {
    const Value value = Value::of(wanted);
    // An equal number may be kept as an integer or as a double, so both forms are looked for and
    // no element needs converting. Zero is left to the last search, since 0 and -0 are equal yet
    // differ as doubles.
    if (value.isNumber() && value.asNumber() != 0) {
        const double number = value.asNumber();
        // Beyond the limit 0 stands for no whole number, which works because number itself is not
        // 0 here. So 3 is looked for in both forms, but 2.5 only as a double.
        const int64_t whole = std::abs(number) < Value::kIntegerLimit ? int64_t(number) : 0;
        const Value asDouble = Value::number(number);
        // NaN equals nothing, itself included.
        if (isNaN(number)) return values.size();
        return findEither(values, asDouble, double(whole) == number ? Value::integer(whole) : asDouble);
    }
    // Other objects are equal only when they are the same one; XML is left to core.stricteq below.
    if (value.isObject() && !core.isXML(wanted)) return findEither(values, value, value);
    if (value.isString()) return findText(values, *value.string());
    return std::ranges::find_if(values,
                                [&](Value each) {
                                    return each.isNumber() ? value.isNumber() && each.asNumber() == 0
                                                           : core.stricteq(each.atom(), wanted);
                                }) -
           values.begin();
}

uint32_t fromEndIfNegative(int32_t index, uint32_t length) {
    // Adds in 64 bits, as the length may not fit an int32_t. With a length of 5, -2 gives 3 and -9
    // gives 0, but 7 stays 7 for the callers to limit.
    return index >= 0 ? index : uint32_t(std::max<int64_t>(int64_t{index} + length, 0));
}

}  // namespace

int32_t indexOf(ScriptObject* object, Atom wanted, int32_t from) {
    OrkCore& core = object->core();
    const uint32_t length = ArrayClass::getLengthProperty(object);
    uint32_t index = fromEndIfNegative(from, length);
    if (ArrayObject* array = ArrayObject::from(core, object->atom())) {
        const uint32_t end = std::min(length, array->denseSize());
        // Without a match find() returns the size of the span, which puts index at end, where the
        // loop goes on: with 3 of 5 elements dense and a start of 1, that is 1 + 2 = 3. A match is
        // confirmed by the loop's first comparison.
        if (index < end) index += uint32_t(find(core, array->dense().subspan(index, end - index), wanted));
    }
    for (; index < length; ++index) {
        core.checkInterrupt();
        if (core.stricteq(object->getUintProperty(index), wanted)) return int32_t(index);
    }
    return -1;
}

int32_t lastIndexOf(ScriptObject* object, Atom wanted, int32_t from) {
    OrkCore& core = object->core();
    const uint32_t length = ArrayClass::getLengthProperty(object);
    // Begins one above the first index to look at, because the condition takes one off after its
    // test, which ends the loop once 0 has been looked at. A from of 7 in a length of 5 begins at
    // 4.
    for (uint32_t index = std::min(fromEndIfNegative(from, length) + 1, length); index--;) {
        core.checkInterrupt();
        if (core.stricteq(object->getUintProperty(index), wanted)) return int32_t(index);
    }
    return -1;
}

String* join(ScriptObject* object, Atom separator) {
    OrkCore& core = object->core();
    const Text between = separator.isUndefined() ? u"," : core.string(separator)->view();
    return joinElements(object, between, [&](StringBuilder& out, Value element) {
        // A number goes straight into the text, without an atom of its own.
        if (element.isNumber()) {
            out.appendNumber(element.asNumber());
        } else {
            out.append(core.string(element.atom()));
        }
    });
}

String* toLocaleString(ScriptObject* object) {
    OrkCore& core = object->core();
    return joinElements(object, u",", [&](StringBuilder& out, Value element) {
        Atom receiver = element.toAtom(core);
        out.append(
            core.string(object->toplevel().callPublicProperty(core.names.toLocaleString, 0, &receiver)));
    });
}

// --- With a callback

Callback::Callback(ScriptObject* function, Atom receiver)
    : function_(function),
      callee_(function ? function->functionEnv() : nullptr),
      receiver_(
          Value::of(callee_ && receiver.isNullOrUndefined() ? callee_->scope->globalObject() : receiver)) {}

bool Callback::isUsable() const {
    // A number is a receiver too; of the rest, only null counts as none.
    const bool hasReceiver = receiver_.isNumber() || !receiver_.atom().isNull();
    if (function_ && function_->isMethodClosure() && hasReceiver)
        function_->toplevel().throwTypeError(ErrorId::kCallbackReceiver);
    return function_;
}

bool every(ScriptObject* object, const Callback& callback) {
    // Without a function the answer is the same as without elements: true here, and false in
    // some().
    return !callback.isUsable() ||
           whileCalls(object, callback, [](Value answer, Value) { return answer == kYes; });
}

bool some(ScriptObject* object, const Callback& callback) {
    // whileCalls() goes on while the answer is not true and returns false as soon as one is, hence
    // the negation.
    return callback.isUsable() &&
           !whileCalls(object, callback, [](Value answer, Value) { return answer != kYes; });
}

void forEach(ScriptObject* object, const Callback& callback) {
    if (callback.isUsable()) whileCalls(object, callback, [](Value, Value) { return true; });
}

ArrayObject* filter(const Toplevel& toplevel, ScriptObject* object, const Callback& callback) {
    ArrayObject* result = ArrayObject::make(toplevel);
    if (!callback.isUsable()) return result;
    whileCalls(object, callback, [&](Value answer, Value element) {
        if (answer == kYes) result->append(element);
        return true;
    });
    return result;
}

ArrayObject* map(const Toplevel& toplevel, ScriptObject* object, const Callback& callback) {
    ArrayObject* result = ArrayObject::make(toplevel);
    // Only a null function ends it here; isUsable(), which can throw, is not asked.
    if (callback.isNull()) return result;
    whileCalls(object, callback, [&](Value answer, Value) {
        result->append(answer);
        return true;
    });
    return result;
}

}  // namespace ork2::array_methods
