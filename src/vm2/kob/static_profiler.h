// What the bytes of the loaded files are spent on. The core has this profiler only while the configuration
// asks for it.
#pragma once

#include <array>
#include <cstdint>

#include "vm2/kob/opcodes.h"

namespace ork2 {

class PrintWriter;

class StaticProfiler {
  public:
    // In the report's order.
    enum class Section : uint8_t {
        kPool,
        kInts,
        kUints,
        kDoubles,
        kStrings,
        kNamespaces,
        kNamespaceSets,
        kMultinames,
        kMethods,
        kInstances,
        kClasses,
        kScripts,
        kBodies,
        kCount
    };

    void countSection(Section section, uint32_t bytes) { sections_[static_cast<size_t>(section)] += bytes; }
    void countInstruction(Op op, uint32_t bytes);  // one that has been verified

    void report(PrintWriter& out) const;

  private:
    struct Tally {
        int64_t count = 0, bytes = 0;
    };

    std::array<int64_t, static_cast<size_t>(Section::kCount)> sections_ = {};
    std::array<Tally, kOpcodeCount> opcodes_;
    Tally total_;
};

}  // namespace ork2
