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

bool takesRow(const MethodInfo& method) {
    return method.is(MethodInfo::kNeedRest) || method.is(MethodInfo::kNeedArguments);
}

// Elsewhere a call costs less than what is done with the row.
bool onlyPassesRowOn(const BytecodeMethod& method) {
    const std::optional<RestUses> uses = findRestUses(method);
    return uses && uses->loops.empty() && !uses->escape;
}

}  // namespace

// Null when it is not worth a try.
BytecodeMethod* CallCode::smallMethod(MethodInfo* callee) const {
    constexpr uint32_t kUnfit = MethodInfo::kNative | MethodInfo::kSetDxns | MethodInfo::kNeedsDxns |
                                MethodInfo::kHasExceptions | MethodInfo::kAbstract |
                                MethodInfo::kBoxedReceiver | MethodInfo::kInterpretOnly;
    if (callee->flags & kUnfit || !known_.outlivesCode(callee->pool) || !callee->declaringTraits->scope ||
        here_.held.size() > kMaxFrame || !canTakeIn(*callee)) {
        return nullptr;
    }
    int depth = 0;
    for (const TakenIn* around = takenIn_; around; around = around->outer) {
        const bool needBothRows = takesRow(*around->call.method) && takesRow(*callee);
        if (around->call.method == callee || needBothRows || ++depth == kMaxDepth) return nullptr;
    }
    auto* method = static_cast<BytecodeMethod*>(callee);
    const MethodBody& body = method->body;
    const uint32_t length = body.codeLength;
    const uint64_t slots = uint64_t{body.localCount} + body.maxStack + body.maxScopeDepth;
    const bool isSmall =
        length && length <= kMaxCodeOfMethod && codeTaken_ + length <= kMaxCodeInOne && slots <= kMaxFrame;
    const bool isFit = isSmall && !anyInstruction(*method, definesTypes) &&
                       (known_.hasOneEnvironment() || !anyInstruction(*method, makesScopes)) &&
                       (!takesRow(*method) || onlyPassesRowOn(*method));
    return isFit ? method : nullptr;
}

// One that the verifier has bound.
ReplacedCall CallCode::boundCall(BytecodeMethod& method, const EarlyCall& early, uint32_t receiver,
                                 const Exits& exits) {
    std::vector<Ref> arguments;
    for (uint32_t i = 0; i <= early.argc; ++i) arguments.push_back(read(receiver + i));
    return {.method = &method,
            .arguments = std::move(arguments),
            .env = findCallee(early, receiver),
            .exits = exits};
}

// One that is found at run time: its receiver and its result are Values there.
ReplacedCall CallCode::callOfMet(BytecodeMethod& method, std::vector<Ref> arguments, Ref env,
                                 const Exits& exits) {
    if (isPointerRep(method.paramRep(0))) arguments[0] = toPointer(arguments[0]);
    return {
        .method = &method, .arguments = std::move(arguments), .env = env, .exits = exits, .givesValue = true};
}

// --- Trying

CallCode::Checkpoint CallCode::checkpoint() const {
    return {b_.mark(), here_, takenIn_ && takenIn_->canLeave};
}

void CallCode::goBackTo(const Checkpoint& checkpoint) {
    b_.rewind(checkpoint.mark);
    here_ = checkpoint.here;
    if (takenIn_) takenIn_->canLeave = checkpoint.canLeave;
}

// False when it does not fit; the caller then takes back what there is of it. `native` is Function.call or
// apply, if the method is called through one.
bool CallCode::takeInBody(const ReplacedCall& call, Ref native) {
    const Checkpoint start = checkpoint();
    if (walkBody(call)) return true;
    if (isBare() || !hasRoomForNodes(native ? 2 : 1)) return false;
    goBackTo(start);
    if (!native) return walkBody(call, nodeAreaInside()).has_value();
    enterNative(native);
    return walkBody(call, nodeInside(nodeAreaInside())).has_value();
}

bool CallCode::hasRoomForNodes(int count) const {
    return static_cast<int>(nodeArea()) + count <= static_cast<int>(FrameArea::kLastNodeInside) &&
           codeTaken_ <= kMaxCodeWithNodes;
}

// None when it does not fit.
std::optional<EndInBlock> CallCode::walkBody(const ReplacedCall& call, std::optional<FrameArea> node) {
    BytecodeMethod& method = *call.method;
    codeTaken_ += method.body.codeLength;
    TakenIn taken{.call = call,
                  .outer = takenIn_,
                  .codeTaken = codeTaken_,
                  .functions = {},
                  .node = node,
                  .canLeave = call.canLeave && canLeave()};
    for (Ref argument : call.arguments) taken.functions.push_back(madeFunction(argument));
    if (node) {
        notePosition();
        b_.control(MirOp::kWithin, 0, static_cast<int64_t>(*node));
    }
    Site* const sites = method.sites;
    const Exception* failed = tryScript(core_, Catch::kSwallow, [&] {
        method.declaringTraits->resolveSignatures(toplevel_);
        Unwound<CodegenMIR> body(method, toplevel_, b_, &taken);
        body->learnFrom(known_);
        Unwound<Verifier>(method, toplevel_, *body, Verifier::Pass::kInlining)->verify();
    });
    if (node) b_.control(MirOp::kWithin, 0, static_cast<int64_t>(nodeArea()));
    const bool isItself = &method == &method_;  // one turn of a recursion
    if (node || isItself) takeOverSites(method, sites);
    if (!isItself) GC::writeBarrier(&method.sites, sites);
    if (!call.isInBlock() || node) noteStore();  // the method has counted its call
    return failed || taken.isUnfit ? std::nullopt : std::optional(std::move(taken.end));
}

// Those of a method's newest walk, which belongs to this one's code.
void CallCode::takeOverSites(BytecodeMethod& method, Site* older) {
    Site* last = nullptr;
    for (Site* site = method.sites; site != older; site = site->next) {
        site->codeOffset = UINT32_MAX;
        if (site->kind == Site::Kind::kProperty || site->kind == Site::Kind::kCall)
            site->as<PropertySite>()->home.set(method_.pool);
        last = site;
    }
    if (!last || &method == &method_) return;
    last->next = method_.sites;
    GC::writeBarrier(&method_.sites, method.sites);
}

// --- Methods that the verifier has bound

// Does the receiver's class decide?
bool CallCode::choosesMethod(const EarlyCall& early) {
    return early.kind == EarlyCall::kVirtual || early.kind == EarlyCall::kInterface;
}

bool CallCode::givesResult(const EarlyCall& early) const {
    return early.kind != EarlyCall::kConstructor && early.method->returnType != core_.traits.voidType;
}

std::vector<BytecodeMethod*> CallCode::methodsToTakeIn(const EarlyCall& early, uint32_t receiver) const {
    if (choosesMethod(early)) {
        const FrameValue& object = (*state_)[receiver];
        const bool mayThrowHere = early.kind == EarlyCall::kInterface && isBare();
        if (object.rep() != Rep::kObject || mayThrowHere) return {};
        return methodsReached(early, *object.traits);
    }
    BytecodeMethod* method = early.kind == EarlyCall::kStatic ? nullptr : smallMethod(early.method);
    return method ? std::vector{method} : std::vector<BytecodeMethod*>();
}

// The small ones of the methods that the call may reach, the busiest first.
std::vector<BytecodeMethod*> CallCode::methodsReached(const EarlyCall& early, const Traits& receiver) const {
    constexpr size_t kMost = 3;
    const bool isKnown = early.method->is(MethodInfo::kFinal) || receiver.is(Traits::kFinal) || isBare();
    const auto methodOf = [&](const Traits& type) -> MethodInfo* {
        if (early.kind == EarlyCall::kVirtual) return type.methods()[early.index];
        const Traits::InterfaceEntry& found = type.interfaceTable[early.site->entry];
        return found.method == toWord(early.method) ? type.methods()[found.dispId] : nullptr;
    };
    std::vector<MethodInfo*> all = {early.method};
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
bool CallCode::leaveToOthers(ReplacedCall& call, const EarlyCall& early, uint32_t receiver, LabelId next) {
    const MethodEnv* const only = known_.environmentOf(*call.method);
    const std::optional<int64_t> known = b_.constantOf(call.env);
    if (only && known) return *known == toWord(only);
    const bool isOnlyOne = !choosesMethod(early) || early.method->is(MethodInfo::kFinal) ||
                           (*state_)[receiver].traits->is(Traits::kFinal);
    if (isOnlyOne) return true;
    if (!canLeave()) return false;
    const Ref found = only ? call.env : b_.loadFixed(call.env, Layout::kEnvMethod),
              wanted = b_.word(only ? toWord(only) : toWord(call.method));
    jumpUnlessEqual(found, wanted, next);
    if (only) call.env = wanted;
    return true;
}

// One way of the guess: the method's body. The next one then follows, if there has been a test.
bool CallCode::takeIn(const Guess& guess, BytecodeMethod& method, const EarlyCall& early, uint32_t receiver) {
    Exits exits = {guess.other(), guess.done()};
    if (givesResult(early)) exits.result = guess.variable();
    ReplacedCall replaced = boundCall(method, early, receiver, exits);
    const LabelId next = isBare() ? guess.other() : b_.newLabel();
    const Ref before = b_.size();
    if (!leaveToOthers(replaced, early, receiver, next)) return false;
    const bool isTested = b_.size() > before && isBranch(b_[b_.size() - 1].op);
    if (!takeInBody(replaced)) return false;
    if (isTested && !isBare()) guess.goOnAt(next);
    return true;
}

bool CallCode::takeInCall(const EarlyCall& early, uint32_t receiver) {
    const std::vector<BytecodeMethod*> methods = methodsToTakeIn(early, receiver);
    if (methods.size() == 1 && takeIntoBlock(early, receiver, *methods[0])) return true;
    if (methods.empty()) return false;

    const Checkpoint start = checkpoint();
    Guess guess = guessBodiesAt(receiver);
    guess.open();
    if (!isBare()) callIfWatched(guess.other());
    bool tookAny = false;
    for (BytecodeMethod* method : methods) {
        const Checkpoint before = checkpoint();
        takeIn(guess, *method, early, receiver) ? void(tookAny = true) : goBackTo(before);
    }
    if (!tookAny) return goBackTo(start), false;
    guess.end([&] {
        const Ref result = callBound(early, receiver);
        return givesResult(early) ? result : 0;
    });
    if (early.kind != EarlyCall::kConstructor && !givesResult(early))
        write(receiver, constantOf(Value::undefined(), Rep::kAtom));
    return true;
}

// --- Functions

bool CallCode::convertsArguments(const MethodInfo& function) {
    bool converts = false;
    for (int32_t i = 1; i <= function.paramCount; ++i) converts = converts || function.paramType(i);
    return converts;
}

// Where the arguments have been converted by now, which may have run scripts, there is no way back to the
// call.
bool CallCode::takeInFunction(MethodInfo& function, std::vector<Ref> arguments, Ref env, const Exits& exits,
                              Ref native) {
    BytecodeMethod* method = isBare() ? nullptr : smallMethod(&function);
    if (!method) return false;
    const Checkpoint start = checkpoint();
    ReplacedCall replaced = callOfMet(*method, std::move(arguments), env, exits);
    replaced.canLeave = !convertsArguments(function);
    return takeInBody(replaced, native) || (goBackTo(start), false);
}

}  // namespace ork2::jit
