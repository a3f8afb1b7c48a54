#pragma once

#include <span>

struct Ork1NativeClass;

// The movie whose frame defines the built-in classes; made from library.od2 by the build.
extern const unsigned char ork1Library[];
extern const unsigned ork1LibrarySize;

inline bool isLibraryCode(const unsigned char* at) {
    return at >= ork1Library && at < ork1Library + ork1LibrarySize;
}

constexpr unsigned kNativeMakers = 0;  // "ODnative" and its like, among the numbers of native classes

std::span<const Ork1NativeClass* const> nativeClasses();  // whose methods it binds; tests call them all
