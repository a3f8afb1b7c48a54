// The verbose listing: the state before each instruction, then the instruction.
#include "vm2/exec/verifier/verifier.h"
#include "vm2/kob/disassembler.h"

namespace ork2 {

namespace {

constexpr uint64_t kMaxValuesListed = 200'000;  // after a failure, when nobody has asked for a listing

}  // namespace

void Verifier::printState() {
    // Adds up over all instructions and is counted before printing, so the state that would pass
    // the limit is not printed at all.
    valuesListed_ += state_.scopeEnd() + state_.stackDepth + outerScopeCount();
    // With 100 values in each state, 2,000 states are listed and the next one ends the listing.
    // Clearing verbose_ silences the other verbose output too. A listing in any other pass has no
    // limit.
    if (pass_ == Pass::kAfterFailure && valuesListed_ > kMaxValuesListed) {
        verbose_ = false;
        return;
    }
    PrintWriter& out = core_.console;
    const auto printEach = [&](uint32_t first, uint32_t end) {
        for (uint32_t slot = first; slot < end; ++slot) {
            printValue(state_[slot]);
            sink_.printSlot(slot);
            out.writeChar(' ');
        }
    };

    out.write("                        stack:");
    for (uint32_t slot = state_.stackBase; slot < state_.stackEnd(); ++slot) {
        out.writeChar(' ');
        printValue(state_[slot]);
        sink_.printSlot(slot);
    }
    out.write("\n                        scope: ");
    for (uint32_t i = 0; i < outerScopeCount(); ++i) {
        out.writeChar(i ? ' ' : '[');
        // The outer scopes are not slots of this frame: their types come from the declaring
        // traits, and they are shown as not null.
        printValue({(*method_.declaringTraits->scope)[i].type, true});
    }
    if (outerScopeCount()) out.write("] ");
    printEach(state_.localCount, state_.scopeEnd());
    out.write("\n                         locals: ");
    printEach(0, state_.localCount);

    // A dash marks an instruction that no path has reached so far.
    out.format("\n%s%d:", unreachable_ ? "- " : "  ", state_.pc);
    KobDisassembler::printOp(out, code_, state_.pc, pool_);
    out.writeChar('\n');
}

void Verifier::printValue(const FrameValue& value) {
    core_.console.writeTraits(value.traits);
    // The question mark is for types where null is a real possibility; any, numbers, booleans and
    // the null type itself go without.
    const bool hasNull =
        value.traits && !value.isNumeric() && value.traits != types_.boolean && value.traits != types_.null;
    if (hasNull && !value.notNull) core_.console.writeChar('?');
}

}  // namespace ork2
