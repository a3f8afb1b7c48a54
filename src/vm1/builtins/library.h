#pragma once

#include <initializer_list>
#include <span>

#include "vm1/object/ork1_atom.h"

class Ork1Machine;
class Ork1Object;
struct Ork1NativeClass;

// The movie whose frame defines the built-in classes; made from library.od2 by the build.
extern const unsigned char ork1Library[];
extern const unsigned ork1LibrarySize;

inline bool isLibraryCode(const unsigned char* at) {
    return at >= ork1Library && at < ork1Library + ork1LibrarySize;
}

// Among the numbers of native classes.
constexpr unsigned kNativeMakers = 0;     // "ODnative" and its like
constexpr unsigned kObjectNatives = 101;  // Object, Function, and the sending of messages to listeners

// Whoever calls the native by this name means it, and it is his own. Only while the library is installed.
void nameNative(Ork1Object& function, Ork1Atom name);

// What the running code has there, from its "_global" on: a class of the library, or what a movie has put in
// its place. Null: no object.
Ork1Object* globalClass(Ork1Machine& machine, std::initializer_list<const char*> path);

std::span<const Ork1NativeClass* const> nativeClasses();  // whose methods it binds; tests call them all
