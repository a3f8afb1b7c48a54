// The for-ins that run over Hashtables.
//
// Scripts change what they go through, start further loops over it in the middle, and leave those by `break`,
// `return` or an error. So a loop has a place of its own in the table, and before pairs or entries change
// theirs, it takes with it the keys that it has not shown yet.
//
// Nobody tells when one is left early. But frames lie on one stack, and so do these loops, the innermost
// last:
// - what was begun in a frame is over when that has returned;
// - an instruction that begins a loop has left the one that it began before in the same frame.
// Each loop that begins drops those, so few ever stand here. It is not the index's register that tells: code
// of other tools may save what is in there, and begin another loop in it.
#pragma once

#include <cstdint>
#include <vector>

#include "vm2/core/atom.h"

namespace ork2 {

class CallStackNode;
class Hashtable;
class MethodEnv;
class OrkCore;

// What tells a loop from the others of its frame: the instruction, as the offset in its method's code or as
// the Site that it has; in C++ the address of the variable that holds the loop's index.
class ForInSite {
  public:
    ForInSite(uint32_t offset) : word_(offset) {}
    ForInSite(const void* address) : word_(reinterpret_cast<uintptr_t>(address)) {}
    bool operator==(const ForInSite&) const = default;

  private:
    uintptr_t word_;
};

struct ForIn {
    static constexpr int32_t kEnd = 1 << 27;  // of indexes: owners of tables put bits of their own above
    static constexpr int32_t kFirstIndex = kEnd / 2;  // below it indexes count pairs

    struct Frame {
        uintptr_t node;  // of the innermost method; without any it lies above all
        const MethodEnv* method;
        bool operator==(const Frame&) const = default;
    };

    void takeKeys();
    // The index, with kEnd for an Array's element that is no longer in the table, or 0.
    int32_t goOnByKeys();

    Frame frame;
    ForInSite site;
    const Hashtable* table;  // of a loop that was left it may be gone, or be another by now
    int32_t index;
    uint32_t shown = 0;  // the pair, unless the loop has keys
    uint32_t next = 0;   // of the keys that it has, else of the table's entries, or pairs without an Order
    uint32_t end = 0;
    std::vector<Atom> keys{};  // from the one that is shown on
    bool ofArray = false;      // whose elements may lie elsewhere by now
};

class RunningForIns {
  public:
    explicit RunningForIns(const OrkCore& core) : core_(core) {}
    ~RunningForIns();

    // One that `find` would answer at once, whichever machine it runs in.
    static ForIn* latest(const Hashtable& table, int32_t index) {
        if (!latest_ || latest_->loops_.empty()) return nullptr;
        ForIn& loop = latest_->loops_.back();
        return loop.index == index && loop.table == &table ? &loop : nullptr;
    }

    ForIn& begin(const Hashtable& table, ForInSite site);
    ForIn* find(const Hashtable& table, int32_t index);  // null: it was left, or has shown all
    void end(const ForIn& loop);
    void takeKeysOf(const Hashtable& table);  // which is about to change

    // Compiled code has come back to the interpreter's frame, and its node, which is gone, is still the
    // innermost.
    void goOnIn(const CallStackNode& frame);

  private:
    ForIn::Frame dropReturned();

    static inline RunningForIns* latest_ = nullptr;  // where a loop was begun or searched for

    const OrkCore& core_;
    std::vector<ForIn> loops_;
    int32_t newest_ = ForIn::kFirstIndex;
};

}  // namespace ork2
