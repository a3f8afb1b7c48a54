// MIR, the intermediate code between the verifier's walk and machine code.
//
// A method is a flat list of records in program order. An input is the index of the earlier record that
// computes it, so the list is also the graph of values. No value lives across a label: what must, is put into
// a variable ("def") and read again ("use"). A variable is a slot of the verifier's frame and has a fixed
// home in the machine frame, which is always up to date; so an exception handler can be entered from
// anywhere. A conditional jump does not end the life of values.
#pragma once

#include <map>
#include <vector>

#include "vm2/jit/mir/instruction.h"

namespace ork2 {
class CallRecorder;
}

namespace ork2::jit {

// A block aside that a stretch of code can leave to and that comes back behind it. What was computed before
// `start` is at hand in it, and again behind `done`; there also `result`, the "both".
struct Detour {
    Ref start;
    LabelId call, done;
    Ref result;  // or 0
};

// What a maker knows of its last object (remaking.h).
struct LastMade {
    uint32_t variable;                // for its address. It begins as 0
    std::map<int64_t, MirOp> stored;  // by place: how the code fills it before it reads it
};

// An object of the method's own scope chain that the prologue puts into a variable.
struct KeptScope {
    uint32_t variable;
    uint32_t chainsOut;  // from the method's to the one that has it
    uint32_t offset;
};

struct Mir {
    std::vector<MirInstruction> records;       // the first is a placeholder
    std::vector<Ref> labels;                   // the "bb" of each
    std::vector<std::vector<LabelId>> tables;  // of "jmpt"
    std::vector<LabelId> handlers;             // in the order of the method's table
    std::vector<Detour> detours;               // in order; they do not overlap
    CallRecorder* recorder = nullptr;          // who gets a record of each call, or null
    uint32_t variableCount = 0;
    uint32_t envVariable = 0;     // its home is the call-stack node's field
    uint32_t thrownVariable = 0;  // where a handler finds its exception
    std::vector<KeptScope> keptScopes;
    std::vector<LastMade> lastMade;
    std::array<uint32_t, static_cast<size_t>(FrameArea::kCount)> areaSizes = {};

    const MirInstruction& operator[](Ref ref) const { return records[ref]; }
    Ref end() const { return static_cast<Ref>(records.size()); }
    Ref targetOf(const MirInstruction& jump) const { return labels[jump.label()]; }
    const std::vector<LabelId>& targetsOf(const MirInstruction& jumpTable) const {
        return tables[jumpTable.number];
    }
    // Does this record jump to the start of a loop? The way from behind into one is no turn of it.
    bool goesBack(Ref ref) const {
        const MirInstruction& record = records[ref];
        return isBranch(record.op) && record.variant == JumpWay::kPlain && targetOf(record) < ref;
    }
    const LastMade* lastMadeBy(const MirInstruction& maker) const {  // or null
        const auto id = static_cast<size_t>(maker.lastMade());
        return id ? &lastMade[id - 1] : nullptr;
    }
};

}  // namespace ork2::jit
