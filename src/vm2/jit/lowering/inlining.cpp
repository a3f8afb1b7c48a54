// Puts small methods into the code of their callers.
//
// The best such body is bare: it has no call-stack node, so nothing in it can throw or call. What could fail
// before it has stored anything may still leave: then the method is called after all, and begins anew. So it
// is when the receiver overrides the method, or while somebody hears of calls. Any other body has a node,
// which is on the call stack only while the body calls somebody.
#include <algorithm>

#include "vm2/core/pool.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/layout.h"
#include "vm2/exec/verifier/verifier.h"
#include "vm2/jit/lowering/lowering.h"
#include "vm2/jit/lowering/method_code.h"

namespace ork2::jit {

namespace {

// The second is for the sum of all bodies walked, the third for how far that sum may go before
// bodies with a node are refused.
constexpr uint32_t kMaxCodeOfMethod = 160, kMaxCodeInOne = 4000, kMaxCodeWithNodes = 1000;  // bytes
constexpr uint32_t kMaxFrame = 256;  // slots of a caller or a callee
constexpr int kMaxDepth = 5;         // the innermost have no node left, and have to be bare

// Verifying these once more would bind types a second time.
bool definesTypes(Op op) {
    return op == Op::kNewClass || op == Op::kNewCatch;
}

bool makesScopes(Op op) {
    return op == Op::kNewFunction || op == Op::kNewActivation;
}

}  // namespace

// Without an Inlining the method is compiled on its own; with one but no node its body is bare.
bool CodegenMIR::isBare() const {
    return inlining_ && !inlining_->node;
}

// Null when it is not worth a try.
BytecodeMethod* CodegenMIR::smallMethod(MethodInfo* callee) const {
    constexpr uint32_t kUnfit = MethodInfo::kNeedArguments | MethodInfo::kNeedRest | MethodInfo::kNative |
                                MethodInfo::kSetDxns | MethodInfo::kNeedsDxns | MethodInfo::kHasExceptions |
                                MethodInfo::kAbstract | MethodInfo::kBoxedReceiver |
                                MethodInfo::kInterpretOnly;
    if (callee->flags & kUnfit || !outlivesCode(callee->pool) || !callee->declaringTraits->scope ||
        here_.held.size() > kMaxFrame || !canTakeIn(*callee)) {
        return nullptr;
    }
    int depth = 0;
    for (const Inlining* around = inlining_; around; around = around->outer) {
        // A method is refused while its own body is being taken in, and so is one with five
        // inlinings around it already. The method compiled on its own is not in this chain, which
        // is why one turn of a recursion can still go in.
        if (around->method == callee || ++depth == kMaxDepth) return nullptr;
    }
    auto* method = static_cast<BytecodeMethod*>(callee);
    const MethodBody& body = method->body;
    const uint32_t length = body.codeLength;
    // Added in 64 bits, so that large counts cannot wrap to a small sum.
    const uint64_t slots = uint64_t{body.localCount} + body.maxStack + body.maxScopeDepth;
    // With 3900 bytes walked so far, a method of 120 would make 4020 and is refused, though small
    // enough by itself.
    const bool isSmall =
        length && length <= kMaxCodeOfMethod && codeInlined_ + length <= kMaxCodeInOne && slots <= kMaxFrame;
    // The scans over the instructions come last, so they only run over code that has passed the
    // limit on its length.
    const bool isFit = isSmall && !anyInstruction(*method, definesTypes) &&
                       (known_.hasOneEnvironment() || !anyInstruction(*method, makesScopes));
    return isFit ? method : nullptr;
}

// Holds what a failed try must give back: the records, the state of the frame and whether the body
// around may still leave. codeInlined_ is not part of it, so a try that is taken back has still
// used up its share of the limit.
CodegenMIR::Checkpoint CodegenMIR::checkpoint() const {
    return {b_.mark(), here_, inlining_ && inlining_->canLeave};
}

void CodegenMIR::goBackTo(const Checkpoint& checkpoint) {
    b_.rewind(checkpoint.mark);
    here_ = checkpoint.here;
    if (inlining_) inlining_->canLeave = checkpoint.canLeave;
}

// False when it does not fit; the caller then takes back what there is of it.
bool CodegenMIR::inlineBody(const Inlining& inlining) {
    const Checkpoint start = checkpoint();
    // Each try gets a copy, since a walk changes canLeave and isUnfit. A method of 120 bytes that
    // fails as a bare body and is walked again with a node adds 240 to codeInlined_.
    Inlining bare = inlining;
    if (walkBody(bare)) return true;
    // Within a bare body everything has to be bare too, so there is no second try.
    if (isBare() || inlining.staysBare || !hasRoomForNodes()) return false;
    goBackTo(start);
    Inlining withNode = inlining;
    withNode.node = nodeAreaInside();
    return walkBody(withNode);
}

bool CodegenMIR::hasRoomForNodes() const {
    return nodeArea() != FrameArea::kLastNodeInside && codeInlined_ <= kMaxCodeWithNodes;
}

bool CodegenMIR::walkBody(Inlining& inlining) {
    BytecodeMethod& method = *inlining.method;
    codeInlined_ += method.body.codeLength;
    if (inlining.node) {
        notePosition();
        // Names the node that the following records run under. The same record behind the walk
        // names the caller's node again, also when the walk has failed.
        b_.control(MirOp::kWithin, 0, static_cast<int64_t>(*inlining.node));
    }
    // The head of the list before the walk; whatever stands in front of it afterwards was added by
    // the walk.
    Site* const sites = method.sites;
    // Verifying the body once more drives a second CodegenMIR, which appends to the same builder.
    // An exception from resolving or verifying is swallowed and only makes the result false, so it
    // does not reach the script from here.
    const Exception* failed = tryScript(core_, Catch::kSwallow, [&] {
        method.declaringTraits->resolveSignatures(toplevel_);
        Unwound<CodegenMIR> body(method, toplevel_, b_, &inlining);
        body->known_.learnFrom(known_);
        Unwound<Verifier>(method, toplevel_, *body, Verifier::Pass::kInlining)->verify();
    });
    if (inlining.node) b_.control(MirOp::kWithin, 0, static_cast<int64_t>(nodeArea()));
    const bool isItself = &method == &method_;  // one turn of a recursion
    if (inlining.node || isItself) takeOverSites(method, sites);
    // Puts the method's own list back as it was. Not so for a recursion: there the list is also
    // that of the code being made, and would lose its sites.
    if (!isItself) GC::writeBarrier(&method.sites, sites);
    // Leaving an enclosing body from here on would count this call twice. A body in line without a
    // node has only noted in `counted` what is still to be counted, so it does not forbid leaving.
    if (!inlining.isInLine || inlining.node) noteStore();  // the method has counted its call
    return !failed && !inlining.isUnfit;
}

// Those of a method's newest walk, which belongs to this one's code.
void CodegenMIR::takeOverSites(BytecodeMethod& method, Site* older) {
    // New sites stand at the front of the list. If the walk has put c and b before a, and method_
    // has m, then method_ gets c, b, m, and the caller of this sets the method's list back to a.
    // In a recursion the sites are in the right list already.
    Site* last = nullptr;
    for (Site* site = method.sites; site != older; site = site->next) {
        site->codeOffset = UINT32_MAX;
        last = site;
    }
    if (!last || &method == &method_) return;
    last->next = method_.sites;
    GC::writeBarrier(&method_.sites, method.sites);
}

// Does the receiver's class decide?
bool CodegenMIR::choosesMethod(const EarlyCall& early) {
    return early.kind == EarlyCall::kVirtual || early.kind == EarlyCall::kInterface;
}

std::vector<BytecodeMethod*> CodegenMIR::methodsToTakeIn(const EarlyCall& early, uint32_t receiver) const {
    if (choosesMethod(early)) {
        const FrameValue& object = (*state_)[receiver];
        // The call through an interface may throw, which a bare body cannot do.
        const bool mayThrowHere = early.kind == EarlyCall::kInterface && isBare();
        if (object.rep() != Rep::kObject || mayThrowHere) return {};
        return methodsReached(early, *object.traits);
    }
    // For the other kinds the method is fixed, so there is one candidate at most; static calls are
    // left alone.
    BytecodeMethod* method = early.kind == EarlyCall::kStatic ? nullptr : smallMethod(early.method);
    return method ? std::vector{method} : std::vector<BytecodeMethod*>();
}

// The small ones of the methods that the call may reach, the busiest first.
std::vector<BytecodeMethod*> CodegenMIR::methodsReached(const EarlyCall& early,
                                                        const Traits& receiver) const {
    // Counted before the small ones are picked, so a busy method that is too large uses up one of
    // the three places.
    constexpr size_t kMost = 3;
    // Then early.method is the only candidate. In a bare body a failed test goes straight to the
    // call, so a second candidate would not be reached.
    const bool isKnown = early.method->is(MethodInfo::kFinal) || receiver.is(Traits::kFinal) || isBare();
    const auto methodOf = [&](const Traits& type) -> MethodInfo* {
        if (early.kind == EarlyCall::kVirtual) return type.methods()[early.index];
        // The entry may hold another interface's method in this type, so it is compared before its
        // dispId is used.
        const Traits::InterfaceEntry& found = type.interfaceTable[early.site->entry];
        return found.method == ::toWord(early.method) ? type.methods()[found.dispId] : nullptr;
    };
    std::vector<MethodInfo*> all = {early.method};
    // Looks for overriding methods among the linked classes of this pool. Classes from elsewhere
    // may be missed without harm: the test in leaveToOthers sends their receivers on to the call.
    for (const MethodInfo* classInit : method_.pool->classInits) {
        const Traits* type =
            isKnown || !classInit->declaringTraits ? nullptr : classInit->declaringTraits->itraits.get();
        if (!type || !type->is(Traits::kLinked) || !type->isSubtypeOf(&receiver) || type->isInterface())
            continue;
        MethodInfo* method = methodOf(*type);
        if (method && !std::ranges::count(all, method)) all.push_back(method);
    }

    const auto callsOf = [&](const MethodInfo* method) { return known_.callsOf(*method); };
    if (known_.knowsCalls() && all.size() > 1) {
        // Methods that were not called are dropped from the end, but one stays in any case.
        // Without counts the order remains as found, with early.method first.
        std::ranges::stable_sort(all, std::greater(), callsOf);
        while (all.size() > 1 && !callsOf(all.back())) all.pop_back();
    }
    std::vector<BytecodeMethod*> small;
    for (size_t i = 0; i < std::min(all.size(), kMost); ++i) {
        if (BytecodeMethod* method = smallMethod(all[i])) small.push_back(method);
    }
    return small;
}

// Behind this the call reaches the method. False when it cannot.
bool CodegenMIR::leaveToOthers(Inlining& inlining, const EarlyCall& early, uint32_t receiver, LabelId next) {
    const MethodEnv* const only = known_.environmentOf(*inlining.method);
    const std::optional<int64_t> known = b_.constantOf(inlining.env);
    // Both sides are known now, so no test is needed: either the call reaches this method, or it
    // cannot and the method is given up.
    if (only && known) return *known == ::toWord(only);
    const bool isOnlyOne = !choosesMethod(early) || early.method->is(MethodInfo::kFinal) ||
                           (*state_)[receiver].traits->is(Traits::kFinal);
    if (isOnlyOne) return true;
    // The test below needs a way to the call, which is closed once something has been stored.
    if (!inlining.canLeave) return false;
    // With a single environment that one is compared itself, which saves loading its method.
    const Ref found = only ? inlining.env : b_.loadFixed(inlining.env, Layout::kEnvMethod),
              wanted = b_.word(only ? ::toWord(only) : ::toWord(inlining.method));
    b_.jumpIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, found, wanted), false, next);
    // Behind the test both are equal, so the body can work with the constant.
    if (only) inlining.env = wanted;
    return true;
}

// The method's body. The next one then follows, if there has been a test.
bool CodegenMIR::takeIn(Inlining inlining, const EarlyCall& early, uint32_t receiver, const Kept& kept) {
    // The receiver is argument 0, so argc + 1 slots are read.
    for (uint32_t i = 0; i <= early.argc; ++i) inlining.arguments.push_back(read(receiver + i));
    inlining.env = findCallee(early, receiver);
    const LabelId next = isBare() ? inlining.call : b_.newLabel();
    const Ref before = b_.size();
    if (!leaveToOthers(inlining, early, receiver, next)) return false;
    // Only a branch at the very end shows that somebody jumps to `next`. Without one the method is
    // reached in any case, and no further block is begun.
    const bool isTested = b_.size() > before && isBranch(b_[b_.size() - 1].op);
    if (!inlineBody(inlining)) return false;
    if (isTested && !isBare()) startBlock(next, kept);
    return true;
}

bool CodegenMIR::inlineCall(const EarlyCall& early, uint32_t receiver) {
    const std::vector<BytecodeMethod*> methods = methodsToTakeIn(early, receiver);
    // A single candidate is first tried without labels, where the records known so far stay
    // usable.
    if (methods.size() == 1 && inlineInLine(early, receiver, *methods[0])) return true;
    // Behind a label nothing is known of how a product was made.
    const auto below = std::span(state_->values).subspan(state_->stackBase, receiver - state_->stackBase);
    if (methods.empty() || std::ranges::any_of(below, &FrameValue::isProduct)) return false;

    const Checkpoint start = checkpoint();
    const LabelId done = b_.newLabel(), call = isBare() ? inlining_->call : b_.newLabel();
    const bool constructs = early.kind == EarlyCall::kConstructor,
               hasResult = !constructs && early.method->returnType != core_.traits.voidType;
    Kept kept = keepOperands();
    if (!isBare()) callIfWatched(call);
    bool tookAny = false;
    for (BytecodeMethod* method : methods) {
        // Each candidate has its own checkpoint, so one that does not fit leaves those before it
        // in place.
        const Checkpoint before = checkpoint();
        Inlining inlining{.outer = inlining_,
                          .method = method,
                          .codeInlined = codeInlined_,
                          .done = done,
                          .call = call,
                          .canLeave = !isBare() || inlining_->canLeave};
        if (hasResult) inlining.result = variableOf(receiver);
        takeIn(std::move(inlining), early, receiver, kept) ? void(tookAny = true) : goBackTo(before);
    }
    // Takes back the saved operands and the test for listeners as well, so the caller of this
    // finds the state it had.
    if (!tookAny) return goBackTo(start), false;

    // A bare body leaves to the call of a body around it, whose block is not made here.
    if (!isBare()) {
        startBlock(call, kept, true);
        callBound(early, receiver);
        // callBound leaves its result in the slot, while the bodies give theirs in the variable;
        // behind `done` only the variable counts.
        if (hasResult) b_.def(variableOf(receiver), here_.held[receiver].ref);
        b_.jump(done);
    }
    // The call has used up the receiver and the arguments, so only what lies below them lives on.
    std::erase_if(kept, [&](const auto& operand) { return operand.first >= receiver; });
    startBlock(done, kept);
    // A method without a result still leaves undefined on the stack; a constructor leaves nothing.
    if (!constructs && !hasResult) write(receiver, constantOf(Value::undefined(), Rep::kAtom));
    return true;
}

bool CodegenMIR::convertsArguments(const MethodInfo& function) {
    bool converts = false;
    // Begins at 1, as 0 is the receiver. A parameter without a type needs no conversion.
    for (int32_t i = 1; i <= function.paramCount; ++i) converts = converts || function.paramType(i);
    return converts;
}

// Where the arguments have been converted by now, which may have run scripts, there is no way back to the
// call.
bool CodegenMIR::inlineFunction(MethodInfo& function, std::vector<Ref> arguments, Ref env, uint32_t result,
                                LabelId done, LabelId call, bool onlyBare) {
    BytecodeMethod* method = isBare() ? nullptr : smallMethod(&function);
    if (!method) return false;
    // Taken before the receiver is converted, so that a failure removes that record too.
    const Checkpoint start = checkpoint();
    const Rep receiver = method->paramRep(0);
    if (isPointerRep(receiver)) arguments[0] = toPointer(arguments[0]);
    Inlining inlining{.outer = inlining_,
                      .method = method,
                      .codeInlined = codeInlined_,
                      .arguments = std::move(arguments),
                      .done = done,
                      .call = call,
                      .result = result,
                      .boxesResult = true,
                      .canLeave = !convertsArguments(function),
                      .staysBare = onlyBare,
                      .env = env};
    return inlineBody(inlining) || (goBackTo(start), false);
}

void CodegenMIR::beginInlined() {
    Mir& mir = b_.mir();
    // The body shares the Mir of its caller and takes a fresh range of variables. With 40 in use
    // and 6 slots held, the slots get 40 to 45, the environment gets 46, and 47 are in use then.
    firstVariable_ = mir.variableCount;
    envVariable_ = firstVariable_ + static_cast<uint32_t>(here_.held.size());
    mir.variableCount = envVariable_ + 1;

    here_.env = inlining_->env;
    b_.def(envVariable_, here_.env);
    // With a node the call is counted and recorded at once. A bare body does so only in
    // returnInlined: until then it can leave with nothing changed, and the real call counts
    // itself.
    if (inlining_->node) {
        b_.store(node(), 0, b_.pure(MirOp::kUintToLong, Kind::kLong, here_.env));
        countCall(here_.env);
        record(CallEvent::kEntry);
    }
    findOwnTexts();
    const auto given = static_cast<int32_t>(inlining_->arguments.size());
    // `given` includes the receiver. With a receiver, one argument and a paramCount of 3, the
    // indices 0 and 1 are given, while 2 and 3 take their default values.
    for (int32_t i = 0; i <= method_.paramCount; ++i) {
        write(i, i < given ? inlining_->arguments[i]
                           : constantOf(Value::of(method_.defaultValue(i)), method_.paramRep(i)));
    }
    for (uint32_t local = method_.paramCount + 1; local < state_->localCount; ++local) {
        emitConst(local, Value::undefined(), Rep::kAtom);
    }
    if (method_.is(MethodInfo::kSetsSlotDefaults)) applySlotDefaults();
}

void CodegenMIR::returnInlined(uint32_t slot) {
    // In line there is no label to jump to: the value is handed over as a record, and the
    // environment to be counted is put on a list.
    if (inlining_->isInLine) {
        inlining_->given = inlining_->boxesResult ? box(operand(slot)) : read(slot);
        return inlining_->node ? record(CallEvent::kExit) : inlining_->counted.push_back(env());
    }
    if (inlining_->result)
        b_.def(*inlining_->result, inlining_->boxesResult ? box(operand(slot)) : read(slot));
    if (!inlining_->node) countCall(env());
    record(inlining_->node ? CallEvent::kExit : CallEvent::kWhole);
    b_.jump(inlining_->done);
}

void CodegenMIR::leaveIf(Ref condition) {
    // The jump is made all the same, but walkBody then reports that the body does not fit, and its
    // records are taken back.
    if (!inlining_->canLeave) inlining_->isUnfit = true;
    b_.jumpIf(condition, true, inlining_->call);
}

void CodegenMIR::noteStore() {
    // Leaving starts the method anew, so a store in an inner body would be repeated by leaving an
    // outer one. All of them lose the right at once.
    for (Inlining* around = inlining_; around; around = around->outer) around->canLeave = false;
}

}  // namespace ork2::jit
