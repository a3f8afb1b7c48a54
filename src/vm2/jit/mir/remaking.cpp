#include "vm2/jit/mir/remaking.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <set>
#include <span>
#include <utility>

#include "vm2/core/shape.h"
#include "vm2/exec/late/site.h"
#include "vm2/jit/routines.h"

namespace ork2::jit {

namespace {

using Makers = uint32_t;  // a bit for each
constexpr size_t kMostMakers = 32, kMostStates = 1 << 18;
constexpr int kMostTurns = 32;  // through all records; most methods take four

constexpr bool isMaker(MirOp op) {
    return op == MirOp::kNewObject || op == MirOp::kNewPlain || op == MirOp::kNewArray ||
           op == MirOp::kNewActivation || op == MirOp::kNewFunction;
}

// Those that lie in a loop.
std::vector<Ref> findMakers(const Mir& mir) {
    std::vector<Ref> makers;
    Ref loop = mir.end();  // the first record that code behind goes back to
    for (Ref ref = mir.end() - 1; ref > 0; --ref) {
        if (mir.goesBack(ref)) {
            loop = std::min(loop, mir.targetOf(mir[ref]));
        } else if (isMaker(mir[ref].op) && ref > loop) {
            makers.push_back(ref);
        }
    }
    std::ranges::reverse(makers);
    if (makers.size() > kMostMakers) makers.resize(kMostMakers);
    return makers;
}

// Can looking for the name run code that gets the object, or give one that nobody follows?
bool mayCall(const MirInstruction& maker, const MirInstruction& access) {
    if (maker.op == MirOp::kNewActivation || maker.op == MirOp::kNewFunction) return true;
    if (maker.op == MirOp::kNewArray) {
        return access.op != MirOp::kGetNamed || access.namedWay() != NamedWay::kArrayLength;
    }
    const Traits* type = maker.op == MirOp::kNewPlain ? maker.shape()->type.get() : maker.type();
    const Multiname& name = access.site()->name;
    const Binding binding = name.isBinding() ? type->findBinding(name) : Binding(Binding::kAmbiguous, 0);
    return binding && !binding.isSlot();
}

// What a record does with an object among its inputs.
enum class Fate : uint8_t {
    kStays,   // where it is
    kIsKept,  // by the record's result, or by a variable
    kIsPut,   // into what the first input is, or is the address of
    kLeaves,  // for where it can't be followed
};

Fate fateOf(const Mir& mir, const MirInstruction& record, size_t input) {
    const auto isConstant = [&](Ref other) { return mir[other].op == MirOp::kImm; };
    switch (record.op) {
        case MirOp::kDef:
        case MirOp::kBox:
        case MirOp::kAdd:
        case MirOp::kAnd:
        case MirOp::kOr:
        case MirOp::kUintToLong:
        case MirOp::kAtomToValue:
        case MirOp::kObjectOf:
        case MirOp::kObjectIn:
        case MirOp::kCast:
        case MirOp::kInstanceOf:
        case MirOp::kNullCheck:
        case MirOp::kEither:
            return Fate::kIsKept;
        case MirOp::kLoad:
            return record.leadsToScope() ? Fate::kIsKept : Fate::kStays;
        case MirOp::kCompareInt:
        case MirOp::kCompareUint:  // one and the same function may stand for two
            return isConstant(record.in[0]) || isConstant(record.in[1]) ? Fate::kStays : Fate::kLeaves;
        case MirOp::kAnyCompare: {
            const MirInstruction& other = mir[record.in[1 - input]];
            const bool isNothing = other.op == MirOp::kImm && other.value().isNullOrUndefined();
            return isNothing ? Fate::kStays : Fate::kLeaves;
        }
        case MirOp::kValueToBool:
        case MirOp::kIncrease:
        case MirOp::kReturn:  // then there is no next one
            return Fate::kStays;
        case MirOp::kNewActivation:
            return Fate::kStays;
        case MirOp::kInherits:
            return input == 0 ? Fate::kStays : Fate::kLeaves;
        case MirOp::kNewFunction:
            return Fate::kIsKept;
        case MirOp::kStore:
        case MirOp::kSetAtom:
        case MirOp::kSetPointer:
        case MirOp::kStartPlace:
        case MirOp::kStartElement:
        case MirOp::kGetNamed:
        case MirOp::kSetNamed:
            return input == 1 ? Fate::kIsPut : Fate::kStays;
        case MirOp::kGetElement:
        case MirOp::kSetElement: {  // a name might be that of a method
            const bool isElement = mir[record.in[1]].kind != Kind::kValue;
            return isElement && (input == 0 || input == MirInstruction::kHolder) ? Fate::kStays
                                                                                 : Fate::kLeaves;
        }
        default:
            return Fate::kLeaves;
    }
}

// Numbers the variables that may hold something of a maker's objects, from 1 on. All others have 0, as
// long as a few turns find out which these are.
std::vector<uint32_t> numberHolders(const Mir& mir) {
    std::vector<uint32_t> numbers(mir.variableCount);
    std::vector<bool> mayBe(mir.end());  // by record
    uint32_t count = 0, before;
    int turn = 0;
    do {
        before = count;
        for (Ref ref = 1; ref < mir.end(); ++ref) {
            const MirInstruction& record = mir[ref];
            bool isHeld = isMaker(record.op) || (record.op == MirOp::kUse && numbers[record.variable()]);
            for (size_t input = 0; input < record.in.size(); ++input)
                isHeld |= mayBe[record.in[input]] && fateOf(mir, record, input) != Fate::kLeaves;
            mayBe[ref] = isHeld;
            if (record.op == MirOp::kDef && isHeld && !numbers[record.variable()])
                numbers[record.variable()] = ++count;
        }
    } while (count != before && ++turn < kMostTurns);
    if (count != before) std::iota(numbers.begin(), numbers.end(), 1);
    return numbers;
}

// Follows the objects from block to block until nothing changes. A throw can come from anywhere, so handlers
// learn of each change.
class Whereabouts {
  public:
    Whereabouts(const Mir& mir, const std::vector<Ref>& makers)
        : mir_(mir),
          makers_(makers),
          contents_(makers.size()),
          scopes_(makers.size()),
          ofRecord_(mir.end()),
          holderNumbers_(numberHolders(mir)),
          state_(std::ranges::max(holderNumbers_) + 1),
          atLabels_(mir.labels.size() * state_.size()) {
        const Makers all = ~Makers{0} >> (kMostMakers - makers.size());
        for (int turn = 0; changed_ && lost_ != all; ++turn) turn < kMostTurns ? follow() : lose(all);
        // A function for other scopes is another one.
        for (size_t i = 0; i < makers.size(); ++i) {
            if (scopes_[i] & lost_) lost_ |= Makers{1} << i;
        }
    }

    // Whose objects go elsewhere, or are still in use when the next one has been made.
    Makers lost() const { return lost_; }

  private:
    struct Known {
        Makers objects = 0;  // whose it may be
        Makers old = 0;      // and of whom it may be, or lead to, an earlier one

        Known operator|(Known other) const { return {objects | other.objects, old | other.old}; }
        bool operator==(const Known&) const = default;
    };
    using State = std::vector<Known>;  // by holder, or by record

    void follow() {
        changed_ = isSeldom_ = false;
        std::ranges::fill(state_, Known());
        holders_.clear();
        scopesGiven_ = {};
        size_t next = 0;  // of the makers
        for (Ref ref = 1; ref < mir_.end(); ++ref) {
            const MirInstruction& record = mir_[ref];
            if (record.op == MirOp::kBlock) begin(record);
            if (record.op == MirOp::kJumpTable) {
                for (LabelId target : mir_.targetsOf(record)) merge(target);
            } else if (isBranch(record.op)) {
                merge(record.label());
            }
            if (record.op == MirOp::kJump || record.op == MirOp::kReturn) std::ranges::fill(state_, Known());
            pass(ref);
            if (next < makers_.size() && makers_[next] == ref) make(ref, next++);
        }
    }

    // Where code seldom comes, the makers know of no objects any more.
    void begin(const MirInstruction& block) {
        merge(block.label());
        std::ranges::copy(stateAt(block.label()), state_.begin());
        isSeldom_ = block.isSeldom();
        if (!isSeldom_) return;
        for (Known& known : state_) known.objects = 0;
    }

    void merge(LabelId label) {
        const std::span<Known> known = stateAt(label);
        for (size_t holder = 0; holder < known.size(); ++holder) add(known[holder], state_[holder]);
    }

    std::span<Known> stateAt(LabelId label) {
        return std::span(atLabels_).subspan(label * state_.size(), state_.size());
    }

    template <class T>
    void add(T& to, T more) {
        changed_ |= (to | more) != to;
        to = to | more;
    }

    void pass(Ref ref) {
        const MirInstruction& record = mir_[ref];
        Known result = record.op == MirOp::kUse ? state_[holderNumbers_[record.variable()]] : Known();
        if (record.op == MirOp::kUse && record.givesBack())
            result.objects = 0;  // the interpreter's from now on
        for (size_t input = 0; input < record.in.size(); ++input) {
            const Ref given = record.in[input];
            const bool isScopes = mir_[given].op == MirOp::kArea && mir_[given].area() == FrameArea::kScopes;
            Known known =
                isScopes && record.op != MirOp::kStore ? std::exchange(scopesGiven_, {}) : ofRecord_[given];
            if (known == Known()) continue;
            if (isSeldom_) known.objects = 0;
            result = result | handOver(record, input, known);
        }
        ofRecord_[ref] = result;
        if (result != Known()) holders_.push_back(ref);
        if (record.op != MirOp::kDef || !holderNumbers_[record.variable()]) return;
        state_[holderNumbers_[record.variable()]] = result;
        for (LabelId handler : mir_.handlers)
            add(stateAt(handler)[holderNumbers_[record.variable()]], result);
    }

    // Answers with what the record's result may be of that.
    Known handOver(const MirInstruction& record, size_t input, Known known) {
        const Fate fate = fateOf(mir_, record, input);
        if (fate == Fate::kIsKept) return record.op == MirOp::kLoad ? known | scopesOf(known) : known;
        lost_ |= known.old;
        if (fate == Fate::kLeaves) lose(known.objects);
        if (fate == Fate::kIsPut) put(record, known.objects);
        const bool isNamed = record.op == MirOp::kGetNamed || record.op == MirOp::kSetNamed;
        Known found;
        forEach(known.objects, [&](size_t i) {
            if (isNamed && mayCall(mir_[makers_[i]], record)) lose(Makers{1} << i);
            found.objects |= contents_[i];
        });
        return found;
    }

    Known scopesOf(Known function) const {
        Known scopes;
        forEach(function.objects, [&](size_t i) { scopes.objects |= scopes_[i]; });
        return scopes;
    }

    template <class Visit>
    void forEach(Makers makers, Visit visit) const {
        for (size_t i = 0; i < makers_.size(); ++i) {
            if (makers >> i & 1) visit(i);
        }
    }

    // With all that can be reached from there.
    Makers reachedFrom(Makers objects) const {
        Makers all = objects, before;
        do {
            before = all;
            forEach(before, [&](size_t i) { all |= contents_[i] | scopes_[i]; });
        } while (all != before);
        return all;
    }

    void lose(Makers objects) { lost_ |= reachedFrom(objects); }

    // Into another such object, or among the scopes of the next function. A call-stack node is gone with the
    // method.
    void put(const MirInstruction& record, Makers objects) {
        Ref target = record.in[0];
        const MirInstruction& area = mir_[target];
        if (area.op == MirOp::kArea) {
            if (area.area() == FrameArea::kScopes) {
                scopesGiven_.objects |= objects;
            } else if (!isNode(area.area())) {
                lose(objects);
            }
            return;
        }
        const auto isPath = [](MirOp op) {
            return op == MirOp::kAdd || op == MirOp::kCast || op == MirOp::kBox;
        };
        while (isPath(mir_[target].op)) target = mir_[target].in[0];
        const auto found = std::ranges::lower_bound(makers_, target);
        if (found == makers_.end() || *found != target) return lose(objects);
        add(contents_[static_cast<size_t>(found - makers_.begin())], objects);
    }

    // Whatever may lead to an object of that maker leads to an earlier one now. But a function is the same as
    // the last one as long as it has the same scopes.
    void make(Ref made, size_t maker) {
        const Makers objects = Makers{1} << maker;
        lost_ |= ofRecord_[made].old;
        if (mir_[made].op == MirOp::kNewFunction) {
            add(scopes_[maker], ofRecord_[made].objects);
        } else {
            Makers leading = 0;
            for (size_t i = 0; i < makers_.size(); ++i) {
                if (reachedFrom(Makers{1} << i) & objects) leading |= Makers{1} << i;
            }
            const auto age = [&](Known& known) {
                if (known.objects & leading) known.old |= objects;
            };
            for (Ref holder : holders_) age(ofRecord_[holder]);
            std::ranges::for_each(state_, age);
            for (LabelId handler : mir_.handlers) merge(handler);
        }
        ofRecord_[made].objects = objects;
        holders_.push_back(made);
    }

    const Mir& mir_;
    const std::vector<Ref>& makers_;         // in order
    std::vector<Makers> contents_, scopes_;  // by maker
    State ofRecord_;
    std::vector<uint32_t> holderNumbers_;  // by variable
    State state_;
    std::vector<Ref> holders_;  // the records so far that may be an object
    Known scopesGiven_;         // to the next function
    State atLabels_;            // one state after the other
    Makers lost_ = 0;
    bool changed_ = true, isSeldom_ = false;
};

// Finds which places of a new object are filled first, in the block that makes it. What is put there before
// something else is left out. Nobody sees the object before that, though code may leave for a seldom block:
// it does so only from a constructor that has not stored anything yet, and which begins anew there.
class FirstStores {
  public:
    FirstStores(Mir& mir, Ref made) : mir_(mir), places_{{made, 0}} {
        for (Ref ref = made + 1; ref < mir.end() && pass(ref); ++ref) continue;
    }

    std::map<int64_t, MirOp> places() const {
        std::map<int64_t, MirOp> found;
        for (const auto& [place, store] : stores_) found[place] = mir_[store].op;
        return found;
    }

  private:
    // False when the object may be read from here on.
    bool pass(Ref ref) {
        const MirInstruction& record = mir_[ref];
        if (record.op == MirOp::kBlock || record.op == MirOp::kJumpTable || record.op == MirOp::kReturn ||
            (isBranch(record.op) && !mir_[mir_.targetOf(record)].isSeldom())) {
            return false;
        }
        if (record.op == MirOp::kUse) return !variables_.contains(record.variable());
        const auto known = places_.find(record.in[0]);
        const auto isObject = [&](Ref input) { return places_.contains(input); };
        if (std::any_of(record.in.begin() + 1, record.in.end(), isObject)) return false;
        if (known == places_.end()) return true;
        switch (record.op) {
            case MirOp::kDef:
                variables_.insert(record.variable());
                return true;
            case MirOp::kCast:
            case MirOp::kBox:
                places_[ref] = known->second;
                return true;
            case MirOp::kAdd:
                places_[ref] = known->second + mir_[record.in[1]].number;
                return mir_[record.in[1]].op == MirOp::kImm;
            case MirOp::kStore:
            case MirOp::kSetAtom:
            case MirOp::kSetPointer:
                store(known->second + (record.op == MirOp::kStore ? record.displacement() : 0), ref);
                return true;
            default:
                return record.op == MirOp::kLoad && record.effect == Effect::kPure;  // of what every one has
        }
    }

    void store(int64_t place, Ref ref) {
        const auto [before, isFirst] = stores_.try_emplace(place, ref);
        if (!isFirst && mir_[before->second].op == MirOp::kStore)
            mir_.records[std::exchange(before->second, ref)] = {.op = MirOp::kImm, .kind = Kind::kWord};
    }

    Mir& mir_;
    std::map<Ref, int64_t> places_;  // by record: which of the object's it is the address of
    std::map<int64_t, Ref> stores_;  // the newest into each
    std::set<uint32_t> variables_;   // that hold the object
};

}  // namespace

// A literal gives each of its places a new value.
static void replacePlaces(Mir& mir, Ref made) {
    if (mir[made].op != MirOp::kNewPlain) return;
    const uint32_t count = mir[made].shape()->count;
    for (Ref ref = made + 1, found = 0; found < count; ++ref) {
        MirInstruction& record = mir.records[ref];
        if (record.op != MirOp::kStartPlace || record.in[0] != made) continue;
        record.variant = true;
        record.routine = Routine::kReplacePlace;
        ++found;
    }
}

void findRemaking(Mir& mir) {
    const std::vector<Ref> makers = findMakers(mir);
    if (makers.empty() || mir.labels.size() * mir.variableCount > kMostStates) return;
    const Makers lost = Whereabouts(mir, makers).lost();
    for (size_t i = 0; i < makers.size(); ++i) {
        if (lost >> i & 1) continue;
        mir.lastMade.push_back({mir.variableCount++, FirstStores(mir, makers[i]).places()});
        mir.records[makers[i]].variant = static_cast<LastMadeId>(mir.lastMade.size());
        replacePlaces(mir, makers[i]);
    }
}

}  // namespace ork2::jit
