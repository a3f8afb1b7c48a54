/*
 * Copies numbers between script arrays and floats, converting each element to a number on the way
 * in.
 */
#include "vm1/builtins/number_arrays.h"

#include "vm1/ork1_machine.h"

// An array of 2 fills 4 places as its two numbers, 0, 0; elements beyond the places are ignored.
// The length is read once, before conversions.
bool ork1ArrayToFloats(Ork1Machine& machine, Ork1Atom value, std::span<float> out) {
    Ork1Object* const array = value.isObject() ? value.plain().object() : nullptr;
    if (!array) return false;
    const int32_t length = array->getLength();
    for (int32_t i = 0; i < std::ssize(out); ++i) {
        Ork1Atom element = Ork1Atom::undefined();
        if (i < length) array->getElement(i, &element);
        out[i] = i < length ? float(machine.toNumber(element)) : 0;
    }
    return true;
}

Ork1Atom floatsToOrk1Array(Ork1Machine& machine, std::span<const float> values) {
    Ork1Object* const array = machine.newArray();
    if (!array) return Ork1Atom::undefined();
    for (float value : values) array->arrayPush(machine.number(value));
    return machine.objectAtom(array);
}
