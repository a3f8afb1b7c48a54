#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "vm1/object/ork1_atom.h"

class DisplayObject;
class Ork1Machine;
class Player;
class SecurityContext;
class Timeline;

// One call of a native function. It answers in `result`, which starts as undefined.
struct Ork1NativeCall {
    Player& player;
    uint32_t method;  // which of the dispatcher's functions
    Timeline* clip;   // the caller's, or null
    uint32_t argumentCount;
    Ork1Atom* arguments;  // first argument first
    bool construct;       // `new`, or a call through super
    Ork1Atom thisValue;
    GCFinalizable* nativeObject;  // what lies behind the function, or null
    Ork1Atom result;
    Ork1Atom name = {};  // by which it was called; undefined: as a value, perhaps by `around`
    const Ork1NativeCall* around = nullptr;  // the native that has called it, such as call() and apply()

    Ork1Atom argument(uint32_t i) const { return i < argumentCount ? arguments[i] : Ork1Atom::undefined(); }
    Ork1Machine& machine() const;
    // Who loads, connects, sends or gives rights away: the running code and the movie of `this`, together
    // (SecurityManager::everybody). Null: the player itself, which may do everything. `taker`: the object
    // that gets what comes, if it is another one. Its movie asks, too.
    SecurityContext* asker(const Ork1Object* taker = nullptr) const;
    bool isByPlayersOwn() const;  // a movie that belongs to the player, such as the settings panel, asks
    Ork1Object* thisObject();     // null: `this` is none, and the method does nothing
    // For natives that keep something behind an object. Null: it is none, or closed to the running code.
    Ork1Object* openThis();
    Ork1Object* constructed() { return construct ? openThis() : nullptr; }
    Ork1Object* openObject(Ork1Atom value) const;

    // Clips with their place on the stage; null: the value names none, or one that may not be reached.
    DisplayObject* thisClip();
    DisplayObject* clipNamedBy(Ork1Atom value);  // a clip, or a path as seen from the caller's clip
};

// The value as a text in the encoding of the movie whose code runs.
std::string bytesOf(Ork1Machine& machine, Ork1Atom value);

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
#define NATIVE_CLASS(name) extern const Ork1NativeClass name##Class;
#include "vm1/builtins/classes.def"
