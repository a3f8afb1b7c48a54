// MIR, the intermediate code between the verifier's walk and machine code.
//
// A method is a flat list of records in program order. An input is the index of the earlier record that
// computes it, so the list is also the graph of values. No value lives across a label: what must, is put into
// a variable
// ("def") and read again ("use"). A variable is a slot of the verifier's frame and has a fixed home in the
// machine frame, which is always up to date; so an exception handler can be entered from anywhere. A
// conditional jump does not end the life of values.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

namespace ork2 {
class CallRecorder;
}

namespace ork2::jit {

enum class Routine : uint8_t;  // routines.h; 0 is none

enum class MirOp : uint8_t {
#define MIR(Name, text, form) k##Name,
#include "vm2/jit/mir/mir.def"
    kCount
};

// What a record computes.
enum class Kind : uint8_t {
    kNone,
    kWord,    // int, uint, Boolean, atom or low pointer; in a register its upper half is zero
    kLong,    // a signed 64-bit integer, or any address
    kValue,   // a Value
    kDouble,  // any bits, so not yet fit for a Value
};

// What else it does. That decides whether an equal record may stand for it and whether it may be left out.
enum class Effect : uint8_t {
    kPure,   // reused, dropped when unused
    kRead,   // likewise, but reused only while no memory has changed
    kCheck,  // may throw, the first time or never: reused, not dropped
    kOnce,   // likewise, and that first time it may run scripts
    kThrow,  // may throw each time
    kWrite,  // changes memory, or where the code goes on
    kCall,   // may do anything
};

constexpr bool mayThrow(Effect effect) {
    return effect >= Effect::kCheck && effect != Effect::kWrite;
}

// The index of a record; 0 is none.
using Ref = uint32_t;
using LabelId = uint32_t;

struct MirInstruction {
    static constexpr int kMaxInputs = 4;

    MirOp op = MirOp::kBlock;
    Kind kind = Kind::kNone;
    Effect effect = Effect::kPure;
    uint8_t variant = 0;
    Routine routine{};
    bool likelyDouble = false;  // of a Value: which test to put first
    std::array<Ref, kMaxInputs> in = {};
    int64_t number =
        0;  // a constant's bits, a displacement, a label, a variable or a routine's last argument

    bool operator==(const MirInstruction&) const = default;
};

// The parts of the machine frame that records address.
enum class FrameArea : uint8_t {
    kCallStackNode,
    kNodesInside,  // one for each method around which another is put
    kLastNodeInside = kNodesInside + 2,
    kArguments,  // of the call about to be made
    kScopes,     // the scope stack as Values, for the routines that search or capture it
    kCount
};

enum class Incoming : uint8_t { kEnv, kArgumentCount, kArguments };

// How an object keeps its elements. An Array holds Values; kUnknown is any Value, and the fourth input the
// Array that it is; kRest are Values at an address, as many as the third input says, and in a loop over them
// that address is the fourth input. Where a Value is likely to be a Vector, bytes, or with kTable a plain
// object that has a Hashtable, the fourth input is that, or 0. Storing into a kArray it is the type Array.
enum class Storage : uint8_t { kInts, kUints, kDoubles, kAtoms, kBytes, kArray, kUnknown, kRest, kTable };

// Where code looks for a named property: as the site tells while it runs, or where the site has always found
// it before. Those types outlive the code. If there was only one, the fourth input is the object of that
// type. With kPlaces it is any object, or a Shape, and the third may be the code's Toplevel.
enum class NamedWay : uint8_t {
    kAsSiteTells,
    kSlots,
    kTextLength,
    kPlaces,
    kSlot,
    kPair,
    kArrayLength,
    kClosure
};

// How a "jmp" differs.
enum class JumpWay : uint8_t {
    kPlain,
    kIntoLoop,    // from behind, which is no turn of it
    kOverDetour,  // to its `done`; the block of its `call` comes next
    kFromDetour,  // there too, with what stands for the detour's result
};

// What a "rec" tells of a method: that it begins or ends, or both for one that another has taken in.
enum class CallEvent : uint8_t { kEntry, kExit, kWhole };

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
};

constexpr bool isBranch(MirOp op) {
    return op >= MirOp::kJump && op <= MirOp::kJumpNle;
}

constexpr bool isConstant(MirOp op) {
    return op == MirOp::kImm || op == MirOp::kArea;
}

}  // namespace ork2::jit
