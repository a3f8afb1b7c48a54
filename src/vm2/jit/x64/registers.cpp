#include "vm2/jit/x64/registers.h"

#include <bit>
#include <cassert>
#include <utility>

#include "vm2/core/print_writer.h"

namespace ork2::jit {

using namespace x64;

namespace {

constexpr uint32_t kSlotSize = 8;
constexpr uint32_t kGeneralTemporaries = 1 << kRsi | 1 << kRdi | 1 << kR8 | 1 << kR9 | 1 << kR10 | 1 << kR11;
constexpr int kDoubleTemporaryCount = 7, kLoopDoubleCount = 7;
constexpr uint32_t kDoubleTemporaries = ((1u << kDoubleTemporaryCount) - 1) << kFirstXmm;

Operand asOperand(AnyReg reg) {
    return reg < kFirstXmm ? Operand(asGeneral(reg)) : Operand(asXmm(reg));
}

template <class Visit>
void forEachIn(uint32_t set, Visit visit) {
    for (; set; set &= set - 1) visit(static_cast<AnyReg>(std::countr_zero(set)));
}

}  // namespace

// --- The frame

Frame::Frame(const Mir& mir) : homes_(mir.variableCount) {
    for (size_t i = 0; i < areas_.size(); ++i) areas_[i] = allocate(mir.areaSizes[i]);
    homes_[mir.envVariable] = offsetOf(FrameArea::kCallStackNode);
}

int32_t Frame::allocate(uint32_t size) {
    used_ += (size + kSlotSize - 1) & ~(kSlotSize - 1);
    return -static_cast<int32_t>(used_);
}

Operand Frame::home(int64_t variable) {
    int32_t& offset = homes_[variable];
    if (!offset) offset = allocate(kSlotSize);
    return at(kRbp, offset);
}

// --- Where values lie

Registers::Registers(const Mir& mir, const Liveness& liveness, Frame& frame, Assembler& assembler,
                     PrintWriter* listing)
    : mir_(mir),
      liveness_(liveness),
      frame_(frame),
      as_(assembler),
      listing_(listing),
      places_(mir.end()),
      residents_(mir.variableCount),
      pinned_(mir.variableCount, kNoRegister) {}

uint32_t Registers::temporariesFor(Kind kind) {
    return kind == Kind::kDouble ? kDoubleTemporaries : kGeneralTemporaries;
}

bool Registers::liesElsewhere(Ref value) const {
    return isConstant(mir_[value].op) || places_[value].variable >= 0 || places_[value].spill;
}

Operand Registers::elsewhere(Ref value) {
    const Place& place = places_[value];
    assert(liesElsewhere(value));  // a value ends with its block
    if (isConstant(mir_[value].op)) return as_.constant(static_cast<uint64_t>(mir_[value].number));
    if (place.variable < 0) return at(kRbp, place.spill);
    const AnyReg pinned = pinned_[place.variable];
    return pinned == kNoRegister ? frame_.home(place.variable) : asOperand(pinned);
}

void Registers::move(AnyReg to, Operand from, Kind kind) {
    const bool fromRegister = from.kind == Operand::kRegister;
    if (kind == Kind::kDouble) {
        if (!fromRegister || from.base != asXmm(to))
            as_.sse(fromRegister ? kMovapd : kMovsd, asXmm(to), from);
    } else if (!fromRegister || from.base != to) {
        as_.mov(widthOf(kind), asGeneral(to), from);
    }
}

void Registers::store(Operand to, AnyReg from, Kind kind) {
    kind == Kind::kDouble ? as_.sse(kMovsdStore, asXmm(from), to)
                          : as_.store(widthOf(kind), to, asGeneral(from));
}

void Registers::restore(AnyReg to, Ref value) {
    const MirInstruction& record = mir_[value];
    if (record.op == MirOp::kArea) {
        as_.lea(Width::k32, asGeneral(to), at(kRbp, frame_.offsetOf(record.area())));
    } else if (record.op == MirOp::kImm && record.kind != Kind::kDouble) {
        as_.movImm(asGeneral(to), static_cast<uint64_t>(record.number));
    } else {
        move(to, elsewhere(value), record.kind);
    }
}

void Registers::copy(AnyReg to, Ref value) {
    const AnyReg from = places_[value].reg;
    from == kNoRegister ? restore(to, value) : move(to, asOperand(from), mir_[value].kind);
}

// --- Temporaries

void Registers::hold(AnyReg reg, Ref value) {
    holders_[reg] = value;
    places_[value].reg = reg;
    locked_ |= 1u << reg;
}

int32_t Registers::newSpill() {
    if (freeSpills_.empty()) freeSpills_.push_back(frame_.allocate(kSlotSize));
    const int32_t spill = freeSpills_.back();
    freeSpills_.pop_back();
    return spill;
}

void Registers::spill(Ref value, const char* why) {
    if (liesElsewhere(value)) return;
    if (listing_) listing_->format("%s @%d\n", why, value);
    ++statistics_.spills;
    Place& place = places_[value];
    place.spill = newSpill();
    store(at(kRbp, place.spill), place.reg, mir_[value].kind);
}

AnyReg Registers::take(Kind kind) {
    AnyReg best = kNoRegister;
    uint64_t bestGain = 0;
    forEachIn(temporariesFor(kind) & ~locked_, [&](AnyReg reg) {
        const Ref holder = holders_[reg];
        const uint64_t gain =
            !holder ? UINT64_MAX : uint64_t{liesElsewhere(holder)} << 32 | liveness_.lastUse(holder);
        if (gain > bestGain) best = reg, bestGain = gain;
    });
    assert(best != kNoRegister);
    if (const Ref victim = std::exchange(holders_[best], 0)) {
        spill(victim, "STEAL any");
        places_[victim].reg = kNoRegister;
        ++statistics_.steals;
    }
    return best;
}

void Registers::release(Ref value) {
    Place& place = places_[value];
    if (place.reg != kNoRegister && holders_[place.reg] == value) holders_[place.reg] = 0;
    if (place.spill) freeSpills_.push_back(place.spill);
    if (place.variable >= 0) residents_[place.variable] = 0;
    place = {};
}

void Registers::end() {
    for (Ref input : mir_[current_].in) {
        if (input && !livesOn(input)) release(input);
    }
    if (!livesOn(current_)) {
        release(current_);
    } else if (!isConstant(mir_[current_].op)) {
        living_.push_back(current_);
    }
    locked_ = 0;
    if (!listing_) return;
    listActive(kGeneralTemporaries);
    listActive(kDoubleTemporaries);
}

void Registers::listActive(uint32_t set) {
    static constexpr const char* kNames[] = {"eax", "ecx", "edx", "ebx", "esp",  "ebp",
                                             "esi", "edi", "r8d", "r9d", "r10d", "r11d"};
    int busy = 0;
    forEachIn(set, [&](AnyReg reg) {
        if (!holders_[reg]) return;
        if (!busy++) listing_->write("                                 active: ");
        reg < kFirstXmm ? listing_->write(kNames[reg]) : listing_->format("xmm%d", reg - kFirstXmm);
        listing_->format("(@%d-@%d) ", holders_[reg], liveness_.lastUse(holders_[reg]));
    });
    const bool isFull = busy == std::popcount(set);
    statistics_.timesFull += isFull;
    if (busy) listing_->write(isFull ? " *\n" : "\n");
}

AnyReg Registers::inRegister(Ref input) {
    const Place& place = places_[input];
    if (place.variable >= 0 && pinned_[place.variable] != kNoRegister) return pinned_[place.variable];
    if (place.reg == kNoRegister) {
        const AnyReg reg = take(mir_[input].kind);
        restore(reg, input);
        hold(reg, input);
        statistics_.reloads += !isConstant(mir_[input].op);
    }
    locked_ |= 1u << place.reg;
    return place.reg;
}

Operand Registers::operand(Ref input) {
    const bool isWordConstant = isConstant(mir_[input].op) && mir_[input].kind == Kind::kWord;
    return places_[input].reg != kNoRegister || isWordConstant ? asOperand(inRegister(input))
                                                               : elsewhere(input);
}

AnyReg Registers::forResult() {
    for (Ref input : mir_[current_].in) {
        if (input && places_[input].reg != kNoRegister) locked_ |= 1u << places_[input].reg;
    }
    hold(take(mir_[current_].kind), current_);
    return places_[current_].reg;
}

AnyReg Registers::forResultFrom(Ref input) {
    const AnyReg own = places_[input].reg;
    if (own != kNoRegister && !livesOn(input)) {
        hold(own, current_);
        return own;
    }
    const AnyReg result = forResult();
    copy(result, input);
    return result;
}

AnyReg Registers::forResultAfterInputs() {
    for (Ref input : mir_[current_].in) {
        const AnyReg own = input ? places_[input].reg : kNoRegister;
        if (own != kNoRegister && !livesOn(input) && temporariesFor(mir_[current_].kind) >> own & 1) {
            hold(own, current_);
            return own;
        }
    }
    return forResult();
}

void Registers::arrivesIn(AnyReg reg) {
    assert(!holders_[reg]);
    hold(reg, current_);
}

// --- Variables

void Registers::evictFromVariable(Ref value) {
    Place& place = places_[value];
    if (place.reg == kNoRegister) {
        const AnyReg reg = take(mir_[value].kind);
        restore(reg, value);
        hold(reg, value);
    }
    residents_[std::exchange(place.variable, -1)] = 0;
}

void Registers::use(int64_t variable) {
    if (const Ref resident = residents_[variable]) evictFromVariable(resident);
    places_[current_].variable = static_cast<int32_t>(variable);
    residents_[variable] = current_;
}

void Registers::def(int64_t variable, Ref value) {
    if (residents_[variable] == value) return;
    if (const Ref resident = residents_[variable]) evictFromVariable(resident);

    const MirInstruction& record = mir_[value];
    const AnyReg pinned = pinned_[variable];
    if (pinned != kNoRegister) {
        copy(pinned, value);
        store(frame_.home(variable), pinned, record.kind);
    } else if (record.op == MirOp::kImm && record.kind == Kind::kWord) {
        as_.storeImm(Width::k32, frame_.home(variable), static_cast<int32_t>(record.number));
    } else {
        store(frame_.home(variable), inRegister(value), record.kind);
    }
    if (!liesElsewhere(value)) {
        places_[value].variable = static_cast<int32_t>(variable);
        residents_[variable] = value;
    }
}

// --- Detours. What lives on has a place of its own on the way through one.

void Registers::saveForDetour(const Detour& detour) {
    std::erase_if(living_, [&](Ref value) { return !livesOn(value); });
    for (Ref value : living_) {
        if (value >= detour.start || !livesBeyond(value, detour.call)) continue;
        const Kind kind = mir_[value].kind;
        const AnyReg scratch = kind == Kind::kDouble ? anyReg(kXmm15) : AnyReg{kRax};
        const auto [kept, isNew] = keptForDetour_.try_emplace(value);
        if (isNew) kept->second = newSpill();
        const AnyReg own = places_[value].reg;
        if (own == kNoRegister) move(scratch, elsewhere(value), kind);
        store(at(kRbp, kept->second), own == kNoRegister ? scratch : own, kind);
    }
}

// What the main way has where it goes on is kept in mind. The detour itself finds all in memory.
void Registers::startDetour(const Detour& detour) {
    std::erase_if(living_, [&](Ref value) { return !livesOn(value); });
    afterDetour_.clear();
    for (Ref value : living_) {
        if (livesBeyond(value, detour.done)) afterDetour_.emplace_back(value, places_[value]);
    }
    startBlock();
    for (Ref value : living_) {
        Place& place = places_[value];
        if (place.variable >= 0) residents_[place.variable] = 0;
        if (place.spill && !livesBeyond(value, detour.done)) freeSpills_.push_back(place.spill);
        const auto kept = keptForDetour_.find(value);
        place = {.spill = kept == keptForDetour_.end() ? 0 : kept->second};
    }
}

void Registers::restoreFromDetour(const Detour& detour, Ref given) {
    const bool isReal = given && mir_[given].kind == Kind::kDouble;
    const AnyReg result = isReal ? anyReg(kXmm14) : AnyReg{kRax};
    if (given) copy(result, given);
    for (const auto& [value, place] : afterDetour_) {
        const Kind kind = mir_[value].kind;
        const AnyReg scratch = kind == Kind::kDouble ? anyReg(kXmm15) : AnyReg{kRcx};
        const AnyReg reg = place.reg == kNoRegister ? scratch : place.reg;
        move(reg, value == detour.result ? asOperand(result) : at(kRbp, keptForDetour_.at(value)), kind);
        if (place.spill) store(at(kRbp, place.spill), reg, kind);
        if (place.variable < 0) continue;
        store(frame_.home(place.variable), reg, kind);
        if (pinned_[place.variable] != kNoRegister) move(pinned_[place.variable], asOperand(reg), kind);
    }
}

void Registers::endDetour() {
    startBlock();
    living_.clear();
    for (const auto& [value, place] : afterDetour_) {
        if (const auto kept = keptForDetour_.find(value); kept != keptForDetour_.end())
            freeSpills_.push_back(kept->second);
        places_[value] = place;
        if (place.reg != kNoRegister) holders_[place.reg] = value;
        if (place.variable >= 0) residents_[place.variable] = value;
        living_.push_back(value);
    }
    keptForDetour_.clear();
}

// --- Calls

Operand Registers::saveSlot(AnyReg reg) {
    if (!saveSlots_[reg]) saveSlots_[reg] = frame_.allocate(kSlotSize);
    return at(kRbp, saveSlots_[reg]);
}

void Registers::saveAroundColdCall() {
    forEachIn(kGeneralTemporaries | kDoubleTemporaries, [&](AnyReg reg) {
        const Ref value = holders_[reg];
        if (value && value != current_ && livesOn(value) && !liesElsewhere(value))
            store(saveSlot(reg), reg, mir_[value].kind);
    });
}

void Registers::restoreAfterColdCall() {
    if (loop_) loadVariablesOf(*loop_, true);
    forEachIn(kGeneralTemporaries | kDoubleTemporaries, [&](AnyReg reg) {
        const Ref value = holders_[reg];
        if (!value || value == current_ || !livesOn(value)) return;
        liesElsewhere(value) ? restore(reg, value) : move(reg, saveSlot(reg), mir_[value].kind);
    });
}

void Registers::saveBeforeCall() {
    for (Ref value : holders_) {
        if (value && livesOn(value)) spill(value, "SAVE scratch");
    }
}

void Registers::forgetAfterCall() {
    startBlock();
    if (loop_) loadVariablesOf(*loop_, true);
}

// --- Blocks and loops

void Registers::startBlock() {
    for (Ref& value : holders_) {
        if (value) places_[std::exchange(value, 0)].reg = kNoRegister;
    }
    locked_ = 0;
}

template <class Visit>
void Registers::forEachPinned(const Loop& loop, Visit visit) {
    size_t words = 0;
    int doubles = 0;
    for (const Loop::Variable& variable : loop.variables) {
        if (variable.kind != Kind::kDouble && words < kLoopRegisters.size()) {
            visit(variable, kLoopRegisters[words++]);
        } else if (variable.kind == Kind::kDouble && doubles < kLoopDoubleCount) {
            visit(variable, static_cast<AnyReg>(kFirstXmm + kDoubleTemporaryCount + doubles++));
        }
    }
}

void Registers::enterLoop(const Loop* loop) {
    if (loop_)
        forEachPinned(*loop_,
                      [&](Loop::Variable variable, AnyReg) { pinned_[variable.number] = kNoRegister; });
    loop_ = loop;
    if (loop_)
        forEachPinned(*loop_, [&](Loop::Variable variable, AnyReg reg) { pinned_[variable.number] = reg; });
}

void Registers::loadVariablesOf(const Loop& loop, bool onlyDoubles) {
    forEachPinned(loop, [&](Loop::Variable variable, AnyReg reg) {
        if (!onlyDoubles || variable.kind == Kind::kDouble)
            move(reg, frame_.home(variable.number), variable.kind);
    });
}

}  // namespace ork2::jit
