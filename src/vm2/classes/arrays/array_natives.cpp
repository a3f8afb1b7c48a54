/*
 * Connects the natives of Array with ArrayObject and the functions in array_methods, adding little
 * but conversions and answers for odd receivers. The fixed methods get a real ArrayObject and work
 * on it directly or pass it on. Those with an underscore take whatever atom they are called on,
 * and except for _concat they test for an object themselves and have a fixed answer for anything
 * else. Where they take a variable number of arguments, these come in an ArrayObject, which
 * withArguments turns into a span of atoms for the length of the call.
 */
#include <algorithm>

#include "vm2/classes/arrays/array.natives.h"
#include "vm2/classes/arrays/array_methods.h"
#include "vm2/classes/heap_scratch.h"
#include "vm2/exec/native.h"

namespace ork2 {

namespace {

// Calls use(atoms) with the elements of an array of arguments, which is dense and has no other owner.
template <class Use>
auto withArguments(const ArrayObject& list, Use use) {
    OrkCore& core = list.core();
    // The list may keep its elements as bare doubles, of which no span of atoms can be taken, so
    // each is converted into scratch memory. That memory goes when this returns: `use` must not
    // keep the span.
    HeapScratch<Atom> atoms(core.gc, list.denseSize());
    // A scratch smaller than asked for means that there was no memory; going on would write past
    // it.
    if (atoms.size() < list.denseSize()) core.throwOutOfMemory();
    std::ranges::transform(list.dense(), atoms.begin(), [&](Value value) { return value.toAtom(core); });
    return use(array_methods::Arguments(atoms));
}

}  // namespace

void ArrayNatives::constructor(NativeCall& call, ArrayObject* self, Rest values) {
    constexpr double kMostMadeReady = 1 << 12;  // elements, for which there is room at once
    // A single number is a length, not an element: 3 gives a length of 3, but "3" gives one
    // element.
    if (values.size() == 1 && values[0].isNumber()) {
        const double length = values[0].numberValue();
        // No uint32_t equals a fraction, a negative number or NaN, so 1.5 and -1 are refused, as
        // is whatever is too large for the type.
        if (length != uint32_t(doubleToInt32(length))) {
            call.toplevel().throwRangeError(ErrorId::kArrayIndexNotInteger, length);
        }
        // A length of up to 4096 gets its room now; for a larger one nothing is reserved here.
        if (length <= kMostMadeReady) self->reserve(uint64_t(length));
        return self->setLength(uint32_t(length));
    }
    // Whatever self held goes first, so that the arguments become its whole content.
    self->setLength(0);
    self->push(values);
}

uint32_t ArrayNatives::get_length(NativeCall&, ArrayObject* self) {
    return self->length();
}

void ArrayNatives::set_length(NativeCall&, ArrayObject* self, uint32_t value) {
    self->setLength(value);
}

// --- The fixed methods

uint32_t ArrayNatives::push(NativeCall&, ArrayObject* self, Rest values) {
    self->push(values);
    return self->length();
}

Atom ArrayNatives::pop(NativeCall& call, ArrayObject* self) {
    // A number kept without a box has to become an atom to be returned.
    return self->pop().toAtom(call.core);
}

ArrayObject* ArrayNatives::reverse(NativeCall&, ArrayObject* self) {
    // Works in place, so the caller gets the same Array back and no copy.
    array_methods::reverse(self);
    return self;
}

ArrayObject* ArrayNatives::concat(NativeCall& call, ArrayObject* self, Rest others) {
    return array_methods::concat(call.toplevel(), self->atom(), others);
}

uint32_t ArrayNatives::unshift(NativeCall&, ArrayObject* self, Rest values) {
    return array_methods::unshift(self, values);
}

Atom ArrayNatives::shift(NativeCall&, ArrayObject* self) {
    return array_methods::shift(self);
}

ArrayObject* ArrayNatives::slice(NativeCall& call, ArrayObject* self, double start, double end) {
    return array_methods::slice(call.toplevel(), self, start, end);
}

ArrayObject* ArrayNatives::splice(NativeCall& call, ArrayObject* self, Rest args) {
    // Null comes back when there are no arguments at all.
    return array_methods::splice(call.toplevel(), self, args);
}

int32_t ArrayNatives::indexOf(NativeCall&, ArrayObject* self, Atom wanted, int32_t from) {
    return array_methods::indexOf(self, wanted, from);
}

int32_t ArrayNatives::lastIndexOf(NativeCall&, ArrayObject* self, Atom wanted, int32_t from) {
    return array_methods::lastIndexOf(self, wanted, from);
}

String* ArrayNatives::join(NativeCall&, ArrayObject* self, Atom separator) {
    return array_methods::join(self, separator);
}

bool ArrayNatives::every(NativeCall&, ArrayObject* self, ClassClosure* callback, Atom receiver) {
    // The braces make a Callback that lasts for this call; it finds out what the function runs
    // before the first element is read.
    return array_methods::every(self, {callback, receiver});
}

bool ArrayNatives::some(NativeCall&, ArrayObject* self, ClassClosure* callback, Atom receiver) {
    return array_methods::some(self, {callback, receiver});
}

void ArrayNatives::forEach(NativeCall&, ArrayObject* self, ClassClosure* callback, Atom receiver) {
    array_methods::forEach(self, {callback, receiver});
}

ArrayObject* ArrayNatives::filter(NativeCall& call, ArrayObject* self, ClassClosure* callback,
                                  Atom receiver) {
    return array_methods::filter(call.toplevel(), self, {callback, receiver});
}

ArrayObject* ArrayNatives::map(NativeCall& call, ArrayObject* self, ClassClosure* callback, Atom receiver) {
    return array_methods::map(call.toplevel(), self, {callback, receiver});
}

Atom ArrayNatives::sort(NativeCall& call, ArrayObject* self, Rest args) {
    return array_methods::sort(call.toplevel(), self, args);
}

Atom ArrayNatives::sortOn(NativeCall& call, ArrayObject* self, Atom names, Atom options) {
    return array_methods::sortOn(call.toplevel(), self, names, options);
}

// --- For the prototype's functions

Atom ArrayNatives::_reverse(NativeCall&, ArrayClass*, Atom o) {
    // Whatever came in is returned, an object with its elements reversed.
    if (o.isObject()) array_methods::reverse(o.object());
    return o;
}

ArrayObject* ArrayNatives::_concat(NativeCall& call, ArrayClass*, Atom o, ArrayObject* others) {
    // Needs no test of the receiver, because concat itself leaves out one that is no Array; the
    // arguments still make a new Array.
    return withArguments(*others,
                         [&](auto atoms) { return array_methods::concat(call.toplevel(), o, atoms); });
}

uint32_t ArrayNatives::_push(NativeCall&, ArrayClass*, Atom o, ArrayObject* values) {
    // Returns before the values are converted, with 0 as the length of a receiver that has none.
    if (!o.isObject()) return 0;
    return withArguments(*values, [&](auto atoms) { return array_methods::push(o.object(), atoms); });
}

Atom ArrayNatives::_pop(NativeCall&, ArrayClass*, Atom o) {
    // takeElement() gives the same for an object with a length of 0.
    return o.isObject() ? array_methods::pop(o.object()) : Atom::undefined();
}

uint32_t ArrayNatives::_unshift(NativeCall&, ArrayClass*, Atom o, ArrayObject* values) {
    if (!o.isObject()) return 0;
    return withArguments(*values, [&](auto atoms) { return array_methods::unshift(o.object(), atoms); });
}

Atom ArrayNatives::_shift(NativeCall&, ArrayClass*, Atom o) {
    return o.isObject() ? array_methods::shift(o.object()) : Atom::undefined();
}

ArrayObject* ArrayNatives::_slice(NativeCall& call, ArrayClass*, Atom o, double start, double end) {
    return o.isObject() ? array_methods::slice(call.toplevel(), o.object(), start, end) : nullptr;
}

ArrayObject* ArrayNatives::_splice(NativeCall& call, ArrayClass*, Atom o, ArrayObject* args) {
    if (!o.isObject()) return nullptr;
    return withArguments(
        *args, [&](auto atoms) { return array_methods::splice(call.toplevel(), o.object(), atoms); });
}

int32_t ArrayNatives::_indexOf(NativeCall&, ArrayClass*, Atom o, Atom wanted, int32_t from) {
    // The same answer as for a value that is not found.
    return o.isObject() ? array_methods::indexOf(o.object(), wanted, from) : -1;
}

int32_t ArrayNatives::_lastIndexOf(NativeCall&, ArrayClass*, Atom o, Atom wanted, int32_t from) {
    return o.isObject() ? array_methods::lastIndexOf(o.object(), wanted, from) : -1;
}

String* ArrayNatives::_join(NativeCall& call, ArrayClass*, Atom o, Atom separator) {
    return o.isObject() ? array_methods::join(o.object(), separator) : call.core.names.empty;
}

String* ArrayNatives::_toLocaleString(NativeCall& call, ArrayClass*, Atom o) {
    return o.isObject() ? array_methods::toLocaleString(o.object()) : call.core.names.empty;
}

bool ArrayNatives::_every(NativeCall&, ArrayClass*, Atom o, ClassClosure* callback, Atom receiver) {
    // Answers as for an object without elements: true here, and false in _some.
    return !o.isObject() || array_methods::every(o.object(), {callback, receiver});
}

bool ArrayNatives::_some(NativeCall&, ArrayClass*, Atom o, ClassClosure* callback, Atom receiver) {
    return o.isObject() && array_methods::some(o.object(), {callback, receiver});
}

void ArrayNatives::_forEach(NativeCall&, ArrayClass*, Atom o, ClassClosure* callback, Atom receiver) {
    if (o.isObject()) array_methods::forEach(o.object(), {callback, receiver});
}

ArrayObject* ArrayNatives::_filter(NativeCall& call, ArrayClass*, Atom o, ClassClosure* callback,
                                   Atom receiver) {
    // Any other receiver gives an empty Array, where _slice and _splice give null.
    return o.isObject() ? array_methods::filter(call.toplevel(), o.object(), {callback, receiver})
                        : ArrayObject::make(call.toplevel());
}

ArrayObject* ArrayNatives::_map(NativeCall& call, ArrayClass*, Atom o, ClassClosure* callback,
                                Atom receiver) {
    return o.isObject() ? array_methods::map(call.toplevel(), o.object(), {callback, receiver})
                        : ArrayObject::make(call.toplevel());
}

Atom ArrayNatives::_sort(NativeCall& call, ArrayClass*, Atom o, ArrayObject* args) {
    // Answered before args is unpacked, which takes memory and can throw.
    if (!o.isObject()) return Atom::undefined();
    return withArguments(*args,
                         [&](auto atoms) { return array_methods::sort(call.toplevel(), o.object(), atoms); });
}

Atom ArrayNatives::_sortOn(NativeCall& call, ArrayClass*, Atom o, Atom names, Atom options) {
    // names and options come singly, so there is no list to unpack as in _sort.
    return o.isObject() ? array_methods::sortOn(call.toplevel(), o.object(), names, options)
                        : Atom::undefined();
}

}  // namespace ork2
