#pragma once

#include <cstdint>
#include <span>

#include "vm1/object/ork1_atom.h"

class DisplayObject;
class Ork1Machine;
class Player;
class SecurityContext;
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
    Ork1Machine& machine() const;
    // Who asks? The code that has called the function; together with the function's movie if that is of
    // another site (SecurityManager::contextForWork). Null: the player itself, which may do everything.
    SecurityContext* asker() const;
    bool isByPlayersOwn() const;  // a movie that belongs to the player, such as the settings panel, asks
    Ork1Object* thisObject();     // null: `this` is none, and the method does nothing

    // Clips with their place on the stage; null: the value names none, or one that may not be reached.
    DisplayObject* thisClip();
    DisplayObject* clipNamedBy(Ork1Atom value);  // a clip, or a path as seen from the caller's clip
};

// A native class: its number, by which the class library binds it, and its methods. Each has a source file of
// its own; a large one has several, each with its part of the methods.
struct Ork1NativeMethod {
    uint32_t method;
    void (*function)(Ork1NativeCall& call);
};
struct Ork1NativeClass {
    uint32_t number;
    std::span<const Ork1NativeMethod> methods;
    void (*otherwise)(Ork1NativeCall& call) = nullptr;  // for numbers without a row; null: nothing happens
};
