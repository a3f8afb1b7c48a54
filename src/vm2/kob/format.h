// The numbers that mean something in a KOB file, for the machine and for the script tool.
#pragma once

#include <cstdint>

namespace ork2 {

constexpr uint16_t kKobMinorVersion = 16, kKobMajorVersion = 46;

// The kinds of namespaces, of multinames and of default values share one range.
enum class ConstantKind : uint8_t {
    kUndefined = 0x00,
    kUtf8 = 0x01,
    kInt = 0x03,
    kUint = 0x04,
    kPrivateNamespace = 0x05,
    kDouble = 0x06,
    kQName = 0x07,
    kNamespace = 0x08,
    kMultiname = 0x09,
    kFalse = 0x0A,
    kTrue = 0x0B,
    kNull = 0x0C,
    kQNameAttribute = 0x0D,
    kMultinameAttribute = 0x0E,
    kRuntimeQName = 0x0F,
    kRuntimeQNameAttribute = 0x10,
    kRuntimeQNameLate = 0x11,
    kRuntimeQNameLateAttribute = 0x12,
    kNamespaceSet = 0x15,
    kPackageNamespace = 0x16,
    kInternalNamespace = 0x17,
    kProtectedNamespace = 0x18,
    kExplicitNamespace = 0x19,
    kStaticProtectedNamespace = 0x1A,
    kMultinameLate = 0x1B,
    kMultinameLateAttribute = 0x1C,
    kTypeName = 0x1D,
};

// The low four bits of a trait's kind byte, and the high ones.
enum class TraitKind : uint8_t { kSlot = 0, kMethod = 1, kGetter = 2, kSetter = 3, kClass = 4, kConst = 6 };
constexpr uint8_t kTraitKindMask = 0x0F, kTraitFinal = 0x10, kTraitOverride = 0x20, kTraitHasMetadata = 0x40;

constexpr uint8_t kClassSealed = 0x01, kClassFinal = 0x02, kClassInterface = 0x04,
                  kClassHasProtectedNs = 0x08;

}  // namespace ork2
