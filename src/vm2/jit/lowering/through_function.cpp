// `f.call(receiver, ...)` and `f.apply(receiver, [...])`, where the site has met mostly one function: that is
// called behind a test like any other, or its body taken in. No Array is made of a literal for `apply`, nor
// of extra arguments that are handed on.
#include <algorithm>

#include "vm2/exec/late/calls.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/frame_layout.h"
#include "vm2/jit/lowering/calls.h"

namespace ork2::jit {

// `f.call(receiver, ...)` of a Function by its type, as nested functions are.
bool CallCode::callThroughCall(const EarlyCall& early, uint32_t function) {
    if (early.kind != EarlyCall::kVirtual || early.method->library != LibraryMethod::kFunctionCall ||
        !early.argc) {
        return false;
    }
    std::optional<Guess> guess = guessAt(function, early.argc + 1);
    if (!guess) return false;
    Called called{.function = operand(function), .receiver = function + 1, .through = early.index};
    for (uint32_t i = 2; i <= early.argc; ++i) called.arguments.push_back(operand(function + i));
    MethodInfo* const likely = functionMet(called, nullptr);
    if (!likely) return false;
    callMostly(*guess, *likely, called, [&] { return callBound(early, function); });
    return true;
}

// `function.apply(receiver, row)`
bool CallCode::applyRow(CallSite* site, uint32_t function) {
    const bool isCandidate =
        site->argumentCount == 2 && (isApply(site->name) || site->access == Shortcut::Access::kFunctionApply);
    if (!isCandidate || isBare()) return false;
    const uint32_t row = function + 2;
    if (isRestInPlace(row)) return applyExtra(site, function), true;
    if (const auto elements = takeElements(row)) return applyElements(site, function, *elements), true;
    const std::optional<Ref> count = takeLongLiteral(row);
    if (!count) return false;
    const Inputs inputs = {box(operand(function)), box(operand(function + 1)),
                           b_.area(FrameArea::kArguments, 0), *count};
    return write(function, call(Routine::kApplyLiteral, inputs, toWord(site))), true;
}

// How many extra arguments there are in the code of a caller; else how many there were last time.
uint32_t CallCode::likelyExtraCount(const CallSite& site) const {
    if (!takenIn_) return site.appliedCount;
    const auto given = static_cast<uint32_t>(takenIn_->call.arguments.size()) - 1,
               declared = method_.is(MethodInfo::kNeedRest) ? static_cast<uint32_t>(method_.paramCount) : 0;
    return given - std::min(given, declared);
}

// The extra arguments, which are no Array.
void CallCode::applyExtra(CallSite* site, uint32_t function) {
    constexpr uint32_t kMost = 8;
    const auto callWithAll = [&] {
        const Inputs inputs = {box(operand(function)), box(operand(function + 1)),
                               read(method_.paramCount + 1), b_.use(*restCount_, Kind::kWord)};
        return call(Routine::kApplyRest, inputs, toWord(site));
    };
    const uint32_t count = likelyExtraCount(*site);
    Called called{.function = operand(function), .receiver = function + 1};
    MethodInfo* met = nullptr;
    std::optional<Guess> guess = guessAt(function, 3);
    const bool canGuess = guess && (takenIn_ || site->votes.leader);
    if (site->access == Shortcut::Access::kFunctionApply && canGuess && count <= kMost) {
        called.through = site->dispatchId();
        called.arguments.resize(count);
        met = functionMet(called, site->votes.leader);
    }
    if (!met) return write(function, callWithAll());
    site->votes.hasGuessed = true;

    guess->open();
    const Ref first = read(method_.paramCount + 1);
    jumpUnlessEqual(b_.use(*restCount_, Kind::kWord), b_.word(count), guess->other());
    for (uint32_t i = 0; i < count; ++i)
        called.arguments[i] = {b_.load(Kind::kValue, first, i * sizeof(Value)), Rep::kAtom};
    callIfMet(*guess, *met, called);
    guess->endWithValue(callWithAll);
}

// `function.apply(receiver, row)` of a Function by its type. Any other method gets an Array.
bool CallCode::callThroughApply(const EarlyCall& early, uint32_t function) {
    if (early.kind == EarlyCall::kVirtual && early.method->library == LibraryMethod::kFunctionApply &&
        early.argc == 2) {
        auto* site = Site::make<CallSite>(method_);
        site->access = Shortcut::Access::kFunctionApply;
        site->offset = early.index;
        site->argumentCount = 2;
        if (applyRow(site, function)) return true;
    }
    const uint32_t last = function + early.argc;
    if (early.argc && isRestInPlace(last)) makeRest(last, (*state_)[last].rep());
    return false;
}

// --- Arrays that are not made

// Does nothing but the operand in the slot know the new Array? It may have been stored since, by way of a
// register that has been cleared.
bool CallCode::isNamedOnlyBy(uint32_t slot, Ref array) const {
    std::vector<Ref> names = {array};
    const auto isIt = [&](Ref ref) { return std::ranges::find(names, ref) != names.end(); };
    for (Ref ref = array + 1; ref < b_.size(); ++ref) {
        const MirInstruction& record = b_[ref];
        if (std::ranges::none_of(record.in, isIt)) continue;
        if (record.op == MirOp::kBox) {
            names.push_back(ref);
        } else if (record.op != MirOp::kStartElement || record.in[0] != array) {
            return false;
        }
    }
    return std::none_of(here_.held.begin(), here_.held.begin() + slot,
                        [&](const BlockKnowledge::Held& other) { return isIt(other.ref); });
}

// Those of an Array literal that only this operand names: it is not made then.
std::optional<std::vector<CallCode::Typed>> CallCode::takeElements(uint32_t slot) {
    const Ref operand = here_.held[slot].ref,
              array = b_[operand].op == MirOp::kBox ? b_[operand].in[0] : operand;
    if (b_[array].op != MirOp::kNewArray || !isNamedOnlyBy(slot, array)) return std::nullopt;
    std::vector<Typed> elements;
    for (Ref ref = array + 1; elements.size() < b_[array].count(); ++ref) {
        if (b_[ref].op != MirOp::kStartElement || b_[ref].in[0] != array) continue;
        elements.push_back({b_[ref].in[1], Rep::kAtom});
        b_.forget(ref);
    }
    b_.forget(array);
    return elements;
}

// The count of elements of a long Array literal that only this operand names: it is not made then, and they
// lie in the argument area.
std::optional<Ref> CallCode::takeLongLiteral(uint32_t slot) {
    const Ref operand = here_.held[slot].ref,
              array = b_[operand].op == MirOp::kBox ? b_[operand].in[0] : operand;
    if (b_[array].routine != Routine::kNewLongArray || !isNamedOnlyBy(slot, array)) return std::nullopt;
    for (Ref ref = array + 1; ref < b_.size(); ++ref) {
        const Effect effect = b_[ref].effect;
        if (!isDroppedUnused(effect) && effect != Effect::kCheck) return std::nullopt;
    }
    const uint32_t count = b_[array].count();
    b_.forget(array);
    return b_.word(count);
}

void CallCode::applyElements(CallSite* site, uint32_t function, const std::vector<Typed>& elements) {
    const auto callLiterally = [&](auto value) {
        const auto count = static_cast<uint32_t>(elements.size());
        const Ref callee = box(operand(function)), receiver = box(operand(function + 1));
        const Ref row = b_.area(FrameArea::kArguments, count * sizeof(Value));
        for (uint32_t i = 0; i < count; ++i) b_.store(row, i * sizeof(Value), value(i));
        return call(Routine::kApplyLiteral, {callee, receiver, row, b_.word(count)}, toWord(site));
    };
    Called called{.function = operand(function), .receiver = function + 1, .arguments = elements};
    MethodInfo* met = nullptr;
    std::optional<Guess> guess = guessAt(function, 3);
    if (guess && site->access == Shortcut::Access::kFunctionApply) {
        called.through = site->dispatchId();
        met = functionMet(called, site->votes.leader);
    }
    if (!met) return write(function, callLiterally([&](uint32_t i) { return elements[i].ref; }));
    site->votes.hasGuessed = true;

    const uint32_t firstKept = b_.mir().variableCount;
    for (const Typed& element : elements) b_.def(b_.mir().variableCount++, element.ref);
    write(function + 2, b_.word(0));  // there is no Array
    callMostly(*guess, *met, called, [&] {
        return callLiterally([&](uint32_t i) { return b_.use(firstKept + i, Kind::kValue); });
    });
}

// --- The native between caller and function

// What is called from here on has it as its caller.
void CallCode::enterNative(Ref native) {
    const Ref node = b_.area(nodeAreaInside(), sizeof(CompiledFrame));
    b_.store(node, 0, b_.pure(MirOp::kUintToLong, Kind::kLong, native));
    b_.control(MirOp::kWithin, 0, static_cast<int64_t>(nodeAreaInside()));
}

void CallCode::leaveNative() {
    b_.control(MirOp::kWithin, 0, static_cast<int64_t>(nodeArea()));
}

std::vector<Ref> CallCode::convertInNative(Ref native, const MethodInfo& function, Ref callee,
                                           const Called& called) {
    enterNative(native);
    std::vector<Ref> arguments = convertArguments(function, callee, called);
    leaveNative();
    return arguments;
}

// The native keeps its place on the call stack, unless nothing in the function can look there.
void CallCode::callThrough(const Guess& guess, MethodInfo& function, const std::vector<Ref>& arguments,
                           Ref callee, Ref native) {
    const uint32_t counted = b_.mir().variableCount++;
    b_.def(counted, native);
    const LabelId returned = b_.newLabel();
    if (takeInFunction(function, arguments, callee, {guess.next(), returned, guess.variable()}, native)) {
        guess.goOnAt(returned);
        countCall(b_.use(counted, Kind::kWord));
        return b_.jump(guess.done());
    }

    countCall(native);
    enterNative(native);
    const Typed answer = callWith(function, arguments, callee);
    leaveNative();
    guess.give(box(answer));
}

}  // namespace ork2::jit
