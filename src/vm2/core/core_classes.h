// What the machine and odc must agree on about the core library.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace ork2 {

// The index of a class in the core library.
enum class CoreClass : uint8_t {
#define CORE_CLASS(Name, package, name) k##Name,
#include "vm2/core/core_classes.def"
#undef CORE_CLASS
};

constexpr size_t kCoreClassCount = size_t(CoreClass::kQName) + 1;

// The namespace `core`. The fixed methods of the core classes lie there, so that scripts can still store
// functions of the same names on Array.prototype, and so that the children of an XML element do not hide
// them.
constexpr std::string_view kCoreNamespaceUri = "zindo.core";

}  // namespace ork2
