// Turns the bytes of a KOB file into a ConstantPool, and declares its classes and scripts in a Domain.
//
// The structure of the whole file is checked here, and the first fault is thrown as a VerifyError. Signatures
// and slot types are resolved when they are first needed, and code is left to the verifier.
#pragma once

#include <cstdint>
#include <span>

#include "vm2/core/since.h"

namespace ork2 {

class ConstantPool;
class Domain;
class OrkCore;
class Toplevel;
struct NativeLibrary;

// Code from a movie. The bytes are copied.
ConstantPool* parseKobFile(Toplevel& toplevel, Domain* domain, std::span<const uint8_t> kob,
                           CodeOf of = CodeOf::kMovie);

// One of the program's own libraries. What it marks [Version("10")] is Since::kVersion10. Without a toplevel
// a fault ends the program.
ConstantPool* parseLibrary(OrkCore& core, Toplevel* toplevel, Domain* domain, const NativeLibrary& library);

}  // namespace ork2
