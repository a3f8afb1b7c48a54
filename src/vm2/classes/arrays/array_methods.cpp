/*
 * Changes and copies the elements of Arrays and of other objects with a length. An Array does the
 * work itself where it can, moving dense elements as a block. For the rest, replaceElements does
 * inserting and removing alike through single property reads and writes, with the length written
 * last. slice and splice copy through copyOf, which like concat takes what it can from the dense
 * part before it reads single properties.
 */
#include "vm2/classes/arrays/array_methods.h"

#include <algorithm>

#include "vm2/core/math_utils.h"
#include "vm2/exec/toplevel.h"

namespace ork2::array_methods {

namespace {

// An Array that has all its elements in the dense part, or null.
ArrayObject* asDense(ScriptObject* object) {
    ArrayObject* array = ArrayObject::from(object->core(), object->atom());
    return array && array->isDense() ? array : nullptr;
}

uint32_t checkedLength(OrkCore& core, uint64_t length) {
    // Lengths are added up in 64 bits, so one that would wrap around as a uint32_t is caught here.
    if (length > UINT32_MAX) core.throwOutOfMemory();
    return uint32_t(length);
}

// Holes become what reading them gives.
void appendElements(ArrayObject* result, ScriptObject* source, uint32_t start, uint32_t end) {
    OrkCore& core = source->core();
    if (end - start > AtomArray::kMaxCount) core.throwOutOfMemory();
    if (const ArrayObject* array = ArrayObject::from(core, source->atom());
        array && start < array->denseSize()) {
        // With 3 dense elements and a range of 0 to 5, the first 3 are copied as a block and start
        // moves on to 3, so the loop reads just 3 and 4.
        const uint32_t denseEnd = std::min(end, array->denseSize());
        result->appendDense(*array, start, denseEnd - start);
        start = denseEnd;
    }
    for (; start < end; ++start) {
        core.checkInterrupt();
        result->push(source->getUintProperty(start));
    }
}

ArrayObject* copyOf(const Toplevel& toplevel, ScriptObject* source, uint32_t start, uint32_t end) {
    // Also takes a range that ends before it starts, for which end - start would wrap around.
    if (start >= end) return ArrayObject::make(toplevel);
    const ArrayObject* array = ArrayObject::from(source->core(), source->atom());
    if (array && end <= array->denseSize())
        return ArrayObject::makeOf(toplevel, array->dense().subspan(start, end - start));
    ArrayObject* result = ArrayObject::make(toplevel);
    appendElements(result, source, start, end);
    return result;
}

// Puts `values` in the place of `deleteCount` elements, one element at a time. Answers the new length.
uint32_t replaceElements(ScriptObject* object, uint32_t length, uint32_t start, uint32_t deleteCount,
                         Arguments values) {
    OrkCore& core = object->core();
    const uint32_t newLength = checkedLength(core, uint64_t{length} - deleteCount + values.size());
    const uint32_t behind = length - start - deleteCount;
    for (uint32_t moved = 0; moved < behind; ++moved) {
        core.checkInterrupt();
        // Elements that move down go first to last, those that move up last to first, so that none
        // is overwritten before it is read. Removing 2 at 1 from a length of 5 moves 3 to 1, then
        // 4 to 2; inserting 1 at 1 into a length of 3 moves 2 to 3, then 1 to 2.
        const uint32_t fromEnd = newLength < length ? behind - moved : moved + 1;
        object->setUintProperty(newLength - fromEnd, object->getUintProperty(length - fromEnd));
    }
    for (uint32_t index = length; index > newLength; --index) {
        core.checkInterrupt();
        object->delUintProperty(index - 1);
    }
    // Waits until the old elements have moved, as some may have stood in these places.
    for (const Atom value : values) object->setUintProperty(start++, value);
    ArrayClass::setLengthProperty(object, newLength);
    return newLength;
}

// Of an object that is no dense Array.
Atom takeElement(ScriptObject* object, uint32_t length, uint32_t index) {
    // With a length of 0, pop passes an index that has wrapped around; it is not used then, and
    // only the length gets written.
    const Atom value = length ? object->getUintProperty(index) : Atom::undefined();
    replaceElements(object, length, length ? index : 0, length ? 1 : 0, {});
    return value;
}

}  // namespace

uint32_t clampIndex(double index, uint32_t length) {
    // With a length of 5, -2 becomes 3, -9 becomes 0 and 7 becomes 5. NaN fails both comparisons
    // and gives 0.
    if (index < 0) index += length;
    return index > 0 ? uint32_t(std::min<double>(index, length)) : 0;
}

SpliceRequest::SpliceRequest(OrkCore& core, Arguments arguments)
    : inserted(arguments.subspan(std::min<size_t>(arguments.size(), 2))),
      start_(MathUtils::toInt(core.number(arguments[0]))),
      deleteCount_(arguments.size() > 1 ? MathUtils::toInt(core.number(arguments[1])) : makeInfinity()) {}

uint32_t SpliceRequest::deleteCount(uint32_t length) const {
    // Limited so that start plus this stays within the length. An omitted count is infinite and
    // takes everything from start on: 2 elements for a start of 3 in a length of 5.
    return uint32_t(std::clamp<double>(deleteCount_, 0, length - start(length)));
}

uint32_t push(ScriptObject* object, Arguments values) {
    if (ArrayObject* array = ArrayObject::from(object->core(), object->atom())) {
        array->push(values);
        return array->length();
    }
    const uint32_t length = ArrayClass::getLengthProperty(object);
    return replaceElements(object, length, length, 0, values);
}

uint32_t unshift(ScriptObject* object, Arguments values) {
    if (ArrayObject* array = asDense(object)) {
        array->spliceDense(0, 0, values);
        return array->length();
    }
    const uint32_t length = ArrayClass::getLengthProperty(object);
    // Without values, each element would only be written back onto itself.
    return values.empty() ? length : replaceElements(object, length, 0, 0, values);
}

Atom pop(ScriptObject* object) {
    if (ArrayObject* array = ArrayObject::from(object->core(), object->atom()))
        return array->pop().toAtom(array->core());
    const uint32_t length = ArrayClass::getLengthProperty(object);
    return takeElement(object, length, length - 1);
}

Atom shift(ScriptObject* object) {
    if (ArrayObject* array = asDense(object)) return array->shiftDense().toAtom(array->core());
    return takeElement(object, ArrayClass::getLengthProperty(object), 0);
}

void reverse(ScriptObject* object) {
    if (ArrayObject* array = asDense(object)) return array->reverseDense();
    const uint32_t length = ArrayClass::getLengthProperty(object);
    // The middle one of an odd length stays: 5 elements swap 0 with 4 and 1 with 3.
    for (uint32_t low = 0; low < length / 2; ++low) {
        object->core().checkInterrupt();
        const uint32_t high = length - 1 - low;
        const Atom first = object->getUintProperty(low), last = object->getUintProperty(high);
        object->setUintProperty(low, last);
        object->setUintProperty(high, first);
    }
}

// A receiver that is no Array contributes nothing.
ArrayObject* concat(const Toplevel& toplevel, Atom first, Arguments others) {
    OrkCore& core = toplevel.core();
    ArrayObject* head = ArrayObject::from(core, first);
    uint64_t present = head ? head->denseSize() : 0;
    for (const Atom value : others) {
        const ArrayObject* array = ArrayObject::from(core, value);
        // What lies outside the dense parts is not counted, so this is room to start with and no
        // final size.
        present += array ? array->denseSize() : 1;
    }

    ArrayObject* result = ArrayObject::makeFor(toplevel, present);
    result->reserve(present);
    if (head) appendElements(result, head, 0, head->length());
    for (const Atom value : others) {
        // Arrays are opened one level deep; an Array inside one stays an element.
        if (ArrayObject* array = ArrayObject::from(core, value)) {
            appendElements(result, array, 0, array->length());
        } else {
            result->push(value);
        }
    }
    return result;
}

ArrayObject* slice(const Toplevel& toplevel, ScriptObject* object, double start, double end) {
    const uint32_t length = ArrayClass::getLengthProperty(object);
    return copyOf(toplevel, object, clampIndex(start, length), clampIndex(end, length));
}

ArrayObject* splice(const Toplevel& toplevel, ScriptObject* object, Arguments arguments) {
    if (arguments.empty()) return nullptr;
    const SpliceRequest request(toplevel.core(), arguments);
    const uint32_t length = ArrayClass::getLengthProperty(object);
    const uint32_t start = request.start(length), deleteCount = request.deleteCount(length);
    // Has to be copied before the elements are moved or overwritten.
    ArrayObject* removed = copyOf(toplevel, object, start, start + deleteCount);
    // A subclass may tell another length.
    if (ArrayObject* array = asDense(object); array && array->length() == length) {
        array->spliceDense(start, deleteCount, request.inserted);
    } else {
        replaceElements(object, length, start, deleteCount, request.inserted);
    }
    return removed;
}

}  // namespace ork2::array_methods
