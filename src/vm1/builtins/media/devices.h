#pragma once

#include <span>

#include "vm1/builtins/native_call.h"

// What the natives of cameras and microphones share.

double numberArgument(Ork1NativeCall& call, uint32_t i);    // finite; 0 for what is no such number
int32_t integerArgument(Ork1NativeCall& call, uint32_t i);  // the nearest one

// The read-only properties of a class, which appear with its first object. Their methods follow each other.
void addDeviceProperties(Ork1Object& object, uint32_t nativeClass, uint32_t firstMethod,
                         std::span<const char* const> names);

// Answers with the names of `count` devices.
void returnDeviceNames(Ork1NativeCall& call, size_t count, Ork1Atom (*nameOf)(Ork1NativeCall&, size_t index));
