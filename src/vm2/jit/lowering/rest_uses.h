// Does a method only read its `...rest` or `arguments`? Then these never need to become an Array.
#pragma once

#include <cstdint>
#include <optional>
#include <set>

namespace ork2 {
class BytecodeMethod;
class Multiname;
}  // namespace ork2

namespace ork2::jit {

struct RestUses {
    std::set<uint32_t> loops;  // the registers in which loops over it keep it
    std::optional<uint32_t>
        escape;  // the offset of the one getlocal, the last, for which it has to be an Array
};

// None when it has to be one from the start.
std::optional<RestUses> findRestUses(const BytecodeMethod& method);

// That of a Function, by its name alone.
bool isApply(const Multiname& name);

}  // namespace ork2::jit
