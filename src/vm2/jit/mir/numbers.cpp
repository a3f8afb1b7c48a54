/*
 * Chooses for each of a method's first variables the form in which it is to lie: as a plain Value,
 * as a double, as a counter, or as a Value with an answer about its object. OtherValues follows
 * the control flow to tell which reads may see something else than a number. Tendencies ignores
 * the flow and asks which variables lean towards doubles or only move by small steps, and
 * Questions weighs object lookups in loops against changes. findForms runs OtherValues first,
 * because the variables that pass it are the ones Tendencies takes for possible counters.
 */
#include "vm2/jit/mir/numbers.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>

#include "vm2/core/traits.h"

namespace ork2::jit {

namespace {

// OtherValues keeps one bit for each variable at each label. 2000 labels with 2000 variables make
// 4,000,000, which is still within the 4,194,304 here.
constexpr size_t kMaxStates = 1 << 22;  // labels times variables
// Without a loop neither kCounter nor kObject can come out, so there is less to find. 64 labels
// with 64 variables make just 4096 and pass; with 65 variables they do not.
constexpr size_t kMaxStatesWithoutLoop = 1 << 12;
// From a start within an int it takes about 2^38 steps of 64, some 275 billion, to come to
// kCounterLimit, 2^44. Whoever raises this brings the limit nearer.
constexpr int64_t kMaxStep = 64;

bool hasLoop(const Mir& mir) {
    for (Ref ref = 1; ref < mir.end(); ++ref) {
        if (mir.goesBack(ref)) return true;
    }
    return false;
}

bool isNumeric(Rep rep) {
    return rep == Rep::kInt || rep == Rep::kUint || rep == Rep::kNumber;
}

// Follows which variables may hold something else than a number, from block to block until nothing changes.
class OtherValues {
  public:
    explicit OtherValues(const Mir& mir)
        : mir_(mir),
          isOther_(mir.end()),
          atLabel_(mir.labels.size(), State(mir.variableCount)),
          state_(mir.variableCount) {
        // What is thrown can be anything, so a handler's variable for it is marked from the start.
        for (LabelId handler : mir.handlers) atLabel_[handler][mir.thrownVariable] = true;
        // A jump back may mark a loop's label that the walk has already passed. If a loop reads x
        // and then sets it to a call's result, only the second walk sees that the read may give
        // something else. Marks at labels are only added, so the walks come to an end.
        do walk();
        while (changed_);
    }

    // Stays false for a kDef, since only records that give a value are entered. Storing a
    // non-number thus does no harm until it is read.
    bool isRead(Ref use) const { return isOther_[use]; }

  private:
    using State = std::vector<bool>;

    void walk() {
        changed_ = isProtected_ = false;
        isReached_ = true;
        state_.assign(mir_.variableCount, false);
        for (Ref ref = 1; ref < mir_.end(); ++ref) pass(ref, mir_[ref]);
    }

    void pass(Ref ref, const MirInstruction& record) {
        switch (record.op) {
            case MirOp::kBlock:
                // Behind a jump or return no state runs into the block, and what is left in state_
                // must not be merged.
                if (isReached_) merge(record.label());
                state_ = atLabel_[record.label()];
                isReached_ = true;
                return;
            case MirOp::kJump:
                if (record.jumpWay() != JumpWay::kIntoLoop)
                    merge(record.label());  // the interpreter hands over what would be there
                isReached_ = false;
                return;
            case MirOp::kReturn:
                isReached_ = false;
                return;
            case MirOp::kJumpTable:
                for (LabelId target : mir_.targetsOf(record)) merge(target);
                return;
            case MirOp::kProtect:
                // From here to the end of the walk a throw may lead to the handlers. They get the
                // state as it is now, and define() tells them of each later non-number.
                isProtected_ = true;
                for (LabelId handler : mir_.handlers) merge(handler);
                return;
            case MirOp::kDef:
                return define(record.variable(), isOther_[record.in[0]]);
            default:
                // The branch may not be taken, so the state goes to the label and also on to the
                // next record.
                if (isBranch(record.op)) return merge(record.label());
                if (record.kind == Kind::kValue) isOther_[ref] = givesOther(record);
        }
    }

    bool givesOther(const MirInstruction& record) const {
        switch (record.op) {
            case MirOp::kImm:
                return !record.value().isNumber();
            case MirOp::kUse:
                return state_[record.variable()];
            case MirOp::kBox:
                return !isNumeric(record.rep());
            case MirOp::kAnySub:
            case MirOp::kAnyMul:
            case MirOp::kAnyRem:
            case MirOp::kAnyChoose:
                return false;
            case MirOp::kIfUnequal:  // from undefined, which becomes null
                return isOther_[record.in[2]];
            // Unlike the operations above, this one may give something else than a number, and one
            // such input is enough for that.
            case MirOp::kAnyAdd:
                return !record.givesNumber() && (isOther_[record.in[0]] || isOther_[record.in[1]]);
            // An operation that is not listed counts as giving something else. At worst this costs
            // a variable its better form.
            default:
                return true;
        }
    }

    // A new value replaces the old mark: after "x = null; x = 1" x is a number. At the handlers
    // the mark stays, because the throw may come between the two.
    void define(uint32_t variable, bool isOther) {
        state_[variable] = isOther;
        if (!isOther || !isProtected_) return;
        for (LabelId handler : mir_.handlers) {
            changed_ |= !atLabel_[handler][variable];
            atLabel_[handler][variable] = true;
        }
    }

    void merge(LabelId label) {
        State& known = atLabel_[label];
        for (uint32_t variable = 0; variable < known.size(); ++variable) {
            // Only a mark that is new to the label may set changed_, or the walks would never end.
            if (!state_[variable] || known[variable]) continue;
            known[variable] = changed_ = true;
        }
    }

    const Mir& mir_;
    State isOther_;  // by record
    std::vector<State> atLabel_;
    State state_;
    bool changed_ = false, isReached_ = false, isProtected_ = false;
};

// What is known of a variable without following the code.
class Tendencies {
  public:
    Tendencies(const Mir& mir, std::span<const Value> held, std::vector<bool> counters)
        : mir_(mir),
          isDouble_(mir.end()),
          isCounted_(mir.end()),
          doubles_(mir.variableCount),
          counters_(std::move(counters)) {
        // Either list may be the shorter one. A variable without a held value starts as not
        // double.
        for (size_t i = 0; i < std::min(held.size(), doubles_.size()); ++i) doubles_[i] = held[i].isDouble();
        // Doubles are only added and counters only struck out, so this ends too.
        do {
            changed_ = false;
            for (Ref ref = 1; ref < mir.end(); ++ref) pass(ref, mir[ref]);
        } while (changed_);
    }

    bool isMostlyDouble(uint32_t variable) const { return doubles_[variable]; }
    bool isCounter(uint32_t variable) const { return counters_[variable]; }

  private:
    void pass(Ref ref, const MirInstruction& record) {
        if (record.op == MirOp::kDef) {
            const Ref value = record.in[0];
            // Before the first number, and what the interpreter hands over.
            const bool isStart = mir_[value].op == MirOp::kLoad ||
                                 (mir_[value].op == MirOp::kImm && !mir_[value].value().isNumber());
            if (isDouble_[value] && !doubles_[record.variable()])
                doubles_[record.variable()] = changed_ = true;
            // A start is let by, as reads of a non-number are already ruled out by areNumbers.
            // With undefined, then 0, then i + 1, i stays a counter; i * 2 strikes it out.
            if (!isStart && !isCounted_[value] && counters_[record.variable()]) {
                counters_[record.variable()] = false;
                changed_ = true;
            }
        } else if (record.kind == Kind::kValue) {
            isDouble_[ref] = tendsToDouble(record);
            isCounted_[ref] = countsOn(record);
        }
    }

    bool tendsToDouble(const MirInstruction& record) const {
        if (record.likelyDouble) return true;
        if (record.op == MirOp::kUse) return doubles_[record.variable()];
        // 0.5 speaks for a double, but 3.0 does not. NaN does, being unequal to itself.
        if (record.op == MirOp::kImm)
            return record.value().isDouble() &&
                   record.value().asDouble() != std::trunc(record.value().asDouble());
        const bool takesAfter = record.op == MirOp::kAnyAdd || record.op == MirOp::kAnySub ||
                                record.op == MirOp::kAnyMul || record.op == MirOp::kAnyChoose;
        // One input is enough: if x leans to double, so does sum in "sum = sum + x", and the next
        // pass carries that to earlier records which read sum.
        return takesAfter && (isDouble_[record.in[0]] || isDouble_[record.in[1]]);
    }

    bool countsOn(const MirInstruction& record) const {
        switch (record.op) {
            case MirOp::kImm:
                return isInt(record, INT32_MAX);
            case MirOp::kUse:
                return counters_[record.variable()];
            case MirOp::kBox:
                return mir_[record.in[0]].kind == Kind::kWord && isNumeric(record.rep());
            case MirOp::kAnyAdd:
            case MirOp::kAnySub:
                // The step has to be a constant and the second input: i + 64 counts, i + 65 and 1
                // + i do not.
                return isCounted_[record.in[0]] && isInt(mir_[record.in[1]], kMaxStep);
            default:
                return false;
        }
    }

    static bool isInt(const MirInstruction& record, int64_t limit) {
        return record.op == MirOp::kImm && record.value().isInteger() &&
               std::abs(record.value().asInteger()) <= limit;
    }

    const Mir& mir_;
    std::vector<bool> isDouble_, isCounted_;  // by record
    std::vector<bool> doubles_, counters_;    // by variable
    bool changed_ = false;
};

// By variable: what loops ask of it more often than it changes, if anything.
class Questions {
  public:
    // Loops and changes must be complete before anything is counted, since a loop's end lies
    // behind its contents. The changes are entered in rising order, which the search in count()
    // needs.
    explicit Questions(const Mir& mir) : asked_(mir.variableCount), changes_(mir.variableCount) {
        for (Ref ref = 1; ref < mir.end(); ++ref) {
            const MirInstruction& record = mir[ref];
            if (record.op == MirOp::kDef) changes_[record.variable()].push_back(ref);
            if (mir.goesBack(ref)) loops_.emplace_back(mir.targetOf(record), ref);
        }
        for (Ref ref = 1; ref < mir.end(); ++ref) {
            const MirInstruction& record = mir[ref];
            const MirInstruction& value = mir[record.in[0]];
            if ((record.op == MirOp::kObjectOf || record.op == MirOp::kObjectIn) && value.op == MirOp::kUse)
                count(ref, record, value.variable());
        }
    }

    std::optional<MirInstruction> mostAsked(uint32_t variable) const {
        const auto most = std::ranges::max_element(asked_[variable], {}, &Asked::times);
        // A question outside of loops has 0 times and never passes. Asked once in a loop that
        // changes the variable once, it has 1 against 1 and fails as well.
        if (most == asked_[variable].end() || most->times <= changesInLoops(variable)) return std::nullopt;
        return most->question;
    }

  private:
    struct Asked {
        MirInstruction question;
        size_t times = 0;
    };

    void count(Ref ref, MirInstruction question, uint32_t variable) {
        constexpr size_t kInEachTurn = 100;  // while the variable stays as it is
        size_t times = 0;
        // The best of the surrounding loops decides. With loops over records 10 to 90 and 30 to
        // 60, a change at 20 and the question at 40, the outer one gives 1 and the inner one 100,
        // so it counts 100.
        for (const auto& [first, last] : loops_) {
            if (ref < first || ref > last) continue;
            const auto next = std::ranges::lower_bound(changes_[variable], first);
            times = std::max(times, next == changes_[variable].end() || *next > last ? kInEachTurn : 1);
        }
        // Without inputs, the same question put to two reads of the variable compares equal and is
        // added up.
        question.in = {};
        std::vector<Asked>& all = asked_[variable];
        auto same = std::ranges::find(all, question, &Asked::question);
        if (same == all.end()) same = all.insert(same, {question});
        same->times += times;
    }

    // A change within nested loops counts once, not once for each loop.
    size_t changesInLoops(uint32_t variable) const {
        return static_cast<size_t>(std::ranges::count_if(changes_[variable], [&](Ref change) {
            return std::ranges::any_of(
                loops_, [&](const auto& loop) { return loop.first < change && change < loop.second; });
        }));
    }

    std::vector<std::pair<Ref, Ref>> loops_;
    std::vector<std::vector<Asked>> asked_;
    std::vector<std::vector<Ref>> changes_;
};

}  // namespace

// `count` must not exceed mir.variableCount, the size of the vectors read below. An empty answer
// comes both for a method that is too large and for one where each form would be kValue.
std::vector<VariableForm> findForms(const Mir& mir, uint32_t count, std::span<const Value> held) {
    const bool loops = hasLoop(mir);
    if (mir.labels.size() * mir.variableCount > (loops ? kMaxStates : kMaxStatesWithoutLoop)) return {};
    const OtherValues others(mir);
    // A variable that is never read does not count as a number, whatever is stored in it.
    std::vector<bool> areNumbers(mir.variableCount), areUntyped(mir.variableCount, true);
    for (const MirInstruction& record : mir.records) {
        if (record.op == MirOp::kUse && !record.givesBack()) areNumbers[record.variable()] = true;
    }
    for (Ref ref = 1; ref < mir.end(); ++ref) {
        const MirInstruction& record = mir[ref];
        if (record.op != MirOp::kUse && record.op != MirOp::kDef) continue;
        // A kDef has the kind of what it stores. A single typed use or definition is enough to
        // leave the variable as it is.
        const Kind kind = record.op == MirOp::kUse ? record.kind : mir[record.in[0]].kind;
        if (kind != Kind::kValue) areUntyped[record.variable()] = false;
        // What the interpreter gets back it reads no more than this code would.
        if (others.isRead(ref) && !record.givesBack()) areNumbers[record.variable()] = false;
    }
    // Tendencies copies areNumbers, so it must be final by now.
    const Tendencies tendencies(mir, held, areNumbers);
    const Questions questions(mir);
    std::vector<VariableForm> forms(count);
    for (uint32_t variable = 0; variable < count; ++variable) {
        if (!areUntyped[variable]) continue;
        // Doubles go first: a variable that steps by 1 but has held a double becomes kDouble, not
        // kCounter.
        if (tendencies.isMostlyDouble(variable)) {
            forms[variable].form = areNumbers[variable] ? Form::kDouble : Form::kMostlyDouble;
        } else if (loops && areNumbers[variable] && tendencies.isCounter(variable)) {
            forms[variable].form = Form::kCounter;
        } else if (const std::optional<MirInstruction> question = questions.mostAsked(variable)) {
            forms[variable] = {Form::kObject, *question};
        }
    }
    const auto isPlain = [](const VariableForm& variable) { return variable.form == Form::kValue; };
    return std::ranges::all_of(forms, isPlain) ? std::vector<VariableForm>() : forms;
}

}  // namespace ork2::jit
