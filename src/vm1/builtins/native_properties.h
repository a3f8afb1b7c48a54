#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>

#include "vm1/builtins/native_call.h"

// For native classes with many properties: one table row for each. Its getter and setter have method numbers
// that follow each other, in the order of the rows.

template <class Owner>
struct NativeProperty {
    const char* name;
    Ork1Atom (*get)(Ork1Machine& machine, Owner& owner);
    void (*set)(Ork1Machine& machine, Owner& owner, Ork1Atom value) = nullptr;  // null: it is read-only
};

// Runs the accessor that the call means. True: that was a setter, and it had a value.
template <class Owner>
bool accessProperty(Ork1NativeCall& call, std::span<const NativeProperty<Owner>> properties,
                    uint32_t firstMethod, Owner& owner) {
    const NativeProperty<Owner>& property = properties[(call.method - firstMethod) / 2];
    if ((call.method - firstMethod) % 2 == 0) {
        call.result = property.get(call.machine(), owner);
        return false;
    }
    if (!property.set || !call.argumentCount) return false;
    property.set(call.machine(), owner, call.arguments[0]);
    return true;
}

template <size_t propertyCount>
constexpr auto accessorMethods(uint32_t firstMethod, void (*access)(Ork1NativeCall& call)) {
    std::array<Ork1NativeMethod, 2 * propertyCount> methods{};
    for (Ork1NativeMethod& row : methods) row = {firstMethod++, access};
    return methods;
}

// As Ork1Object::addNativeAccessors() takes them.
template <class Owner>
std::string propertyNames(std::span<const NativeProperty<Owner>> properties) {
    std::string names;
    for (const auto& property : properties) names.append(property.name).push_back('\0');
    return names;
}
