// A class library that the program carries: KOB bytes, and the C++ code behind what they declare `native`.
//
// odc makes both from the library's .od3 files (tools/odc/README.md, "Libraries"), so the indexes always fit.
// Only the parser and the loaders need this header.
#pragma once

#include <cstdint>
#include <span>

#include "vm2/core/entry.h"

namespace ork2 {

class ClassClosure;
class ScriptObject;
class VTable;

// The C++ types of a class marked [Native]. Slots lie behind the given sizes.
struct NativeClass {
    ClassClosure* (*createClass)(VTable* classTable);
    ScriptObject* (*createInstance)(VTable* instanceTable, ScriptObject* prototype);
    uint32_t classSize;
    uint32_t instanceSize;
};

struct NativeLibrary {
    std::span<const uint8_t> kob;
    std::span<const Entry* const> methods;        // by method index; null for a method that has a body
    std::span<const NativeClass* const> classes;  // by class index; null for a class without [Native]
};

// The index of a class in the player's library. The header made from its .od3 file has it:
// PointNatives::kClass.
enum class ApiClass : uint16_t;

extern const NativeLibrary kCoreLibrary;  // src/vm2/classes/, all in one script

}  // namespace ork2
