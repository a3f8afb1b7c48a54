// Where each value of a method lies while its code is generated, and the layout of its machine frame.
//
// A value gets a temporary register when it is computed or needed, and keeps it until its last use. When none
// is free, the value that lives longest loses its own. It is stored for that only if it lies nowhere else:
// constants can be made again, and whatever was read from or put into a variable is there until that variable
// changes. No value lives across a label but those of a detour, and no temporary across a call.
//
// Inside an innermost loop its busiest variables also have registers of their own, which every "def" writes
// beside the home. So nothing is to be done when the loop is left, by whatever way.
//
//   rax rcx rdx, xmm14 xmm15      free for the code of any one record
//   rsi rdi r8-r11, xmm0-xmm6     temporaries
//   rbx r12-r15, xmm7-xmm13       variables of a loop; the doubles are loaded again after a call
#pragma once

#include <array>
#include <map>
#include <vector>

#include "foundation/machine_code/x64_assembler.h"
#include "vm2/jit/mir/loops.h"

namespace ork2 {
class PrintWriter;
}

namespace ork2::jit {

// General registers by their number, and behind them those for doubles.
using AnyReg = int8_t;
constexpr AnyReg kNoRegister = -1, kFirstXmm = 16, kRegisterCount = 32;

constexpr AnyReg anyReg(x64::Xmm reg) {
    return static_cast<AnyReg>(kFirstXmm + reg);
}
constexpr x64::Reg asGeneral(AnyReg reg) {
    return static_cast<x64::Reg>(reg);
}
constexpr x64::Xmm asXmm(AnyReg reg) {
    return static_cast<x64::Xmm>(reg - kFirstXmm);
}
constexpr x64::Width widthOf(Kind kind) {
    return kind == Kind::kWord ? x64::Width::k32 : x64::Width::k64;
}

inline constexpr std::array kLoopRegisters = {x64::kRbx, x64::kR12, x64::kR13, x64::kR14, x64::kR15};

// Places below rbp, handed out when they are first asked for.
class Frame {
  public:
    explicit Frame(const Mir& mir);

    int32_t allocate(uint32_t size);
    x64::Operand home(int64_t variable);
    int32_t offsetOf(FrameArea area) const { return areas_[static_cast<size_t>(area)]; }
    uint32_t size() const { return (used_ + 15) & ~15u; }

  private:
    uint32_t used_ = 0;
    std::array<int32_t, static_cast<size_t>(FrameArea::kCount)> areas_;
    std::vector<int32_t> homes_;
};

class Registers {
  public:
    struct Statistics {
        uint32_t spills = 0, steals = 0, reloads = 0;
        uint32_t timesFull = 0;  // counted only for a listing
    };

    Registers(const Mir& mir, const Liveness& liveness, Frame& frame, x64::Assembler& assembler,
              PrintWriter* listing);

    // --- For the record being generated. These may write code, so they come before any jump of that
    // record's.

    void begin(Ref record) { current_ = record; }
    void end();

    AnyReg inRegister(Ref input);     // not to be changed
    x64::Operand operand(Ref input);  // a register or memory; of a constant, not for a form with an immediate
    AnyReg forResult();               // none of the inputs'
    AnyReg forResultFrom(Ref input);  // holding that input's value; its own, if this is its last use
    AnyReg forResultAfterInputs();    // for one instruction that reads all it needs before it writes
    void arrivesIn(AnyReg reg);

    void use(int64_t variable);
    void def(int64_t variable, Ref value);

    // --- These change nothing here, so they serve code that may or may not run

    void copy(AnyReg to, Ref value);
    void move(AnyReg to, x64::Operand from, Kind kind);
    void store(x64::Operand to, AnyReg from, Kind kind);
    AnyReg temporaryOf(Ref value) const { return places_[value].reg; }
    void saveAroundColdCall();
    void restoreAfterColdCall();

    // --- Detours (mir.h)

    void saveForDetour(const Detour& detour);  // on the way into it
    void startDetour(const Detour& detour);
    void restoreFromDetour(const Detour& detour, Ref given);
    void endDetour();

    // --- Calls and blocks

    void saveBeforeCall();
    void forgetAfterCall();
    void startBlock();
    void enterLoop(const Loop* loop);  // or none
    void loadVariablesOf(const Loop& loop, bool onlyDoubles = false);

    const Statistics& statistics() const { return statistics_; }

  private:
    struct Place {
        AnyReg reg = kNoRegister;
        int32_t variable = -1;  // that holds it too
        int32_t spill = 0;      // from rbp
    };

    static uint32_t temporariesFor(Kind kind);
    template <class Visit>
    static void forEachPinned(const Loop& loop, Visit visit);
    bool livesOn(Ref value) const { return liveness_.lastUse(value) > current_; }
    bool liesElsewhere(Ref value) const;
    x64::Operand elsewhere(Ref value);
    void restore(AnyReg to, Ref value);
    AnyReg take(Kind kind);
    void hold(AnyReg reg, Ref value);
    void spill(Ref value, const char* why);
    int32_t newSpill();
    bool livesBeyond(Ref value, LabelId label) const { return liveness_.lastUse(value) > mir_.labels[label]; }
    void release(Ref value);
    void listActive(uint32_t set);
    void evictFromVariable(Ref value);
    x64::Operand saveSlot(AnyReg reg);

    const Mir& mir_;
    const Liveness& liveness_;
    Frame& frame_;
    x64::Assembler& as_;
    PrintWriter* const listing_;

    Ref current_ = 0;
    std::vector<Place> places_;
    std::vector<Ref> residents_;  // by variable: the value that counts on it
    std::array<Ref, kRegisterCount> holders_ = {};
    uint32_t locked_ = 0;  // in use by the current record
    std::vector<int32_t> freeSpills_;
    std::vector<Ref> living_;               // and some that have died since
    std::map<Ref, int32_t> keptForDetour_;  // from rbp
    std::vector<std::pair<Ref, Place>> afterDetour_;
    std::array<int32_t, kRegisterCount> saveSlots_ = {};
    const Loop* loop_ = nullptr;
    std::vector<AnyReg> pinned_;  // by variable
    Statistics statistics_;
};

}  // namespace ork2::jit
