#include "vm2/jit/mir/remaking.h"

#include <algorithm>

#include "vm2/core/shape.h"
#include "vm2/exec/late/site.h"

namespace ork2::jit {

namespace {

using Makers = uint32_t;  // a bit for each
constexpr size_t kMostMakers = 32, kMostStates = 1 << 18;

// Those that lie in a loop.
std::vector<Ref> findMakers(const Mir& mir) {
    std::vector<Ref> makers;
    Ref loop = mir.end();  // the first record that code behind goes back to
    for (Ref ref = mir.end() - 1; ref > 0; --ref) {
        const MirInstruction& record = mir[ref];
        if (isBranch(record.op) && !record.variant) {
            loop = std::min(loop, mir.labels[record.number]);
        } else if (record.op >= MirOp::kNewObject && record.op <= MirOp::kNewArray && ref > loop) {
            makers.push_back(ref);
        }
    }
    std::ranges::reverse(makers);
    if (makers.size() > kMostMakers) makers.resize(kMostMakers);
    return makers;
}

// Can looking for the name run code that gets the object?
bool mayCall(const MirInstruction& maker, const MirInstruction& access) {
    if (maker.op == MirOp::kNewArray) {
        return access.op != MirOp::kGetNamed ||
               static_cast<NamedWay>(access.variant) != NamedWay::kArrayLength;
    }
    const auto address = static_cast<uint32_t>(maker.number);
    const Traits* type =
        maker.op == MirOp::kNewPlain ? fromWord<Shape>(address)->type.get() : fromWord<Traits>(address);
    const Multiname& name = fromWord<Site>(static_cast<uint32_t>(access.number))->name;
    const Binding binding = name.isBinding() ? type->findBinding(name) : Binding(Binding::kAmbiguous, 0);
    return binding && !binding.isSlot();
}

// What a record does with an object among its inputs.
enum class Fate : uint8_t {
    kStays,   // where it is
    kIsKept,  // by the record's result, or by a variable
    kLeaves,  // for where it can't be followed
};

Fate fateOf(const Mir& mir, const MirInstruction& record, size_t input) {
    switch (record.op) {
        case MirOp::kDef:
        case MirOp::kBox:
        case MirOp::kAdd:
        case MirOp::kAnd:
        case MirOp::kUintToLong:
        case MirOp::kAtomToValue:
        case MirOp::kObjectOf:
        case MirOp::kObjectIn:
        case MirOp::kCast:
        case MirOp::kInstanceOf:
        case MirOp::kNullCheck:
        case MirOp::kEither:
            return Fate::kIsKept;
        case MirOp::kCompareInt:
        case MirOp::kCompareUint:
        case MirOp::kValueToBool:
        case MirOp::kLoad:
        case MirOp::kIncrease:
        case MirOp::kReturn:  // then there is no next one
            return Fate::kStays;
        case MirOp::kStore:
        case MirOp::kSetAtom:
        case MirOp::kSetPointer:
        case MirOp::kStartPlace:
        case MirOp::kStartElement:
        case MirOp::kGetNamed:
        case MirOp::kSetNamed:
            return input == 1 ? Fate::kLeaves : Fate::kStays;
        case MirOp::kGetElement:
        case MirOp::kSetElement: {  // a name might be that of a method
            const bool isElement = mir[record.in[1]].kind != Kind::kValue;
            return isElement && (input == 0 || input == 3) ? Fate::kStays : Fate::kLeaves;
        }
        case MirOp::kAnyCompare: {
            const MirInstruction& other = mir[record.in[1 - input]];
            const bool isNothing = other.op == MirOp::kImm &&
                                   Value::fromBits(static_cast<uint64_t>(other.number)).isNullOrUndefined();
            return isNothing ? Fate::kStays : Fate::kLeaves;
        }
        default:
            return Fate::kLeaves;
    }
}

// Follows the objects from block to block until nothing changes.
class Whereabouts {
  public:
    Whereabouts(const Mir& mir, const std::vector<Ref>& makers)
        : mir_(mir),
          makers_(makers),
          ofRecord_(mir.end()),
          state_(mir.variableCount),
          atLabel_(mir.labels.size(), state_) {
        do follow();
        while (changed_ && lost_ != ~Makers{0} >> (kMostMakers - makers.size()));
    }

    // Whose objects go elsewhere, or are still in use when the next one has been made.
    Makers lost() const { return lost_; }

  private:
    struct Known {
        Makers objects = 0;  // whose it may be
        Makers old = 0;      // and of whom it may be an earlier one

        Known operator|(Known other) const { return {objects | other.objects, old | other.old}; }
        bool operator==(const Known&) const = default;
    };
    using State = std::vector<Known>;  // by variable

    void follow() {
        changed_ = isSeldom_ = false;
        std::ranges::fill(state_, Known());
        holders_.clear();
        size_t next = 0;  // of the makers
        for (Ref ref = 1; ref < mir_.end(); ++ref) {
            const MirInstruction& record = mir_[ref];
            if (record.op == MirOp::kBlock) begin(record);
            if (record.op == MirOp::kJumpTable) {
                for (LabelId target : mir_.tables[record.number]) merge(target);
            } else if (isBranch(record.op)) {
                merge(record.number);
            }
            if (record.op == MirOp::kJump || record.op == MirOp::kReturn) std::ranges::fill(state_, Known());
            pass(ref);
            if (next < makers_.size() && makers_[next] == ref) make(ref, Makers{1} << next++);
        }
    }

    // Where code seldom comes, the makers know of no objects any more.
    void begin(const MirInstruction& block) {
        merge(block.number);
        state_ = atLabel_[block.number];
        isSeldom_ = block.variant;
        if (!isSeldom_) return;
        for (Known& known : state_) known.objects = 0;
    }

    void merge(int64_t label) {
        State& known = atLabel_[label];
        for (size_t variable = 0; variable < known.size(); ++variable) {
            const Known both = known[variable] | state_[variable];
            changed_ |= both != known[variable];
            known[variable] = both;
        }
    }

    void pass(Ref ref) {
        const MirInstruction& record = mir_[ref];
        Known result = record.op == MirOp::kUse ? state_[record.number] : Known();
        if (record.variant && record.op == MirOp::kUse) result.objects = 0;  // the interpreter's from now on
        for (size_t input = 0; input < record.in.size(); ++input) {
            Known known = ofRecord_[record.in[input]];
            if (known == Known()) continue;
            if (isSeldom_) known.objects = 0;
            const Fate fate = fateOf(mir_, record, input);
            if (fate == Fate::kIsKept) result = result | known;
            if (fate != Fate::kIsKept) lost_ |= known.old;
            if (fate == Fate::kLeaves) lost_ |= known.objects;
            if (record.op == MirOp::kGetNamed || record.op == MirOp::kSetNamed) lookUp(record, known.objects);
        }
        ofRecord_[ref] = result;
        if (result != Known()) holders_.push_back(ref);
        if (record.op != MirOp::kDef) return;
        state_[record.number] = result;
        if (result != Known()) tellHandlers();
    }

    void lookUp(const MirInstruction& access, Makers objects) {
        for (size_t i = 0; i < makers_.size(); ++i) {
            if (objects >> i & 1 && mayCall(mir_[makers_[i]], access)) lost_ |= Makers{1} << i;
        }
    }

    // Whatever may be an object of that maker is an earlier one now.
    void make(Ref made, Makers maker) {
        const auto age = [&](Known& known) { known.old |= known.objects & maker; };
        for (Ref holder : holders_) age(ofRecord_[holder]);
        std::ranges::for_each(state_, age);
        ofRecord_[made].objects = maker;
        holders_.push_back(made);
        tellHandlers();
    }

    // A throw can come from anywhere.
    void tellHandlers() {
        for (LabelId handler : mir_.handlers) merge(handler);
    }

    const Mir& mir_;
    const std::vector<Ref>& makers_;  // in order
    State ofRecord_, state_;
    std::vector<Ref> holders_;  // the records so far that may be an object
    std::vector<State> atLabel_;
    Makers lost_ = 0;
    bool changed_ = false, isSeldom_ = false;
};

}  // namespace

void findRemaking(Mir& mir) {
    const std::vector<Ref> makers = findMakers(mir);
    if (makers.empty() || mir.labels.size() * mir.variableCount > kMostStates) return;
    const Makers lost = Whereabouts(mir, makers).lost();
    for (size_t i = 0; i < makers.size(); ++i) {
        if (lost >> i & 1) continue;
        mir.lastMade.push_back(mir.variableCount++);
        mir.records[makers[i]].variant = static_cast<uint8_t>(mir.lastMade.size());
    }
}

}  // namespace ork2::jit
