// Turns the bytes of a KOB file into a ConstantPool, and declares its classes and scripts in a Domain.
//
// The structure of the whole file is checked here, and the first fault is thrown as a VerifyError. Signatures
// and slot types are resolved when they are first needed, and code is left to the verifier.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace ork2 {

class ConstantPool;
class Domain;
class OrkCore;
class Toplevel;
struct NativeLibrary;

// With such a list, a definition marked [Version("x")] exists only if x is in it.
using AllowedVersions = std::optional<std::span<const std::string_view>>;

// Code from a movie. The bytes are copied.
ConstantPool* parseKobFile(Toplevel& toplevel, Domain* domain, std::span<const uint8_t> kob);

// One of the program's own libraries. Without a toplevel a fault ends the program.
ConstantPool* parseLibrary(OrkCore& core, Toplevel* toplevel, Domain* domain, const NativeLibrary& library,
                           AllowedVersions versions = {});

}  // namespace ork2
