// The methods of Array that go through the elements and change none.

#include <algorithm>

#include "vm2/classes/arrays/array_methods.h"
#include "vm2/exec/toplevel.h"

namespace ork2::array_methods {

namespace {

// Calls visit(element, index) until it answers false; true when it never did.
template <class Visit>
bool whileElements(ScriptObject* object, Visit visit) {
    const uint32_t length = ArrayClass::getLengthProperty(object);
    for (uint32_t index = 0; index < length; ++index) {
        object->core().checkInterrupt();
        if (!visit(object->getUintProperty(index), index)) return false;
    }
    return true;
}

// Null and undefined are left empty.
template <class Append>
String* joinElements(ScriptObject* object, Text separator, Append append) {
    StringBuilder out(object->gc());
    whileElements(object, [&](Atom element, uint32_t index) {
        if (index) out.append(separator);
        if (!element.isNullOrUndefined()) append(out, element);
        return true;
    });
    return out.finish();
}

// False when there is nothing to call. A method has its own receiver, and is refused another.
bool isUsable(Callback callback) {
    if (callback.function && callback.function->isMethodClosure() && !callback.receiver.isNull()) {
        callback.function->toplevel().throwTypeError(ErrorId::kCallbackReceiver);
    }
    return callback.function;
}

// The index of the first atom that is strictly equal to the integer atom `wanted`, or their count. Runs in
// which there is neither that word nor a boxed number are passed over sixteen at a time.
size_t findInteger(Arguments atoms, Atom wanted) {
    constexpr size_t kRun = 16;
    for (size_t start = 0; start < atoms.size(); start += kRun) {
        const size_t end = std::min(start + kRun, atoms.size());
        if (end - start == kRun) {
            uint32_t candidates = 0;
            for (size_t i = 0; i < kRun; ++i) {
                const uint32_t word = atoms[start + i].word();
                candidates |= (word == wanted.word()) | ((word & Atom::kTagMask) == Atom::kDouble);
            }
            if (!candidates) continue;
        }
        for (size_t i = start; i < end; ++i) {
            if (atoms[i] == wanted || (atoms[i].isDouble() && atoms[i].doubleValue() == wanted.intValue()))
                return i;
        }
    }
    return atoms.size();
}

size_t find(OrkCore& core, Arguments atoms, Atom wanted) {
    if (wanted.isInt()) return findInteger(atoms, wanted);
    if (wanted.isObject() && !core.isXML(wanted)) return std::ranges::find(atoms, wanted) - atoms.begin();
    return std::ranges::find_if(atoms, [&](Atom atom) { return core.stricteq(atom, wanted); }) -
           atoms.begin();
}

uint32_t fromEndIfNegative(int32_t index, uint32_t length) {
    return index >= 0 ? index : uint32_t(std::max<int64_t>(int64_t{index} + length, 0));
}

}  // namespace

int32_t indexOf(ScriptObject* object, Atom wanted, int32_t from) {
    OrkCore& core = object->core();
    const uint32_t length = ArrayClass::getLengthProperty(object);
    uint32_t index = fromEndIfNegative(from, length);
    if (const ArrayObject* array = ArrayObject::from(core, object->atom())) {
        const Arguments dense = array->dense().first(std::min<size_t>(length, array->dense().size()));
        if (index < dense.size()) index += uint32_t(find(core, dense.subspan(index), wanted));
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
    for (uint32_t index = std::min(fromEndIfNegative(from, length) + 1, length); index--;) {
        core.checkInterrupt();
        if (core.stricteq(object->getUintProperty(index), wanted)) return int32_t(index);
    }
    return -1;
}

String* join(ScriptObject* object, Atom separator) {
    OrkCore& core = object->core();
    const Text between = separator.isUndefined() ? u"," : core.string(separator)->view();
    return joinElements(object, between, [&](StringBuilder& out, Atom element) {
        if (element.isNumber()) {
            out.appendNumber(element.numberValue());
        } else {
            out.append(core.string(element));
        }
    });
}

String* toLocaleString(ScriptObject* object) {
    OrkCore& core = object->core();
    return joinElements(object, u",", [&](StringBuilder& out, Atom element) {
        out.append(
            core.string(object->toplevel().callPublicProperty(core.names.toLocaleString, 0, &element)));
    });
}

// --- With a callback

Atom Callback::operator()(Atom element, uint32_t index, ScriptObject* object) const {
    Atom argv[] = {receiver, element, object->core().uintToAtom(index), object->atom()};
    return function->call(std::size(argv) - 1, argv);
}

bool every(ScriptObject* object, Callback callback) {
    return !isUsable(callback) || whileElements(object, [&](Atom element, uint32_t index) {
        return callback.accepts(element, index, object);
    });
}

bool some(ScriptObject* object, Callback callback) {
    return isUsable(callback) && !whileElements(object, [&](Atom element, uint32_t index) {
               return !callback.accepts(element, index, object);
           });
}

void forEach(ScriptObject* object, Callback callback) {
    if (!isUsable(callback)) return;
    whileElements(object, [&](Atom element, uint32_t index) {
        callback(element, index, object);
        return true;
    });
}

ArrayObject* filter(const Toplevel& toplevel, ScriptObject* object, Callback callback) {
    ArrayObject* result = ArrayObject::make(toplevel);
    if (!isUsable(callback)) return result;
    whileElements(object, [&](Atom element, uint32_t index) {
        if (callback.accepts(element, index, object)) result->push(element);
        return true;
    });
    return result;
}

ArrayObject* map(const Toplevel& toplevel, ScriptObject* object, Callback callback) {
    ArrayObject* result = ArrayObject::make(toplevel);
    if (!callback.function) return result;
    whileElements(object, [&](Atom element, uint32_t index) {
        result->push(callback(element, index, object));
        return true;
    });
    return result;
}

}  // namespace ork2::array_methods
