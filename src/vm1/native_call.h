#pragma once

#include <cstdint>

#include "vm1/ork1_atom.h"

class Player;
class TimelineThread;

// One call of a native function. It answers in `result`, which starts as undefined.
struct Ork1NativeCall {
    Player& player;
    uint32_t method;       // which of the dispatcher's functions
    TimelineThread* clip;  // the caller's, or null
    uint32_t argumentCount;
    Ork1Atom* arguments;  // first argument first
    bool construct;       // `new`, or a call through super
    Ork1Atom thisValue;
    void* nativeData;  // of the function
    Ork1Atom result;

    Ork1Atom argument(uint32_t i) const { return i < argumentCount ? arguments[i] : Ork1Atom::undefined(); }
    Ork1Object* thisObject() const { return thisValue.isObject() ? thisValue.object() : nullptr; }
};

// A native class is a table of rows {method number, function} in its own source file.
struct Ork1NativeMethod {
    uint32_t method;
    void (*function)(Ork1NativeCall& call);
};
