/*
 * Translates a method's MIR to x86-64 code, walking the records once in order and passing each
 * live one to the emitter for its op. The prologue takes the frame, tests the stack and fills some
 * variables' homes before the first record's code runs. During the walk the current record, loop
 * and node are shared state, from which blocks and jumps decide where loop variables are loaded
 * and where a detour's code goes. Handlers are entered through one landing, written after the
 * walk. The frame size is filled in last, because the landing reserves stack too.
 */
#include "vm2/jit/x64/generator.h"

#include <algorithm>

#include "vm2/core/core.h"
#include "vm2/core/print_writer.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/frame_layout.h"
#include "vm2/jit/mir/listing.h"

namespace ork2::jit {

using namespace x64;

namespace {

// The stack is tested after the frame has been taken; this much and the error's own frames fit below the
// limit.
constexpr uint32_t kMaxFrameSize = 64 << 10;
// The padding goes before a loop's first label, so the way in from above may run through it, but
// not the rounds of the loop.
constexpr uint32_t kLoopAlignment = 32;
// Spacing in bytes of the registers that the prologue saves; the epilogue must read them back with
// the same one.
constexpr int32_t kRegisterSize = 8;

// Where the prologue leaves the Incoming values.
constexpr Reg kIncoming[] = {kRdi, kRsi, kR8};

}  // namespace

// Only the core and one layout value are taken from the toplevel; the toplevel itself is not kept.
Generator::Generator(const Mir& mir, const Liveness& liveness, const Toplevel& toplevel, Assembler& assembler,
                     PrintWriter* listing)
    : mir_(mir),
      liveness_(liveness),
      core_(toplevel.core()),
      startOfPlain_(Layout::startOfPlain(toplevel)),
      as_(assembler),
      listing_(listing),
      loops_(findInnermostLoops(mir, liveness)),
      frame_(mir),
      registers_(mir, liveness, frame_, assembler, listing) {}

std::span<const uint8_t> Generator::generate() {
    as_.clear();
    // Every block has its label before the walk, so a forward jump can name a block that is bound
    // later.
    labels_.resize(mir_.labels.size());
    for (Label& label : labels_) label = as_.newLabel();
    prologue();
    // Ref 0 is passed over; translation starts at record 1.
    for (current_ = 1; current_ < mir_.end(); ++current_) {
        // Tested before dead records are skipped, so loop_ is null as soon as the walk has left a
        // loop, even if the first record behind it is dead. block() counts on this.
        if (loop_ && !loop_->contains(current_)) registers_.enterLoop(loop_ = nullptr);
        if (liveness_.isDead(current_)) continue;
        if (listing_) {
            formatIns(listing_->format("\n@%d ", current_), mir_, current_);
            listing_->writeChar('\n');
        }
        registers_.begin(current_);
        select(mir_[current_]);
        registers_.end();
        // An emitter may have done the work of later records as well. If record 10 sets lastDone_
        // to 12, the walk goes on at 13; an older, smaller lastDone_ changes nothing.
        current_ = std::max(current_, lastDone_);
    }
    as_.trap();  // the last record returns, jumps or throws
    // protect() has put the address of landing_ into the code, so a method with handlers must get
    // that label bound.
    if (!mir_.handlers.empty()) land();
    writeRecounting();
    writeSearching();
    // The limit itself still passes: 65536 bytes are accepted, 65537 give an empty span.
    if (frame_.size() > kMaxFrameSize) return {};
    // One site is in the prologue and, with handlers, another in land(). Both take the same size,
    // so that rsp stands at the same place after a throw as before it.
    for (uint32_t site : frameSizeSites_) as_.setReserved(site, frame_.size());
    return as_.finish();
}

// On entry rdi holds the environment and rdx the arguments. Nodes and saved registers are
// addressed from rbp, so it is set up before they are written.
void Generator::prologue() {
    as_.push(kRbp);
    as_.mov(Width::k64, kRbp, kRsp);
    frameSizeSites_.push_back(as_.reserveStack());
    // The overflow throw takes the environment, so its home is filled before the stack test can
    // jump away.
    as_.store(Width::k64, frame_.home(mir_.envVariable), kRdi);
    // Addresses are unsigned, hence the jump on below and not on less. An rsp equal to the limit
    // passes.
    as_.alu(Alu::kCmp, Width::k64, kRsp, at(kNoReg, addressOf(&core_.stackLimit)));
    as_.jump(Cond::kBelow, throwing(Routine::kStackOverflow));
    as_.mov(Width::k64, kIncoming[static_cast<int>(Incoming::kArguments)], kRdx);
    keepScopes();
    linkNodesInside();

    // A throw that lands here has passed by those who would have put the registers back.
    if (!mir_.handlers.empty()) savedRegisterCount_ = kLoopRegisters.size();
    // A running maximum over the loops, capped by the number of loop registers: wants of 2, 5 and
    // 3 give 5 if there are that many. Doubles are not counted, since the registers saved here are
    // general ones. With handlers the count is at its cap already and stays there.
    for (const Loop& loop : loops_) {
        const size_t wanted =
            loop.variables.size() - std::ranges::count(loop.variables, Kind::kDouble, &Loop::Variable::kind);
        savedRegisterCount_ = std::clamp(wanted, savedRegisterCount_, kLoopRegisters.size());
    }
    forgetLastMade();
    // Three registers take 24 bytes, and register i lies at savedRegisters_ + 8 * i from rbp. They
    // are saved before the code of a loop can overwrite them.
    savedRegisters_ = frame_.allocate(static_cast<uint32_t>(savedRegisterCount_ * kRegisterSize));
    for (size_t i = 0; i < savedRegisterCount_; ++i) {
        as_.store(Width::k64, at(kRbp, savedRegisters_ + static_cast<int32_t>(i) * kRegisterSize),
                  kLoopRegisters[i]);
    }
}

// The environment is still in rdi.
void Generator::keepScopes() {
    // chainsOut counts the steps outward: 0 reads from the environment's own scope, 2 follows the
    // outer link twice. A 32-bit load clears the upper half of rax, so what it brings can be the
    // base address of the next load.
    for (const KeptScope& kept : mir_.keptScopes) {
        as_.mov(Width::k32, kRax, at(kRdi, Layout::kEnvScope));
        for (uint32_t i = 0; i < kept.chainsOut; ++i)
            as_.mov(Width::k32, kRax, at(kRax, Layout::kScopeOuter));
        as_.mov(Width::k32, kRax, at(kRax, static_cast<int32_t>(kept.offset)));
        // The field holds an atom; clearing its tag bits leaves the bare pointer for the variable.
        as_.aluImm(Alu::kAnd, Width::k32, kRax, ~static_cast<int32_t>(Atom::kTagMask));
        as_.store(Width::k32, frame_.home(kept.variable), kRax);
    }
}

// Each node inside has the one around it next, for as long as the frame lasts.
void Generator::linkNodesInside() {
    // Goes through the areas in the order of the enum, where area - 1 must be the node around this
    // one. An area of size zero ends the loop, so the nodes in use have to come first.
    const auto first = static_cast<size_t>(FrameArea::kNodesInside),
               last = static_cast<size_t>(FrameArea::kLastNodeInside);
    for (size_t area = first; area <= last && mir_.areaSizes[area]; ++area) {
        const int32_t node = frame_.offsetOf(static_cast<FrameArea>(area));
        as_.lea(Width::k64, kRax, at(kRbp, frame_.offsetOf(static_cast<FrameArea>(area - 1))));
        as_.store(Width::k64, at(kRbp, node + kNodeNext), kRax);
        // The new frame holds whatever was on the stack before, so file and line must be zeroed.
        forgetLine(static_cast<FrameArea>(area));
    }
    // Looks for a store into the line field of a node other than kCallStackNode. in[0] is looked
    // up before the op is tested, so it has to be a valid ref in records of other ops too.
    notesLinesInside_ = std::ranges::any_of(mir_.records, [&](const MirInstruction& record) {
        const MirInstruction& place = mir_[record.in[0]];
        return record.op == MirOp::kStore && place.op == MirOp::kArea && record.displacement() == kNodeLine &&
               isNode(place.area()) && place.area() != FrameArea::kCallStackNode;
    });
}

void Generator::forgetLine(FrameArea node) {
    for (const int32_t field : {kNodeFile, kNodeLine})
        as_.storeImm(Width::k64, at(kRbp, frame_.offsetOf(node) + field), 0);
}

// On the way inward the node may still hold file and line from an earlier stay, so they are
// cleared; on the way outward the outer node keeps its own. If no record notes lines inside, the
// zeros from the prologue still hold and no code is needed.
void Generator::within(FrameArea node) {
    if (node > node_ && notesLinesInside_) forgetLine(node);
    node_ = node;
}

void Generator::epilogue() {
    if (listing_) listing_->write("epilogue:\n");
    // Has to come before leave, which gives rbp back to the caller, as the saved values are found
    // through rbp. The result is in rax or xmm0 by now and must stay untouched.
    for (size_t i = 0; i < savedRegisterCount_; ++i) {
        as_.mov(Width::k64, kLoopRegisters[i],
                at(kRbp, savedRegisters_ + static_cast<int32_t>(i) * kRegisterSize));
    }
    as_.leave();
    as_.ret();
}

// There is no default: an op without a case emits nothing, so a new op needs its case here.
void Generator::select(const MirInstruction& record) {
    const bool isReal = record.kind == Kind::kDouble;
    switch (record.op) {
        case MirOp::kBlock:
            return block(record);
        case MirOp::kJump:
            return jump(record);
        case MirOp::kJumpEq:
        case MirOp::kJumpNe:
        case MirOp::kJumpLt:
        case MirOp::kJumpLe:
        case MirOp::kJumpNlt:
        case MirOp::kJumpNle:
            // The input is the compare whose flags are tested; its op tells signed, unsigned and
            // double apart. What wayTo writes goes into the cold section, so it does not come
            // between the compare and the jump.
            return jumpWhen(record.op, mir_[record.in[0]].op, wayTo(record.label()));
        case MirOp::kJumpTable:
            return jumpTable(record);
        case MirOp::kProtect:
            return protect();
        case MirOp::kReturn:
            return leave(record);
        case MirOp::kWithin:
            return within(record.area());

        case MirOp::kCompareInt:
        case MirOp::kCompareUint:
        case MirOp::kCompareReal:
            return compare(record);
        case MirOp::kEq:
        case MirOp::kNe:
        case MirOp::kLt:
        case MirOp::kLe:
            return outcome(record);
        case MirOp::kSelect:
            return choose(record);

        // Constants and areas are read from the MIR by the records that use them, and need no code
        // of their own.
        case MirOp::kImm:
        case MirOp::kArea:
        case MirOp::kCount:
            return;
        case MirOp::kArg:
            return incoming(record);
        case MirOp::kUse:
            return registers_.use(record.variable());
        case MirOp::kEither:
            return void(registers_.forResultFrom(record.in[0]));
        case MirOp::kDef:
            return registers_.def(record.variable(), record.in[0]);
        case MirOp::kLoad:
            return load(record);
        case MirOp::kStore:
            return store(record);
        // Adds to the 64-bit word in memory directly, so its value needs no register.
        case MirOp::kIncrease:
            return as_.aluImm(Alu::kAdd, Width::k64, address(record), 1);
        case MirOp::kOptionalArg:
            return optionalArgument(record);
        case MirOp::kMemoryLoad:
        case MirOp::kMemoryStore:
            return accessDomainMemory(record);
        case MirOp::kCall:
            return call(record);
        case MirOp::kCallMethod:
            return callMethod(record);

        case MirOp::kAdd:
        case MirOp::kSub:
        case MirOp::kMul:
        case MirOp::kNeg:
        case MirOp::kAbs:
        case MirOp::kSqrt:
        case MirOp::kFloor:
        case MirOp::kCeil:
        case MirOp::kAnd:
        case MirOp::kOr:
        case MirOp::kXor:
            return isReal ? realArithmetic(record) : integerArithmetic(record);
        case MirOp::kMin:
        case MirOp::kMax:
            return isReal ? realArithmetic(record) : chooseInteger(record);
        case MirOp::kDiv:
            return isReal ? realArithmetic(record) : divide(record);
        case MirOp::kRem:
            return isReal ? realRemainder(record) : divide(record);
        case MirOp::kShiftLeft:
        case MirOp::kShiftRight:
        case MirOp::kShiftZeros:
            return shift(record);

        case MirOp::kExtend8:
        case MirOp::kExtend16:
        case MirOp::kIntToLong:
        case MirOp::kUintToLong:
        case MirOp::kLowWord:
        case MirOp::kIntToReal:
        case MirOp::kUintToReal:
            return convert(record);
        case MirOp::kBox:
            return box(record);
        case MirOp::kAtomToValue:
            return atomToValue(record);
        case MirOp::kObjectOf:
            return objectOf(record);
        case MirOp::kObjectIn:
            return objectIn(record);

        case MirOp::kRealToInt:
            return realToInt(record);
        case MirOp::kValueToAtom:
            return valueToAtom(record);
        case MirOp::kValueToInt:
            return valueToInt(record);
        case MirOp::kValueToReal:
            return valueToReal(record);
        case MirOp::kValueToBool:
            return valueToBool(record);
        case MirOp::kCast:
            return cast(record);
        case MirOp::kInstanceOf:
            return instanceOf(record);
        case MirOp::kInherits:
            return inherits(record);
        case MirOp::kTextIn:
            return textIn(record);
        case MirOp::kNullCheck:
            return nullCheck(record);
        case MirOp::kAnyAdd:
        case MirOp::kAnySub:
        case MirOp::kAnyMul:
            return anyArithmetic(record);
        case MirOp::kAnyRem:
            return anyRemainder(record);
        case MirOp::kAnyChoose:
            return anyChoose(record);
        case MirOp::kAnyCompare:
            return anyCompare(record);
        case MirOp::kGetElement:
            return getElement(record);
        case MirOp::kSetElement:
            return setElement(record);
        case MirOp::kGetNamed:
            return getNamed(record);
        case MirOp::kSetNamed:
            return setNamed(record);
        case MirOp::kNewObject:
            return newObject(record);
        case MirOp::kNewPlain:
            return newPlain(record);
        case MirOp::kNewArray:
            return newArray(record);
        case MirOp::kNewActivation:
            return newActivation(record);
        case MirOp::kNewFunction:
            return newFunction(record);
        case MirOp::kStartElement:
            return startElement(record);
        case MirOp::kStartPlace:
            return startPlace(record);
        case MirOp::kSetAtom:
            return setAtom(record);
        case MirOp::kSetPointer:
            return setPointer(record);
        case MirOp::kCodeToReal:
            return codeToReal(record);
        case MirOp::kCharCode:
            return charCode(record);
        case MirOp::kCharAt:
            return charAt(record);
        case MirOp::kTextEqual:
            return textEqual(record);
        case MirOp::kArrayPush:
            return arrayPush(record);
        case MirOp::kArrayPop:
            return arrayPop(record);
        case MirOp::kArrayShift:
            return arrayShift(record);
        case MirOp::kTextUnit:
            return textUnit(record);
        case MirOp::kRecordCall:
            return recordCall(record);
        case MirOp::kIfEqual:
        case MirOp::kIfUnequal:
            return guard(record);
    }
}

// The value is already where the prologue left it, so registers_ is just told the register.
void Generator::incoming(const MirInstruction& record) {
    registers_.arrivesIn(kIncoming[static_cast<size_t>(record.incoming())]);
    // The prologue has stored the environment in the home of envVariable too, so this record
    // counts as a use of that variable.
    if (record.incoming() == Incoming::kEnv) registers_.use(mir_.envVariable);
}

// --- Blocks and jumps

const Loop* Generator::loopAround(Ref ref) const {
    // Finds the first loop that ends at or behind ref, then asks whether it has begun. With loops
    // 10 to 20 and 30 to 40, ref 15 finds the first; ref 25 finds the second, which does not
    // contain it, and gives null.
    const auto found = std::ranges::lower_bound(loops_, ref, {}, &Loop::last);
    return found != loops_.end() && found->contains(ref) ? &*found : nullptr;
}

// The one whose stretch, or whose block, the code is in.
const Detour* Generator::currentDetour() const {
    // The search goes by the position of the done block, so detours must be sorted by it. The test
    // of start rejects a record that lies before the detour found.
    const auto found = std::ranges::lower_bound(mir_.detours, current_, {},
                                                [&](const Detour& d) { return mir_.labels[d.done]; });
    return found != mir_.detours.end() && found->start <= current_ ? &*found : nullptr;
}

void Generator::block(const MirInstruction& record) {
    // Blocks of a detour, the done block included, return before startBlock and the loop test.
    // What the registers hold across them is settled by the detour calls of registers_.
    if (const Detour* detour = currentDetour()) {
        if (record.label() == detour->done) registers_.endDetour();
        as_.bind(labels_[record.label()]);
        if (record.isSeldom()) forgetLastMade();
        return;
    }
    registers_.startBlock();
    // loop is not null inside: generate() has cleared loop_ if the walk left it, so a difference
    // means that a loop begins here.
    if (const Loop* loop = loopAround(current_); loop != loop_) {
        // Control that falls in from above needs the variables loaded here. After a kJump it
        // either does not come from above or that jump has loaded them. Jumps back to the loop's
        // label, bound below, skip the loading.
        if (mir_[current_ - 1].op != MirOp::kJump) registers_.loadVariablesOf(*loop);
        registers_.enterLoop(loop_ = loop);
        as_.align(kLoopAlignment);
    }
    as_.bind(labels_[record.label()]);
    if (record.isSeldom()) forgetLastMade();
}

// Into another loop, the way leads over the loading of its variables; into a detour, over the saving of
// registers.
Label Generator::wayTo(LabelId label) {
    // A detour matters only to a jump to its call block; other labels are reached as if it were
    // not there.
    const Detour* detour = currentDetour();
    if (detour && detour->call != label) detour = nullptr;
    const Loop* loop = loopAround(mir_.labels[label]);
    if (!detour && (!loop || loop == loop_)) return labels_[label];
    // Kept out of line so that the loading or saving is paid for when the jump is taken, not when
    // control falls through.
    const ColdSection cold(as_);
    const Label way = as_.newLabel();
    as_.bind(way);
    detour ? registers_.saveForDetour(*detour) : registers_.loadVariablesOf(*loop);
    as_.jump(labels_[label]);
    return way;
}

void Generator::jump(const MirInstruction& record) {
    const JumpWay way = record.jumpWay();
    // No jump is needed: what follows is written into the aside section, so the main line runs
    // straight on to the code behind the detour.
    if (way == JumpWay::kOverDetour) {
        registers_.startDetour(*currentDetour());
        return as_.setSection(Assembler::kAside);
    }
    // The registers are put back before the jump, and the value of in[0] is handed over with them.
    // Writing then goes on in the main section.
    if (way == JumpWay::kFromDetour) {
        registers_.restoreFromDetour(*currentDetour(), record.in[0]);
        as_.jump(labels_[record.label()]);
        return as_.setSection(Assembler::kMain);
    }
    const Ref target = mir_.targetOf(record);
    if (const Loop* loop = loopAround(target); loop && loop != loop_) registers_.loadVariablesOf(*loop);
    // A jump to the next record just falls through, but the loading above is still needed if a
    // loop begins there.
    if (target != current_ + 1) as_.jump(labels_[record.label()]);
}

// A compare of doubles has its operands exchanged, so that "above" means less and a NaN means neither.
void Generator::jumpWhen(MirOp jump, MirOp compare, Label target) {
    const auto when = [&](Cond ifSigned, Cond ifUnsigned, Cond ifReal) {
        as_.jump(compare == MirOp::kCompareInt    ? ifSigned
                 : compare == MirOp::kCompareUint ? ifUnsigned
                                                  : ifReal,
                 target);
    };
    // A compare with a NaN sets carry, zero and parity. Above and above-or-equal then fail, so
    // less and less-equal are false, while below-or-equal and below hold, so the negated jumps are
    // taken. With the operands exchanged, 1 < 2 is tested as 2 above 1.
    switch (jump) {
        case MirOp::kJumpLt:
            return when(Cond::kLess, Cond::kBelow, Cond::kAbove);
        case MirOp::kJumpLe:
            return when(Cond::kLessEqual, Cond::kBelowEqual, Cond::kAboveEqual);
        case MirOp::kJumpNlt:
            return when(Cond::kGreaterEqual, Cond::kAboveEqual, Cond::kBelowEqual);
        case MirOp::kJumpNle:
            return when(Cond::kGreater, Cond::kAbove, Cond::kBelow);
        case MirOp::kJumpNe:
            // A NaN sets the zero flag just as equality does, so not-equal alone would miss it;
            // parity sends it to the target.
            if (compare == MirOp::kCompareReal) as_.jump(Cond::kParity, target);
            return as_.jump(Cond::kNotEqual, target);
        default:
            // This is kJumpEq. Parity has to be tested first, because a NaN sets the zero flag and
            // would pass for equal.
            const Label unordered = as_.newLabel();
            if (compare == MirOp::kCompareReal) as_.jump(Cond::kParity, unordered);
            as_.jump(Cond::kEqual, target);
            as_.bind(unordered);
    }
}

void Generator::jumpThroughTable(Reg index, std::span<const Label> targets) {
    // The entries are signed 32-bit distances from the table's own start: index 3 reads the four
    // bytes at offset 12, and adding the table's address gives the target.
    as_.lea(Width::k64, kRax, as_.distanceTable(targets));
    as_.extend(kMovsx32, Width::k64, kRcx, at(kRax, index, 2));
    as_.alu(Alu::kAdd, Width::k64, kRax, kRcx);
    as_.jumpThrough(kRax);
}

void Generator::jumpTable(const MirInstruction& record) {
    const Reg index = general(record.in[0]);
    std::vector<Label> targets;
    // Through wayTo, so that an entry for a block in another loop leads over the loading of that
    // loop's variables.
    for (LabelId label : mir_.targetsOf(record)) targets.push_back(wayTo(label));
    jumpThroughTable(index, targets);
}

// --- Handlers and returns

void Generator::protect() {
    // A second kProtect would replace the label that land() binds, so a method can have just one.
    landing_ = as_.newLabel();
    as_.lea(Width::k64, kRax, landing_);
    // Only 32 bits of the address are stored, so the code must lie in low memory.
    as_.store(Width::k32, at(kRbp, frame_.offsetOf(FrameArea::kCallStackNode) + kNodeLanding), kRax);
}

// Where Landing::enter jumps to: takes the machine frame back and goes on at the handler.
void Generator::land() {
    // With loop_ null, wayTo sees a handler inside a loop as entered from outside and loads the
    // loop's variables.
    registers_.enterLoop(loop_ = nullptr);
    std::vector<Label> entries;
    for (LabelId handler : mir_.handlers) entries.push_back(wayTo(handler));
    as_.bind(landing_);
    // rdi points at the node in this frame. If the node is at offset -64 from rbp, rdi + 64 is rbp
    // again. rsp then starts from rbp and takes the frame as the prologue did.
    as_.lea(Width::k64, kRbp, at(kRdi, -frame_.offsetOf(FrameArea::kCallStackNode)));
    as_.mov(Width::k64, kRsp, kRbp);
    frameSizeSites_.push_back(as_.reserveStack());
    // rdx brings the thrown value and rsi the handler's index in mir_.handlers. The value goes to
    // its home first, where the handler finds it as a variable.
    as_.store(Width::k64, frame_.home(mir_.thrownVariable), kRdx);
    jumpThroughTable(kRsi, entries);
}

void Generator::leave(const MirInstruction& record) {
    // Must come before the epilogue, which overwrites the loop registers, and the value may be in
    // one of them.
    registers_.copy(mir_[record.in[0]].kind == Kind::kDouble ? anyReg(kXmm0) : AnyReg{kRax}, record.in[0]);
    epilogue();
}

}  // namespace ork2::jit
