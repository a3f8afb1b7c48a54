// Calls: of methods that the verifier has bound, of functions that can be guessed, and of the late routines.
#include "vm2/jit/lowering/calls.h"

#include <algorithm>

#include "vm2/exec/late/calls.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/lowering/method_code.h"

namespace ork2::jit {

namespace {

// Turns the call operations of a method into MIR. Bound calls come in through emitCall, the others
// through emitLate and emitGetProperty. On both paths helpers for special forms are tried first,
// and the general call is written when they have declined. A guessed call follows one pattern: the
// guess is opened, each way tests what it has met and jumps on if it is something else, and the
// late call is written last for whatever is left. Rows of arguments have the receiver at index 0,
// so that counts of arguments are one less than the length of the row.
constexpr int32_t kPointerSize = 8;

// Picks the core class whose instances' vtable serves a receiver that is no pointer.
// vtableOfReceiver has dealt with kObject and kAtom before it asks, so the default only gets the
// forms that remain.
CoreClass classOfPrimitive(Rep rep) {
    switch (rep) {
        case Rep::kInt:
            return CoreClass::kInt;
        case Rep::kUint:
            return CoreClass::kUint;
        case Rep::kNumber:
            return CoreClass::kNumber;
        case Rep::kBoolean:
            return CoreClass::kBoolean;
        case Rep::kString:
            return CoreClass::kString;
        default:
            return CoreClass::kNamespace;
    }
}

}  // namespace

// Each argument takes a whole Value's room, whatever its form: of a receiver and two arguments,
// the last is stored at 2 * sizeof(Value). The row must be written before callMethod, whose node
// names only the callee and the count.
void CallCode::pass(std::span<const Ref> arguments) {
    b_.remark("        \tstore args\n");
    const Ref row = b_.area(FrameArea::kArguments, static_cast<uint32_t>(arguments.size() * sizeof(Value)));
    for (size_t i = 0; i < arguments.size(); ++i) b_.store(row, i * sizeof(Value), arguments[i]);
}

// The arguments are no inputs of the node: they must already lie in the row that pass has stored.
// argc leaves out the receiver, so a row of three goes with an argc of 2.
Ref CallCode::callMethod(Ref callee, uint32_t argc, Rep result) {
    const MirInstruction record{.op = MirOp::kCallMethod,
                                .kind = kindOf(result),
                                .effect = Effect::kCall,
                                .in = {callee},
                                .number = argc};
    const Ref answer = append(record);
    reopenLog();
    return answer;
}

// Takes the operands from slot first on, count of them: with first 5 and count 3 these are slots
// 5, 6 and 7. The answer is only returned; the caller has to write it to a slot or give it to a
// guess.
Ref CallCode::callLate(LateOp op, Site* site, uint32_t first, uint32_t count) {
    // Scopes are stored only for operations that look at them; for the others the count is 0.
    // Their slots follow the locals, hence the start at localCount below.
    const uint32_t scopeCount = lateOperation(op).usesScopes ? state_->scopeDepth : 0;
    const Inputs inputs = {storeValues(FrameArea::kArguments, first, count),
                           storeValues(FrameArea::kScopes, state_->localCount, scopeCount)};
    return call(routineOf(op), inputs, toWord(site));
}

// --- Bound methods

Ref CallCode::vtableOfReceiver(uint32_t receiver) {
    const Rep rep = (*state_)[receiver].rep();
    // A pointer leads straight to its vtable. What a Value holds is known only at run time, so the
    // next line leaves that to a routine.
    if (rep == Rep::kObject) return vtableOf(read(receiver));
    if (rep == Rep::kAtom) return call(Routine::kVTableOf, {read(receiver)}, static_cast<int64_t>(rep));
    // A primitive has no vtable of its own to load. The way goes from this method's vtable to its
    // toplevel, from there to the class object, and then to the vtable that instances of the class
    // share.
    const Ref toplevel = b_.loadFixed(ownVTable(), Layout::kVTableToplevel);
    const Ref classObject = b_.loadFixed(
        toplevel, Layout::kToplevelClasses + static_cast<int32_t>(classOfPrimitive(rep)) * kPointerSize);
    // The class object's own vtable describes the class itself, and its methods would be the
    // static ones. One more load is needed to reach that of the instances.
    return b_.loadFixed(vtableOf(classObject), Layout::kVTableInstances);
}

// The MethodEnv.
Ref CallCode::findCallee(const EarlyCall& early, uint32_t receiver) {
    // The index is known now, so it becomes part of the offset: index 5 lies 40 bytes behind
    // kVTableMethods.
    const auto methodIn = [&](Ref vtable) {
        return b_.loadFixed(vtable, Layout::kVTableMethods + early.index * kPointerSize);
    };
    // The base is that of the running method's vtable, not of the receiver's. A receiver may be of
    // a subclass, and its base could then be the very class that makes this call, which would call
    // itself again.
    const auto base = [&] { return b_.loadFixed(ownVTable(), Layout::kVTableBase); };
    switch (early.kind) {
        case EarlyCall::kVirtual:
            return methodIn(vtableOfReceiver(receiver));
        case EarlyCall::kSuper:
            return methodIn(base());
        case EarlyCall::kSuperInit:
            return b_.loadFixed(base(), Layout::kVTableInit);
        case EarlyCall::kStatic:
            return call(Routine::kStaticCallee, {}, early.index);
        case EarlyCall::kConstructor:
            return b_.loadFixed(vtableOf(read(receiver)), Layout::kVTableInit);
        case EarlyCall::kInterface:
            break;
    }
    // Only interface calls get here. Where the method lies depends on the receiver's type, so it
    // is looked up in that type's interface table at run time.
    const Ref object = read(receiver), vtable = vtableOf(object),
              type = b_.loadFixed(vtable, Layout::kVTableTraits);
    // The site remembers one entry of the table. If the first word of that entry is the method
    // that is called, its dispatch id holds; otherwise kBindInterface finds the id, for which it
    // gets the object and the site.
    const int64_t entry = Layout::kTraitsInterfaceTable + early.site->entry * sizeof(Traits::InterfaceEntry);
    const Inputs inputs = {b_.load(Kind::kWord, type, entry), b_.word(toWord(early.method)),
                           b_.load(Kind::kWord, type, entry + offsetof(Traits::InterfaceEntry, dispId)),
                           object};
    const Ref dispId = withRoutine(MirOp::kIfEqual, Routine::kBindInterface, inputs, toWord(early.site));
    // Here the id is a run-time value and can't go into the offset as in methodIn. It is scaled
    // and added to the vtable first: an id of 3 moves the address by 24 bytes, and the load adds
    // kVTableMethods.
    const Ref distance = b_.pure(MirOp::kMul, Kind::kWord, dispId, b_.word(kPointerSize));
    return b_.loadFixed(b_.pure(MirOp::kAdd, Kind::kWord, vtable, distance), Layout::kVTableMethods);
}

// The result, which goes to the receiver's slot.
Ref CallCode::callBound(const EarlyCall& early, uint32_t receiver) {
    // Through an interface the receiver goes as a Value; for the other kinds it is passed as it is
    // read from its slot.
    const Ref self = early.kind == EarlyCall::kInterface ? box(operand(receiver)) : read(receiver);
    std::vector<Ref> arguments = {self};
    // The arguments lie directly above the receiver: with the receiver in slot 7 and an argc of 2
    // they are slots 8 and 9.
    for (uint32_t i = 1; i <= early.argc; ++i) arguments.push_back(read(receiver + i));
    pass(arguments);
    // A constructor's answer is dropped and the new instance takes its place. findCallee reads the
    // receiver's slot once more, so the result may be written there only after the call.
    const Ref answer = callMethod(findCallee(early, receiver), early.argc, early.method->returnRep),
              result = early.kind == EarlyCall::kConstructor ? self : answer;
    write(receiver, result);
    return result;
}

// The helpers are asked in turn, and one that returns true has dealt with the whole call, so
// nothing more may be written for it. The plain call of callBound is what remains when all have
// declined.
void CallCode::emitCall(const EarlyCall& early, uint32_t receiver) {
    if (isRestInPlace(receiver)) return readRestLength(receiver);
    if (readArrayLength(early, receiver) || changeArray(early, receiver) || chooseNumber(early, receiver) ||
        callThroughApply(early, receiver) || callThroughCall(early, receiver) ||
        callTextMethod(early, receiver)) {
        return;
    }
    // The instance must be in the receiver's slot before the call is made: callBound reads it from
    // there as the receiver, and findCallee takes the constructor from its vtable.
    if (early.kind == EarlyCall::kConstructor) makeInstance(receiver);
    if (!takeInCall(early, receiver)) callBound(early, receiver);
}

// --- Behind a test

CallCode::Typed CallCode::callWith(const MethodInfo& method, const std::vector<Ref>& arguments, Ref callee) {
    // A letter that is read in place may have another form than the method's return type, which is
    // why the form is returned along with the value.
    if (const std::optional<Typed> letter = readLetter(method, arguments)) return *letter;
    pass(arguments);
    return {callMethod(callee, static_cast<uint32_t>(arguments.size() - 1), method.returnRep),
            method.returnRep};
}

// The result is a Value.
void CallCode::callMet(MethodInfo& method, const std::vector<Ref>& arguments, Ref callee,
                       const Exits& exits) {
    if (!takeInFunction(method, arguments, callee, exits)) callPlainly(method, arguments, callee, exits);
}

// Needs both a result variable and a done label in exits. The result is boxed because ways that
// share the variable may call methods with different return types.
void CallCode::callPlainly(const MethodInfo& method, const std::vector<Ref>& arguments, Ref callee,
                           const Exits& exits) {
    b_.def(*exits.result, box(callWith(method, arguments, callee)));
    b_.jump(*exits.done);
}

// --- Methods that the site has met: each is called behind a test of the receiver's type

std::vector<const Shortcut*> CallCode::methodsMet(LateOp op, const PropertySite* site, uint32_t argc) const {
    const bool reads = op == LateOp::kGetProperty;  // by getters
    // A name that is computed at run time can be another one at each call, so the methods met so
    // far say too little about the next.
    if ((op != LateOp::kCallProperty && op != LateOp::kCallPropLex && !reads) || site->name.isRuntime())
        return {};
    auto ways = site->known();
    std::erase_if(ways, [&](const Shortcut* way) {
        // The address of the type is put into the code and compared there, so the type has to live
        // at least as long as the code.
        if (way->access != Shortcut::Access::kMethod || !known_.outlivesCode(way->type)) return true;
        const MethodInfo& method = *way->type->methods()[way->dispatchId()];
        // The parameter and return types are read as soon as the call is written, so the method
        // must be resolved, and it must take this many arguments.
        return !method.is(MethodInfo::kResolved) || !method.acceptsCount(static_cast<int32_t>(argc));
    });
    // A read gives up altogether if even one way was dropped: with one getter and one slot met, 1
    // of 2 is left and the list comes back empty. A call goes on with the ways that are left.
    if (reads && ways.size() != site->known().size()) return {};  // slots have a shorter way
    return ways;
}

// Returns false where no method fits or no guess can be made, and the caller then has to write the
// access in another way. count includes the receiver, so a count of 3 asks for methods that accept
// 2 arguments.
bool CallCode::callMethodsMet(LateOp op, PropertySite* site, uint32_t first, uint32_t count) {
    const std::vector<const Shortcut*> ways = methodsMet(op, site, count - 1);
    std::optional<Guess> guess = guessAt(first, count);
    if (ways.empty() || !guess) return false;
    guess->open();
    callIfWatched(guess->other());
    for (const Shortcut* way : ways) {
        guess->startWay(way == ways.back());
        // Each way begins behind a label, where nothing found out before is certain, so the
        // operand is read and unboxed anew.
        const Ref object = objectIn(box(operand(first)));
        // What is no object gives 0 here. It goes to `other` and not to the next way, since each
        // of the ways needs an object.
        b_.jumpIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, object, b_.word(0)), true, guess->other());
        const Ref vtable = vtableOf(object), type = b_.loadFixed(vtable, Layout::kVTableTraits);
        // The type must be exactly the one met. An instance of a subclass may have overridden the
        // method, and goes on to the next way.
        jumpUnlessEqual(type, b_.word(toWord(way->type.get())), guess->next());
        MethodInfo& method = *way->type->methods()[way->dispatchId()];
        // The receiver takes the form that the method's parameter 0 has: the bare pointer, or the
        // boxed operand.
        std::vector<Ref> arguments = {isPointerRep(method.paramRep(0)) ? object : box(operand(first))};
        // Arguments beyond the declared parameters have no type to be converted to. With a
        // paramCount of 1 and a count of 3, argument 1 is coerced to its type and argument 2 gets
        // null for one.
        for (int32_t i = 1; i < static_cast<int32_t>(count); ++i) {
            arguments.push_back(
                coerce(operand(first + i), i <= method.paramCount ? method.paramType(i) : nullptr));
        }
        callMet(method, arguments,
                b_.loadFixed(vtable, Layout::kVTableMethods + way->dispatchId() * kPointerSize),
                {guess->other(), guess->done(), guess->variable()});
    }
    // Runs for receivers that none of the ways fits. A read has its own routine, which takes the
    // object as an input; calls store their operands for the late routine.
    guess->endWithValue([&] {
        return op == LateOp::kGetProperty ? call(Routine::kGetProperty, {box(operand(first))}, toWord(site))
                                          : callLate(op, site, first, count);
    });
    return true;
}

// The count of 1 is the object alone, so only getters that can be called without arguments are
// considered.
void CallCode::emitGetProperty(PropertySite* site, uint32_t object) {
    if (callMethodsMet(LateOp::kGetProperty, site, object, 1)) return;
    write(object, named(MirOp::kGetNamed, Routine::kGetProperty, {box(operand(object))}, site));
}

// A helper that returns false leaves the operation to the lines below it, down to the late
// routine. The result goes to slot first, over the first operand.
void CallCode::emitLate(LateOp op, Site* site, uint32_t first, uint32_t count) {
    if (op == LateOp::kNextValue) return nextElement(*site->as<PropertySite>(), first);
    if (op == LateOp::kNextName) return nextName(first);
    if (op == LateOp::kNewObject && makeLiteral(*site->as<LiteralSite>(), first, count)) return;
    if (op == LateOp::kNewArray) return makeArray(first, count);
    if ((op == LateOp::kNewFunction || op == LateOp::kNewActivation) && makeScoped(op, site, first)) return;
    if (testType(op, site, first)) return;
    if (op == LateOp::kInstanceOf) {
        const Inputs inputs = {box(operand(first)), box(operand(first + 1)), ownToplevel()};
        return write(first, box({withRoutine(MirOp::kInherits, Routine::kInherits, inputs), Rep::kBoolean}));
    }
    // Votes and guesses exist only at call sites. An operation without a site, or with one of
    // another kind, goes to its routine directly.
    if (!site || site->kind != Site::Kind::kCall) return write(first, callLate(op, site, first, count));
    callAnything(op, site->as<CallSite>(), first, count);
}

void CallCode::callAnything(LateOp op, CallSite* site, uint32_t first, uint32_t count) {
    if (op == LateOp::kCallProperty && (applyRow(site, first) || callLibrary(op, site, first))) return;
    if (callMethodsMet(op, site, first, count) || callMethodOfText(op, site, first)) return;
    std::optional<Guess> guess = guessAt(first, count);
    // This may write nodes itself, such as a null check, a load or a lookup, so it is asked only
    // where a guess can be made.
    const std::optional<Called> called = guess ? functionCalledBy(op, site, first) : std::nullopt;
    MethodInfo* const function = called ? functionMet(*called, site->votes.leader) : nullptr;
    if (!function) return write(first, callLate(op, site, first, count));
    std::vector<MethodInfo*> alternates;
    for (MethodInfo* const voted : {site->votes.alternate.get(), site->votes.third.get()}) {
        MethodInfo* const alternate = voted ? functionMet(*called, voted) : nullptr;
        // Where functionMet recognises a function made here, it returns that one for each vote.
        // The comparison drops such repetitions, which would only be tested twice.
        if (alternate && alternate != function) alternates.push_back(alternate);
    }
    site->votes.hasGuessed = true;
    callMostly(
        *guess, *function, *called, [&] { return callLate(op, site, first, count); }, alternates);
}

// --- Functions. One that is kept in a slot is mostly the same, so the call is made for it, behind a test.

// Of a call whose receiver is known to be null, or known not to be.
std::optional<CallCode::Called> CallCode::functionCalledBy(LateOp op, CallSite* site, uint32_t first) {
    const Traits* owner = (*state_)[first].traits;
    const auto with = [&](Typed function, uint32_t receiver, uint32_t argument) {
        // A call is seldom if votes could have been counted by now and there is no leader.
        // callMostly then doesn't try to take the body into the block, and callIfMet writes a
        // plain call.
        Called called{.function = function,
                      .receiver = receiver,
                      .constructs = op == LateOp::kConstruct || op == LateOp::kConstructProp,
                      .isSeldom = known_.knowsCalls() && !site->votes.leader};
        // Everything from here to the end of the stack is an argument. For kCall with first 4 and
        // a stack end of 8, the receiver is slot 5 and the arguments are slots 6 and 7.
        for (; argument < state_->stackEnd(); ++argument) called.arguments.push_back(operand(argument));
        return called;
    };
    if (op == LateOp::kCall) {
        const FrameValue& receiver = (*state_)[first + 1];
        // Null is replaced by the global object, and receiverFor decides that for a direct call
        // from the slot's type alone. If it could be either, the call stays late.
        const bool isKnown =
            receiver.traits == core_.traits.null || (receiver.notNull && receiver.rep() == Rep::kObject);
        if (!isKnown) return std::nullopt;
        return with({read(first), repOf(owner)}, first + 1, first + 2);
    }
    // There is no separate receiver, so the function's own slot fills the place; callIfMet hands
    // the row to makeReceiver before the call.
    if (op == LateOp::kConstruct) return with({box(operand(first)), Rep::kAtom}, first, first + 1);
    if (op != LateOp::kCallProperty && op != LateOp::kConstructProp) return std::nullopt;
    if (site->votes.leader && site->name.isRuntime()) {  // list[i]() or new list[i]()
        const Inputs inputs = {box(operand(first)), box(operand(first + 1))};
        const Ref found =
            element(MirOp::kGetElement, Storage::kLikelyArray, Routine::kNoElement, inputs, site);
        return with({found, Rep::kAtom}, first, first + 2);
    }
    // Slot first has the function, the next one the receiver that was given to Function.call, and
    // the arguments follow. Without any argument there is no slot for the receiver, so the count
    // must not be 0.
    if (site->votes.leader && site->access == Shortcut::Access::kFunctionCall && site->argumentCount) {
        Called called = with({box(operand(first)), Rep::kAtom}, first + 1, first + 2);
        called.through = site->dispatchId();
        return called;
    }
    if (site->votes.leader &&
        site->access == Shortcut::Access::kTable) {  // object.name() or new object.name()
        const Inputs inputs = {box(operand(first))};
        const Ref found = wayOf(site) == NamedWay::kPlaces
                              ? named(MirOp::kGetNamed, Routine::kFindFunction, inputs, site)
                              : call(Routine::kFindFunction, inputs, toWord(site));
        return with({found, Rep::kAtom}, first, first + 1);
    }
    const Binding binding = repOf(owner) == Rep::kObject ? owner->findBinding(site->name) : Binding();
    if (!binding.isSlot() || op == LateOp::kConstructProp) return std::nullopt;
    // The load below goes through the pointer, so the check has to come first.
    if (!(*state_)[first].notNull) emitNullCheck(first);
    const Typed function = {loadSlot(read(first), owner, binding.index()),
                            owner->slots()[binding.index()].rep};
    return with(function, first, first + 1);
}

// Null stands for the global object. Only Function.call and apply may find it at run time.
Ref CallCode::receiverFor(const MethodInfo& function, Ref callee, const Called& called) {
    const FrameValue& slot = (*state_)[called.receiver];
    if (slot.traits == core_.traits.null)
        return box({toPointer(outerScope(callee, function, 0)), Rep::kObject});
    const Ref given = box(operand(called.receiver));
    // For a direct call the question of null is settled already, and for a bound method callIfMet
    // puts in the closure's receiver later. The rest needs a test at run time, unless the slot
    // surely has an object.
    const bool isGiven =
        !called.through || function.is(MethodInfo::kBound) || (slot.notNull && slot.rep() == Rep::kObject);
    if (isGiven) return given;
    // One unsigned comparison finds all atoms from the base up to kUndefined. The atom kUndefined
    // gives a distance equal to `last` and counts as none, while a Value just below the base wraps
    // round to the largest number and counts as given.
    const Ref distance = b_.pure(MirOp::kSub, Kind::kLong, given, b_.constant(Kind::kLong, Value::kAtomBase)),
              last = b_.constant(Kind::kLong, Atom::kUndefined),
              isNone = b_.compare(MirOp::kLe, MirOp::kCompareUint, distance, last);
    // If isNone is 0 the given receiver is kept; otherwise the routine finds the global object
    // from the callee.
    return withRoutine(MirOp::kIfEqual, Routine::kGlobalOf, {isNone, b_.word(0), given, callee});
}

// In the forms of the parameters' types; the receiver is a Value.
std::vector<Ref> CallCode::convertArguments(const MethodInfo& function, Ref callee, const Called& called) {
    std::vector<Ref> arguments = {receiverFor(function, callee, called)};
    for (const Typed& argument : called.arguments) {
        // The row already has the receiver, so its size is the number of the next parameter,
        // counted from 1. With a paramCount of 2, a third argument gets the number 3 and no type.
        const auto number = static_cast<int32_t>(arguments.size());
        arguments.push_back(
            coerce(argument, number <= function.paramCount ? function.paramType(number) : nullptr));
    }
    return arguments;
}

// Are calls of it alike, and does the code keep it alive? The receiver of a bound method is an object then,
// or a text.
bool CallCode::isKnown(const MethodInfo& function) const {
    if (!function.is(MethodInfo::kBound)) return known_.staysWithCode(function);
    // Only the running code knows for whom a library's code takes and calls methods.
    if (function.pool->isBuiltin && method_.pool->isBuiltin) return false;
    // The function's address becomes part of the code. A native one must come from a pool that
    // outlives the code; one with bytecode must share this method's pool.
    const bool staysAlive =
        function.is(MethodInfo::kNative) ? known_.outlivesCode(function.pool) : function.pool == method_.pool;
    return staysAlive && function.is(MethodInfo::kResolved) &&
           !function.declaringTraits->is(Traits::kMachineType);
}

// The text of a function that this code has made itself, or the caller whose code it is taken into. Null for
// any other value.
MethodInfo* CallCode::madeFunction(Ref value) const {
    // madeFunctions is looked up by the function before it was boxed, so a box is looked through.
    if (b_[value].op == MirOp::kBox) value = b_[value].in[0];
    const auto made = here_.madeFunctions.find(value);
    if (made != here_.madeFunctions.end()) return made->second;
    if (!takenIn_) return nullptr;
    // A parameter of code that is taken in may be read from its variable or be the caller's
    // argument itself. A use is compared by variable, anything else by its node. Index 0, the
    // receiver, is left out.
    const bool isOfLocal = b_[value].op == MirOp::kUse;
    for (uint32_t i = 1; i < takenIn_->functions.size(); ++i) {
        const bool isIt =
            isOfLocal ? b_[value].variable() == variableOf(i) : value == takenIn_->call.arguments[i];
        // If the method assigns to this local, it may have another function by now, so nothing is
        // claimed.
        if (isIt) return changesLocal(method_, i) ? nullptr : takenIn_->functions[i];
    }
    return nullptr;
}

// What the call most likely reaches, if code can be made for that.
MethodInfo* CallCode::functionMet(const Called& called, MethodInfo* voted) const {
    // A function made here is certain and comes before a vote, and a vote comes before what the
    // constant pool finds likely. Only the first that is found is tested for fitness; an unfit one
    // isn't replaced by the next.
    const auto likely = here_.likelyFunctions.find(called.function.ref);
    MethodInfo* function = madeFunction(called.function.ref);
    if (!function) function = voted;
    if (!function && likely != here_.likelyFunctions.end()) function = likely->second;
    const bool isFit = function && function->acceptsCount(static_cast<int32_t>(called.arguments.size())) &&
                       function->declaringTraits->scope && function->declaringTraits->scope->size &&
                       isKnown(*function) && (!called.constructs || canConstruct(*function)) &&
                       !(called.through && nodeArea() == FrameArea::kLastNodeInside);
    return isFit ? function : nullptr;
}

// `otherwise` makes the call where it is another function, and none of the alternates either, whose arguments
// are the last operands.
void CallCode::callMostly(Guess& guess, MethodInfo& function, const Called& called,
                          const std::function<Ref()>& otherwise, std::span<MethodInfo* const> alternates) {
    const bool isAlone = alternates.empty();
    // With a single function that is called often enough, the body may fit into the current block,
    // without a guess being opened.
    if (isAlone && !called.isSeldom && takeFunctionIntoBlock(function, called, guess.slot(), otherwise))
        return;
    guess.open(Guess::Need::kUntilMemoryChanges);
    Called again = called;
    // The function is kept in a variable for the alternates, which begin behind labels. The number
    // is read before the count goes up: with 12 variables so far, the new one is number 12.
    const uint32_t variable = b_.mir().variableCount;
    if (!isAlone) b_.def(b_.mir().variableCount++, box(called.function));
    guess.startWay(isAlone);
    callIfMet(guess, function, called);
    for (MethodInfo* const alternate : alternates) {
        guess.startWay(alternate == alternates.back());
        again.function = {b_.use(variable, Kind::kValue), Rep::kAtom};
        // The arguments are read anew for each alternate, from the top of the stack: with a stack
        // end of 10 and two arguments, from slots 8 and 9.
        uint32_t slot = state_->stackEnd() - static_cast<uint32_t>(again.arguments.size());
        for (Typed& argument : again.arguments) argument = operand(slot++);
        callIfMet(guess, *alternate, again);
    }
    guess.endWithValue(otherwise);
}

// Jumps to `other` if it is no object.
Ref CallCode::functionObject(const Called& called, LabelId other) {
    // A null pointer and a Value that is no object both give 0 here, so one comparison keeps the
    // caller from loading a vtable through either.
    const Ref object =
        isPointerRep(called.function.rep) ? called.function.ref : objectIn(box(called.function));
    b_.jumpIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, object, b_.word(0)), true, other);
    return object;
}

// The toplevel that a function of the class libraries must have: each site has its own. Another's may not get
// the receiver, and its methods work for it. 0: any will do.
Ref CallCode::toplevelFor(const MethodInfo& function, const Called& called) {
    if (!function.pool->isBuiltin) return 0;
    if (function.is(MethodInfo::kBound)) return ownToplevel();
    // Only a receiver that really reaches the function counts: not one that is replaced by a new
    // instance or the global object, nor one that goes through Function.call or apply.
    const bool getsReceiver =
        !called.through && !called.constructs && (*state_)[called.receiver].traits != core_.traits.null;
    if (!getsReceiver) return 0;
    return b_.loadFixed(vtableOf(objectIn(box(operand(called.receiver)))), Layout::kVTableToplevel);
}

// That of the function, whose object this is; jumps to `other` if it is another one.
Ref CallCode::environmentIfMet(const MethodInfo& function, const Called& called, Ref object, Ref vtable,
                               LabelId other) {
    const bool isBound = function.is(MethodInfo::kBound);
    const Traits* expected = isBound ? core_.traits.methodClosure : function.declaringTraits.get();
    // Has to come before the loads below, since the offsets of the environment hold only for
    // objects of this type.
    jumpUnlessEqual(b_.loadFixed(vtable, Layout::kVTableTraits), b_.word(toWord(expected)), other);
    if (const Ref toplevel = toplevelFor(function, called))
        jumpUnlessEqual(b_.loadFixed(vtable, Layout::kVTableToplevel), toplevel, other);
    // A function has its environment within itself, so the address is computed. A closure only
    // points to one, which must be loaded.
    if (!isBound) return b_.pure(MirOp::kAdd, Kind::kWord, object, b_.word(Layout::kFunctionEnv));
    const Ref callee = b_.loadFixed(object, Layout::kClosureEnv);
    // All bound methods share one closure type, so the type doesn't tell which method it is. The
    // environment's method does.
    jumpUnlessEqual(b_.loadFixed(callee, Layout::kEnvMethod), b_.word(toWord(&function)), other);
    return callee;
}

// One way of the guess: the call, if it is that function.
void CallCode::callIfMet(const Guess& guess, MethodInfo& function, const Called& called) {
    // Each test jumps to the guess's next way, so nothing of the call itself may be done before
    // the tests have passed.
    const Ref object = functionObject(called, guess.next()), vtable = vtableOf(object);
    const bool isBound = function.is(MethodInfo::kBound);
    const Ref callee = environmentIfMet(function, called, object, vtable, guess.next());
    callIfWatched(guess.next());
    // The entry of Function's call or apply in the function's own vtable. 0 means that the
    // function is called directly.
    const Ref native = called.through
                           ? b_.loadFixed(vtable, Layout::kVTableMethods +
                                                      static_cast<int64_t>(*called.through) * kPointerSize)
                           : 0;
    if (native && function.library == LibraryMethod::kArrayPush && called.arguments.size() == 1)
        return pushThrough(guess, called);
    std::vector<Ref> arguments = native && convertsArguments(function)
                                     ? convertInNative(native, function, callee, called)
                                     : convertArguments(function, callee, called);
    // A closure brings its own receiver, which replaces whatever the caller gave. This comes after
    // the conversion, which has filled index 0.
    if (isBound) {
        const Ref receiver = toPointer(b_.loadFixed(object, Layout::kClosureReceiver));
        arguments[0] = isPointerRep(function.paramRep(0)) ? receiver : box({receiver, Rep::kObject});
    }
    if (native) return callThrough(guess, function, arguments, callee, native);
    // A construction can't go straight to the end of the guess, because its value is the instance
    // and not what the function returns. It comes back to a label of its own first.
    const LabelId returned = called.constructs ? b_.newLabel() : guess.done();
    const uint32_t instance = called.constructs ? makeReceiver(function, object, vtable, arguments) : 0;
    const Exits exits = {guess.next(), returned, guess.variable()};
    called.isSeldom ? callPlainly(function, arguments, callee, exits)
                    : callMet(function, arguments, callee, exits);
    if (!called.constructs) return;
    guess.goOnAt(returned);
    // The instance is taken from its variable, since the label has come between.
    guess.give(b_.use(instance, Kind::kValue));
}

}  // namespace ork2::jit
