#pragma once

#include <span>

#include "vm1/object/ork1_atom.h"

class Ork1Object;
struct Ork1NativeClass;

// The movie whose frame defines the built-in classes; made from library.od2 by the build.
extern const unsigned char ork1Library[];
extern const unsigned ork1LibrarySize;

inline bool isLibraryCode(const unsigned char* at) {
    return at >= ork1Library && at < ork1Library + ork1LibrarySize;
}

// Among the numbers of native classes.
constexpr unsigned kNativeMakers = 0;       // "ODnative" and its like
constexpr unsigned kObjectNatives = 101;    // Object, Function, and the sending of messages to listeners
constexpr unsigned kBroadcastMessage = 12;  // among these

// By this name movies of other sites may hand the native their own objects (Ork1NativeCall::isNamed). Those
// of a NAMELESS_CLASS have none: a guest may have put them in its caller's way.
void nameNative(Ork1Object& function, Ork1Atom name);

std::span<const Ork1NativeClass* const> nativeClasses();  // whose methods it binds; tests call them all
