// Where the machine's time goes, by opcode: each mark charges the time since the one before to that one's
// opcode. Work that is no instruction has the reserved opcodes of opcodes.def, and what the player does
// outside of scripts has opcode 0, which no report lists. The core has a profiler only while the
// configuration asks for one; nothing is compiled then.
#pragma once

#include <array>
#include <cstdint>

#include "memory/gc.h"
#include "memory/gc_observer.h"
#include "vm2/kob/opcodes.h"

namespace ork2 {

class PrintWriter;

class DynamicProfiler final : public GCWorkHook {
  public:
    // The collector's work is told apart unless the sampler is listening to it.
    void enter(const char* label) override;
    void leave() override { resume(interrupted_); }
    void tick() override {}

    void mark(Op op);
    void mark(Op op, uint64_t microseconds);
    Op current() const { return last_; }
    void resume(Op op);  // what has been interrupted goes on

    // Lists the opcodes by falling time, and forgets those that it lists.
    void report(PrintWriter& out);

  private:
    struct Tally {
        uint32_t count = 0;
        uint64_t time = 0;
    };

    void charge(Op next, uint64_t microseconds);
    uint64_t timeOf(Op op) const { return tallies_[static_cast<uint8_t>(op)].time; }
    void reportShares(PrintWriter& out, uint64_t total) const;
    void reportOpcodes(PrintWriter& out, uint64_t total);

    std::array<Tally, kOpcodeCount> tallies_;
    uint32_t totalCount_ = 0;
    Op last_{};
    Op interrupted_{};
    uint64_t lastTime_ = 0;
};

}  // namespace ork2
