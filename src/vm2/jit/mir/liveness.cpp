/*
 * One walk from the last record to the first settles what is needed: readers stand behind what
 * they read, so a record's last use is known when the walk gets to it. No input links a "use" to
 * its "def", so VariableReaders is told of both, and of jumps, and answers for them.
 */
#include "vm2/jit/mir/liveness.h"

#include <utility>

#include "vm2/core/print_writer.h"

namespace ork2::jit {

namespace {

// Follows, backwards, which variables may still be read. It knows a straight stretch of code exactly, and of
// everything else only which variables are read anywhere.
class VariableReaders {
  public:
    explicit VariableReaders(const Mir& mir) : readAnywhere_(mir.variableCount), known_(mir.variableCount) {
        for (const MirInstruction& record : mir.records) {
            if (record.op == MirOp::kUse) readAnywhere_[record.variable()] = true;
        }
    }

    void passJump() { startStretch(false); }
    void passReturn() { startStretch(true); }
    void passUse(uint32_t variable) { known_[variable] = {stretch_, true}; }
    bool passDef(uint32_t variable) {  // is its value read?
        // What is noted now is for earlier defs, which this one overwrites: of def, def, use in
        // one stretch, only the second def is read. Where the stretch knows nothing, a return at
        // its end means unread; otherwise a use anywhere counts, even a dead one.
        const Known known = std::exchange(known_[variable], {stretch_, false});
        return known.stretch == stretch_ ? known.isRead : !endsInReturn_ && readAnywhere_[variable];
    }

  private:
    struct Known {
        uint32_t stretch = 0;
        bool isRead = false;
    };

    void startStretch(bool endsInReturn) {
        // Outdates all of known_ at once, since entries count only with the current number.
        ++stretch_;
        endsInReturn_ = endsInReturn;
    }

    std::vector<bool> readAnywhere_;
    std::vector<Known> known_;
    uint32_t stretch_ = 1;
    bool endsInReturn_ = false;
};

}  // namespace

Liveness::Liveness(const Mir& mir, bool dropDead, PrintWriter* listing) : lastUse_(mir.end()) {
    VariableReaders readers(mir);
    for (Ref ref = mir.end() - 1; ref > 0; --ref) {
        const MirInstruction& record = mir[ref];
        const bool needed = record.op == MirOp::kDef ? readers.passDef(record.variable())
                                                     : lastUse_[ref] || !isDroppedUnused(record.effect);
        if (!needed && dropDead) {
            ++deadCount_;
            if (listing) listing->format("     \tdead   @%d\n", ref);
            // Its inputs get no use from it, so a chain that feeds only this record dies in the
            // same walk.
            continue;
        }
        if (!lastUse_[ref]) lastUse_[ref] = ref;
        for (Ref input : record.in) {
            if (input && !lastUse_[input]) lastUse_[input] = ref;
        }

        if (record.op == MirOp::kUse) {
            readers.passUse(record.variable());
        } else if (record.op == MirOp::kReturn) {
            readers.passReturn();
        } else if (isBranch(record.op) || record.op == MirOp::kJumpTable || record.op == MirOp::kProtect ||
                   (mayThrow(record.effect) && !mir.handlers.empty())) {
            // A handler may read what was stored before the throw, so the stretch cannot go on
            // past it.
            readers.passJump();
        }
    }
}

uint32_t Liveness::longestSpan() const {
    uint32_t longest = 0;
    for (Ref ref = 1; ref < lastUse_.size(); ++ref) {
        // From @5 to a last use in @9 the span is 3. Dead and unread records are passed over, as
        // the unsigned difference would wrap.
        if (lastUse_[ref] > ref) longest = std::max(longest, lastUse_[ref] - ref - 1);
    }
    return longest;
}

}  // namespace ork2::jit
