// What the library's methods do, done in place of a call: those of Arrays and texts, Math.min and Math.max.
#include <algorithm>

#include "vm2/exec/layout.h"
#include "vm2/jit/lowering/calls.h"

namespace ork2::jit {

// What the library does by itself for the one type that the site has met.
bool CallCode::callLibrary(LateOp op, CallSite* site, uint32_t first) {
    // Takes a call of a property whose site has met exactly one type, and a receiver that is not
    // yet held as a typed pointer. False comes back before anything is emitted, so the caller is
    // free to make the call in another way.
    if (op != LateOp::kCallProperty || site->known().size() != 1 || isPointerRep((*state_)[first].rep()))
        return false;
    const bool isLetter =
        site->access == Shortcut::Access::kCharAt || site->access == Shortcut::Access::kCharCodeAt;
    // A letter is read from a receiver that is only peeked at. The array operations go through
    // operand, whose read also calls share.
    const Typed receiver = {box(isLetter ? peekOperand(first) : operand(first)), Rep::kAtom};
    if (site->access == Shortcut::Access::kArrayPop || site->access == Shortcut::Access::kArrayShift) {
        const MirOp how = site->access == Shortcut::Access::kArrayPop ? MirOp::kArrayPop : MirOp::kArrayShift;
        // The site's address goes along as the number, so that the routine can make the call that
        // the site describes.
        write(first, inPlace(how, Routine::kCallWithNone, receiver, 0, toWord(site)));
    } else if (site->access == Shortcut::Access::kArrayPush || isLetter) {
        const MirOp how = isLetter ? MirOp::kTextUnit : MirOp::kArrayPush;
        // The argument is read at first + 1 without a look at the count, so these kinds of access
        // must stand for calls with exactly one argument.
        write(first, inPlace(how, Routine::kCallWithOne, receiver, box(operand(first + 1)), toWord(site)));
    } else {
        return false;
    }
    return true;
}

// The operation gets the receiver as it came and, in kHolder, the same object as an Array, or 0 if
// it is none. The number has to fit the routine: the site's address for kCallWithNone and
// kCallWithOne, the method's index for kArrayPush, kArrayPop and kArrayShift.
Ref CallCode::inPlace(MirOp op, Routine routine, Typed receiver, Ref argument, int64_t number) {
    const Ref object = receiver.rep == Rep::kAtom ? box(receiver) : receiver.ref;
    Inputs inputs = {object, argument};
    if (op != MirOp::kTextUnit) inputs[MirInstruction::kHolder] = objectOf(object, core_.traits.array);
    return withRoutine(op, routine, inputs, number);
}

// --- Arrays

// A subclass may have a length of its own.
bool CallCode::readArrayLength(const EarlyCall& early, uint32_t receiver) {
    if (early.kind != EarlyCall::kVirtual || early.method->library != LibraryMethod::kArrayLength)
        return false;
    const Ref object = read(receiver);
    // The first two inputs are compared: the traits found through the object's vtable and those of
    // Array itself. If they are equal, the third one, the length, is the result. For a subclass
    // they differ, and the getter at early.index is called on the fourth. The length is loaded
    // before the outcome is known, so the field must lie at the same place in an object of a
    // subclass.
    const Inputs inputs = {b_.loadFixed(vtableOf(object), Layout::kVTableTraits),
                           b_.word(toWord(core_.traits.array)),
                           b_.load(Kind::kWord, object, Layout::kArrayLength), object};
    write(receiver, withRoutine(MirOp::kIfEqual, Routine::kUintGetter, inputs, early.index));
    return true;
}

// By one element at its end. The value needs no box.
bool CallCode::changeArray(const EarlyCall& early, uint32_t receiver) {
    const LibraryMethod method = early.method->library;
    if (early.kind != EarlyCall::kVirtual) return false;
    // `push(a, b)` has an argc of 2, fits no branch and gives false with nothing emitted.
    if (method == LibraryMethod::kArrayPush && early.argc == 1) {
        const Ref value = box(operand(receiver + 1));
        write(receiver,
              inPlace(MirOp::kArrayPush, Routine::kArrayPush, operand(receiver), value, early.index));
    } else if (method == LibraryMethod::kArrayPop) {
        write(receiver, inPlace(MirOp::kArrayPop, Routine::kArrayPop, operand(receiver), 0, early.index));
    } else if (method == LibraryMethod::kArrayShift) {
        write(receiver, inPlace(MirOp::kArrayShift, Routine::kArrayShift, operand(receiver), 0, early.index));
    } else {
        return false;
    }
    return true;
}

// `Array.prototype.push.call(array, value)`. Any other receiver is left to the function.
void CallCode::pushThrough(const Guess& guess, const Called& called) {
    const Traits& type = *core_.traits.array;
    // objectOf gives 0 for what is no Array. The jump to the next guess comes before the array is
    // changed, so a wrong guess leaves nothing to undo.
    const Ref array = objectOf(box(operand(called.receiver)), &type);
    b_.jumpIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, array, b_.word(0)), true, guess.next());
    // The routine needs the method's index, which changeArray has from early.index. Here it is
    // found by the library mark: were push the fourth method, the difference would be 3.
    const auto push = std::ranges::find(type.methods(), LibraryMethod::kArrayPush, &MethodInfo::library);
    const Ref length = inPlace(MirOp::kArrayPush, Routine::kArrayPush, {array, Rep::kObject},
                               box(called.arguments[0]), push - type.methods().begin());
    guess.give(box({length, Rep::kUint}));
}

// --- Numbers

// Of several operands. Without a label they are known to be numbers; otherwise it jumps there for any other.
CallCode::Typed CallCode::chooseAmong(MirOp op, uint32_t first, uint32_t count,
                                      std::optional<LabelId> other) {
    // The count must be at least 1, or there would be nothing to return; chooseNumber refuses a
    // call without arguments. For the minimum of 3, 1 and 2, best is first 3, then 1 out of (1,
    // 3), then 1 out of (2, 1).
    std::optional<Typed> best;
    for (uint32_t slot = first; slot < first + count; ++slot) {
        Typed value = operand(slot);
        if (other && !isNumber(value)) {
            value = {box(value), Rep::kAtom};
            b_.jumpIf(isPlain(value.ref), true, *other);
            // The jump has left with whatever is no number, so from here on the value may be taken
            // for one without another test.
            here_.numbers.insert(value.ref);
        }
        best = best ? choose(op, value, *best) : value;
    }
    return *best;
}

// Any count. What is no number yet is left to the native.
bool CallCode::chooseNumber(const EarlyCall& early, uint32_t receiver) {
    constexpr uint32_t kMostArguments = 8;
    const bool isLeast = early.method->library == LibraryMethod::kMathMin,
               isMost = early.method->library == LibraryMethod::kMathMax;
    if (early.kind != EarlyCall::kVirtual || (!isLeast && !isMost) || !early.argc ||
        early.argc > kMostArguments) {
        return false;
    }
    const MirOp op = isLeast ? MirOp::kMin : MirOp::kMax;
    bool areNumbers = true;
    // The slot of the receiver holds what the method is called on. The arguments lie in receiver +
    // 1 to receiver + argc.
    for (uint32_t i = 1; i <= early.argc; ++i) areNumbers = areNumbers && isNumber(operand(receiver + i));
    if (areNumbers) {
        write(receiver, toNumber(chooseAmong(op, receiver + 1, early.argc, std::nullopt)));
        return true;
    }
    std::optional<Guess> guess = guessAt(receiver, early.argc + 1);
    if (!guess) return false;

    guess->open();
    // This may lead to the ordinary call, so it stands before the arguments are tested and
    // compared.
    callIfWatched(guess->other());
    const Typed best = chooseAmong(op, receiver + 1, early.argc, guess->other());
    // Decides in which form the result leaves the guess: as a boxed value or as a bare Number. The
    // ordinary call below has to deliver the same form, since both ways end in one variable.
    const bool isValue = best.rep == Rep::kAtom || integers_.isLongAsReal(best.ref);
    guess->give(isValue ? box(best) : toNumber(best));
    guess->end([&] {
        const Typed answer = {callBound(early, receiver), Rep::kNumber};
        return isValue ? box(answer) : answer.ref;
    });
    if (!isValue) return true;
    const Ref value = b_.use(variableOf(receiver), Kind::kValue);
    here_.numbers.insert(value);
    // Both ways have left a number, so the value can be unboxed without a test. The variable still
    // has the boxed value while the slot now holds a Number, so it counts as not saved, and the
    // next saveBelow defines the variable in the new form.
    here_.held[receiver] = {toNumber({value, Rep::kAtom}), false};
    return true;
}

// --- Texts

static std::optional<Routine> textRoutine(const MethodInfo& method) {
    struct Row {
        LibraryMethod method;
        Routine routine;
        Routine byInt{};  // of the twin that takes integers
    };
    static constexpr Row kRows[] = {
        {LibraryMethod::kStringIndexOf, Routine::kIndexOfByReal, Routine::kIndexOfByInt},
        {LibraryMethod::kStringLastIndexOf, Routine::kLastIndexOfByReal, Routine::kLastIndexOfByInt},
        {LibraryMethod::kStringSubstring, Routine::kSubstringByReal, Routine::kSubstringByInt},
        {LibraryMethod::kStringSlice, Routine::kSliceByReal, Routine::kSliceByInt},
        {LibraryMethod::kStringSubstr, Routine::kSubstrByReal, Routine::kSubstrByInt},
        {LibraryMethod::kStringToUpperCase, Routine::kToUpperCase},
        {LibraryMethod::kStringToLowerCase, Routine::kToLowerCase},
    };
    const auto* row = std::ranges::find(kRows, method.library, &Row::method);
    if (row == std::end(kRows)) return std::nullopt;
    // The last parameter decides, because indexOf takes a text before its position. The two case
    // methods have no parameters: paramRep(0) then speaks of the receiver, which is no integer, so
    // their empty byInt is not chosen.
    return method.paramRep(method.paramCount) == Rep::kInt ? row->byInt : row->routine;
}

Ref CallCode::callTextRoutine(Routine routine, const MethodInfo& method, Ref text, uint32_t arguments,
                              uint32_t argc) {
    // Input 0 is the text and input i is parameter i, counted from 1, whose operand lies at
    // arguments + i - 1. For substring with one argument, input 1 is converted from the operand
    // and input 2 is a constant made of the default value. A parameter that is not given must
    // therefore have a default.
    Inputs inputs = {text};
    for (int32_t i = 1; i <= method.paramCount; ++i) {
        const bool isGiven = i <= static_cast<int32_t>(argc);
        inputs[static_cast<size_t>(i)] =
            isGiven ? coerce(operand(arguments + static_cast<uint32_t>(i) - 1), method.paramType(i))
                    : constantOf(Value::of(method.defaultValue(i)), method.paramRep(i));
    }
    return call(routine, inputs);
}

// What charAt and charCodeAt give, whose arguments have been converted.
std::optional<CallCode::Typed> CallCode::readLetter(const MethodInfo& method,
                                                    const std::vector<Ref>& arguments) {
    // The text itself is arguments[0], so a size of 2 means one index.
    if (arguments.size() != 2 || !method.is(MethodInfo::kNative)) return std::nullopt;
    const Typed place = {arguments[1], method.paramRep(1)};
    if (method.library == LibraryMethod::kStringCharCodeAt)
        return Typed{charCodeAt(arguments[0], place), Rep::kNumber};
    if (method.library != LibraryMethod::kStringCharAt) return std::nullopt;
    // The address of the core's charStrings becomes part of the code, so the table must stay where
    // it is for as long as the code can run.
    const Ref letter = withRoutine(MirOp::kCharAt, Routine::kCharAt, {arguments[0], box(place)},
                                   reinterpret_cast<intptr_t>(core_.charStrings));
    return Typed{letter, Rep::kString};
}

bool CallCode::callTextMethod(const EarlyCall& early, uint32_t receiver) {
    const MethodInfo& method = *early.method;
    if (early.kind != EarlyCall::kVirtual) return false;
    // The receiver is not read, as the result depends on the argument alone. With another count
    // textRoutine finds no row for this method, and the answer is false.
    if (method.library == LibraryMethod::kStringFromCharCode && early.argc == 1) {
        write(receiver, call(Routine::kFromCharCode, {toInt(operand(receiver + 1))}));
        return true;
    }
    const std::optional<Routine> routine = textRoutine(method);
    if (routine) write(receiver, callTextRoutine(*routine, method, read(receiver), receiver + 1, early.argc));
    return routine.has_value();
}

// Of an untyped receiver that was a string so far.
bool CallCode::callMethodOfText(LateOp op, CallSite* site, uint32_t first) {
    const Traits* type = core_.traits.string;
    const auto argc = static_cast<uint32_t>(site->argumentCount);
    // The name must be known while compiling, and the site must have bound it to a method of
    // String. Otherwise the binding's index would not lead into String's method table.
    if (op != LateOp::kCallProperty || site->name.isRuntime() || site->type != type ||
        !site->binding.isMethod()) {
        return false;
    }
    const MethodInfo& method = *type->methods()[site->binding.index()];
    // textRoutine asks for the forms of the parameters, so a method that is not resolved yet is
    // passed over.
    const std::optional<Routine> routine =
        method.is(MethodInfo::kResolved) ? textRoutine(method) : std::nullopt;
    std::optional<Guess> guess = guessAt(first, argc + 1);
    if (!routine || !method.acceptsCount(site->argumentCount) || !guess) return false;
    guess->open();
    callIfWatched(guess->other());
    // Gives the string in the value, or 0 for anything else, which then goes to the late call. The
    // arguments are converted only after this test; otherwise the late call would convert them a
    // second time.
    const Ref text = withRoutine(MirOp::kTextIn, Routine::kNoText, {box(operand(first))});
    b_.jumpIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, text, b_.word(0)), true, guess->other());
    const Ref result = callTextRoutine(*routine, method, text, first + 1, argc);
    guess->give(box({result, method.returnRep}));
    // The receiver counts as one of the argc + 1 operands. Both ways give a boxed value, whatever
    // returnRep is.
    guess->endWithValue([&] { return callLate(op, site, first, argc + 1); });
    return true;
}

}  // namespace ork2::jit
