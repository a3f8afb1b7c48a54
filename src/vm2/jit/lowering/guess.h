// "Guess, else call": what an operation most likely meets is done in line, behind tests; for everything else
// the whole operation stands aside.
//
//     std::optional<Guess> guess = guessAt(slot, operands);  // none where code may not branch
//     if (!guess) return false;
//     guess->open();
//     jumpUnlessEqual(type, expected, guess->other());
//     guess->give(result);
//     guess->endWithValue([&] { return call(...); });
//
// The first way goes on in the block that opens the guess. Every other way begins a block of its own, where
// no record from before can be used: it reads the operands again. Whatever the ways give lies in the variable
// of the result's slot.
#pragma once

#include <functional>
#include <optional>

#include "vm2/jit/lowering/frame.h"

namespace ork2::jit {

class FrameCode::Guess {
  public:
    // How long the ways need the operands from the result's slot on.
    enum class Need { kToTheEnd, kUntilMemoryChanges };
    void open(Need need = Need::kToTheEnd);

    uint32_t slot() const { return slot_; }  // of the result
    uint32_t variable() const { return code_.variableOf(slot_); }
    LabelId other() const { return other_; }  // the whole operation
    LabelId next() const { return next_; }    // the next way, or the whole operation behind the last one
    LabelId done() const { return done_; }

    void startWay(bool isLast);  // only where there are several
    void goOnAt(LabelId label) const { code_.startBlock(label, kept_); }
    void give(Ref result) const;  // ends a way

    // With the whole operation, which gives 0 when there is no result. Any other is of the slot's type.
    void end(const std::function<Ref()>& operation);
    void endWithValue(const std::function<Ref()>& operation);

  private:
    friend class FrameCode;

    Guess(FrameCode& code, uint32_t slot) : code_(code), slot_(slot) {}

    FrameCode& code_;
    uint32_t slot_;
    LabelId other_ = 0, next_ = 0, done_ = 0;
    Kept kept_ = {};
    Ref start_ = 0;
};

}  // namespace ork2::jit
