// Appends records to a method's MIR. Whatever is saved, is saved at that moment: a record that equals an
// earlier one of the same block is not appended again, and operations on constants are folded.
#pragma once

#include <bit>
#include <initializer_list>
#include <map>
#include <optional>

#include "vm2/jit/mir/mir.h"

namespace ork2 {
class PrintWriter;
}

namespace ork2::jit {

class MirBuilder {
  public:
    MirBuilder(bool reuse, PrintWriter* listing);

    Mir& mir() { return mir_; }
    const MirInstruction& operator[](Ref ref) const {
        return mir_[ref];
    }  // until the next record is appended
    Ref size() const { return mir_.end(); }
    uint32_t reuseCount() const { return reuseCount_; }

    Ref append(const MirInstruction& record);
    // What has been appended since a mark can be taken back, if nothing else refers to it.
    struct Mark;
    Mark mark() const;
    void rewind(const Mark& mark);
    // What such a record would compute is at hand already. For an ObjectIn or ObjectOf, one for each input.
    void know(const MirInstruction& question, Ref answer) { answers_[question.in[0]] = {question, answer}; }
    // Does memory hold what it held when the record was appended?
    bool isUnchangedSince(Ref ref) const { return ref > lastWrite_; }
    // Of one whose result nobody needs after all.
    void forget(Ref ref) { mir_.records[ref] = {.op = MirOp::kImm, .kind = mir_[ref].kind}; }
    void remark(const char* pattern, int32_t number = 0);  // in the listing

    // --- Constants

    Ref constant(Kind kind, uint64_t bits) {
        return append({.op = MirOp::kImm, .kind = kind, .number = static_cast<int64_t>(bits)});
    }
    Ref word(uint32_t value) { return constant(Kind::kWord, value); }
    Ref real(double value) { return constant(Kind::kDouble, std::bit_cast<uint64_t>(value)); }
    Ref area(FrameArea area, uint32_t sizeNeeded);
    std::optional<int64_t> constantOf(Ref ref) const;

    // --- Operations

    Ref pure(MirOp op, Kind kind, Ref a, Ref b = 0);
    // Without a base, the displacement is the address.
    Ref load(Kind kind, Ref base, int64_t displacement, Effect effect = Effect::kRead);
    Ref loadFixed(Ref base, int64_t displacement, bool leadsToScope = false);  // of a word that never changes
    void store(Ref base, int64_t displacement, Ref value);
    void count(Ref base, int64_t displacement);  // no load reads that
    void def(uint32_t variable, Ref value);
    Ref use(uint32_t variable, Kind kind);
    // `op` is kEq, kNe, kLt or kLe.
    Ref compare(MirOp op, MirOp compare, Ref a, Ref b);

    // --- Control

    LabelId newLabel();
    void bind(LabelId label, bool isSeldom = false);
    // Where all that was known at the mark is still known: at the ends of a detour.
    void bindAgain(LabelId label, const Mark& mark, bool isSeldom = false);
    void jump(LabelId label);
    Ref askAgain(Ref condition);                            // here, for a jump that alone needs it
    void jumpIf(Ref condition, bool sense, LabelId label);  // a word that is 0 or 1
    void jumpTable(Ref index, std::vector<LabelId> targets);
    void control(MirOp op, Ref input = 0, int64_t number = 0);

  private:
    Ref findEqual(const MirInstruction& record) const;
    void fixAddress(Ref& base, int64_t& displacement) const;
    bool changesObjects(const MirInstruction& record) const;
    Ref fold(MirOp op, Kind kind, Ref a, Ref b);

    Mir mir_;
    const bool reuse_;
    PrintWriter* const listing_;
    std::array<Ref, static_cast<size_t>(MirOp::kCount)> newestOf_ = {};
    std::vector<Ref> olderOfSameOp_;
    Ref blockStart_ = 0;
    Ref lastWrite_ = 0;  // to memory that loads may read
    uint32_t reuseCount_ = 0;
    std::map<Ref, std::pair<MirInstruction, Ref>> answers_;  // by input
};

struct MirBuilder::Mark {
    Ref records;
    size_t labels, tables, detours;
    uint32_t variableCount;
    std::array<Ref, static_cast<size_t>(MirOp::kCount)> newestOf;
    Ref blockStart, lastWrite;
};

}  // namespace ork2::jit
