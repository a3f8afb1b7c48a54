// The code that answers questions about Values. Mostly a jump follows that alone wants to know: then the
// answer is which way the code goes on.
#include "vm2/core/core.h"
#include "vm2/core/value.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

// The jump that alone wants to know what the record answers, or 0.
Ref Generator::jumpAfter(Ref question) const {
    // Steps over dead records and constants, for which no code stands between the question and its
    // jump. Stops at the last record at the latest.
    const auto next = [&](Ref ref) {
        do ++ref;
        while (ref + 1 < mir_.end() && (liveness_.isDead(ref) || mir_[ref].op == MirOp::kImm));
        return ref;
    };
    const Ref test = next(question), jump = test + 1 < mir_.end() ? next(test) : test;
    // The pattern is a comparison of the answer with 0 and a jump on that. If anything later than
    // the comparison reads the answer, it is needed as a word, and the pattern does not hold. Ref
    // 0 is no record and so can mean none.
    const bool isTested = mir_[test].op == MirOp::kCompareInt && mir_[test].in[0] == question &&
                          liveness_.lastUse(question) == test && immediate(mir_[test].in[1]) == 0;
    return isTested && (mir_[jump].op == MirOp::kJumpNe || mir_[jump].op == MirOp::kJumpEq) ? jump : 0;
}

Generator::Answer Generator::answerTo(const MirInstruction& question) {
    Answer answer{.question = question};
    if (const Ref jump = jumpAfter(current_)) {
        // The comparison and the jump are done with this answer, so the generator must not emit
        // them again.
        lastDone_ = jump;
        answer.target = wayTo(mir_[jump].label());
        // kJumpNe jumps if the answer is not 0, that is, if it is true; kJumpEq if it is false.
        answer.jumpsIf = mir_[jump].op == MirOp::kJumpNe;
    } else {
        answer.result = generalResult();
    }
    // Comes after the result has its register, because slowPath writes there.
    answer.slow = answer.target ? askSlowly(answer) : slowPath(question);
    return answer;
}

// No register is needed for what the routine answers.
Generator::SlowPath Generator::askSlowly(const Answer& answer) {
    const SlowPath path{as_.newLabel(), as_.newLabel()};
    const ColdSection cold(as_);
    as_.bind(path.start);
    registers_.saveAroundColdCall();
    passArguments(answer.question);
    callRoutine(answer.question.routine);
    // Only the lowest byte of the bool counts. The test comes after the restoring, which need not
    // keep the flags but has to leave rax alone.
    as_.extend(kMovzx8, Width::k32, kRax, kRax);
    registers_.restoreAfterColdCall();
    as_.test(Width::k32, kRax, kRax);
    // With the answer that jumps the code goes straight to the target, otherwise back to the main
    // section.
    as_.jump(answer.jumpsIf ? Cond::kNotEqual : Cond::kEqual, answer.target);
    as_.jump(path.done);
    return path;
}

// Turns the flags of the comparison just made into the answer. The caller has to emit what follows
// if there is no jump. An outcome other than kEq, kNe and kLt is taken for kLe.
void Generator::give(const Answer& answer, MirOp outcome, MirOp compare) {
    if (!answer.target) return setFromFlags(answer.result, outcome, compare);
    const bool isTrue = answer.jumpsIf;
    // "Not less" is a jump of its own and not "greater or equal", since with a NaN neither of
    // these holds: NaN < 1 is false, so kJumpNlt must be taken.
    jumpWhen(outcome == MirOp::kEq   ? isTrue ? MirOp::kJumpEq : MirOp::kJumpNe
             : outcome == MirOp::kNe ? isTrue ? MirOp::kJumpNe : MirOp::kJumpEq
             : outcome == MirOp::kLt ? isTrue ? MirOp::kJumpLt : MirOp::kJumpNlt
             : isTrue                ? MirOp::kJumpLe
                                     : MirOp::kJumpNle,
             compare, answer.target);
}

// Where the code goes on with that answer, and for a result puts that there. Leaves the flags alone.
Label Generator::wayOf(const Answer& answer, bool known) {
    // This emits a move on the spot, before the jump that the caller makes of the label. Where
    // that jump is not taken, a later write has to replace the result, and its register must not
    // be one of an input that is still to be read.
    if (!answer.target) as_.movImm(answer.result, known);
    // With jumpsIf true, a known true leads to the target and a known false to done, where the
    // code simply goes on.
    return answer.target && answer.jumpsIf == known ? answer.target : answer.slow.done;
}

void Generator::valueToBool(const MirInstruction& record) {
    constexpr uint64_t kInfinity = 0x7FF0'0000'0000'0000;
    const Reg value = general(record.in[0]);
    const Answer answer = answerTo(record);
    const Label isText = as_.newLabel(), isNumber = as_.newLabel(), isDouble = as_.newLabel();
    const MirInstruction& question = mir_[record.in[0]];
    // kEither's first input is the likelier one. If that is a boxed Boolean, two comparisons with
    // true and false come first; record 0 stands for having no such guess.
    const MirInstruction& mostly = mir_[question.op == MirOp::kEither ? question.in[0] : 0];
    if (mostly.op == MirOp::kBox && mostly.rep() == Rep::kBoolean) {
        for (const bool known : {true, false}) {
            compareWith(value, Value::boolean(known).bits());
            as_.jump(Cond::kEqual, wayOf(answer, known));
        }
    }
    // Takes kAtomBase off, so that an atom leaves its 32 bits in rcx. Numbers give more than that,
    // those below the base by wrapping round, so one unsigned comparison finds them.
    as_.mov(Width::k64, kRcx, value);
    as_.alu(Alu::kSub, Width::k64, kRcx, as_.constant(Value::kAtomBase));
    compareWith(kRcx, UINT32_MAX);
    as_.jump(Cond::kAbove, isNumber);
    // Taking off the string tag clears the tag bits only of a string, and then rax is already its
    // address.
    as_.lea(Width::k32, kRax, at(kRcx, -static_cast<int32_t>(Atom::kString)));
    as_.testImm(kRax, Atom::kTagMask);
    as_.jump(Cond::kEqual, isText);
    // The nulls, undefined and false are nothing but a tag.
    as_.movImm(kRax, Atom::kTagMask);
    // true lies 1 << kTagBits above false, and an object has its address above the tag; both are
    // thus greater than the mask.
    as_.alu(Alu::kCmp, Width::k32, kRax, kRcx);
    give(answer, MirOp::kLt, MirOp::kCompareUint);
    as_.bind(answer.slow.done);

    const ColdSection cold(as_);
    as_.bind(isText);  // null or as long as that word says
    as_.test(Width::k32, kRax, kRax);
    as_.jump(Cond::kEqual, wayOf(answer, false));
    as_.mov(Width::k32, kRcx, at(kRax, Layout::kStringLength));
    // The same word holds flags, such as the one for interned strings, which must not pass for a
    // length.
    as_.aluImm(Alu::kAnd, Width::k32, kRcx, Layout::kStringLengthMask);
    give(answer, MirOp::kNe, MirOp::kCompareUint);
    as_.jump(answer.slow.done);
    as_.bind(isNumber);
    // Integers are the Values from kLeastInteger on, and doubles lie below them. Among integers
    // only the one zero is false.
    compareWith(value, Value::kLeastInteger);
    as_.jump(Cond::kBelow, isDouble);
    compareWith(value, Value::kZero);
    give(answer, MirOp::kNe, MirOp::kCompareUint);
    as_.jump(answer.slow.done);
    as_.bind(isDouble);
    // Doubling pushes the sign out, and the -1 makes both zeros wrap to the greatest number. 1.0
    // gives 0x7FDF'FFFF'FFFF'FFFF, and infinity 0xFFDF'FFFF'FFFF'FFFF, just below the limit of
    // 0xFFE0'0000'0000'0000. A NaN gives at least the limit, so like zero it is false.
    as_.lea(Width::k64, kRax, at(value, value, 0, -1));  // without the sign: neither 0 nor a NaN
    compareWith(kRax, 2 * kInfinity);
    give(answer, MirOp::kLt, MirOp::kCompareUint);
    as_.jump(answer.slow.done);
}

// Is it null or undefined? XML has a say in that.
void Generator::equalsNothing(const MirInstruction& record) {
    const Value nothing = mir_[record.in[1]].value();
    const Reg value = general(record.in[0]);
    const Answer answer = answerTo(record);
    as_.mov(Width::k64, kRcx, value);
    as_.alu(Alu::kSub, Width::k64, kRcx, as_.constant(Value::kAtomBase));
    // The nulls lie below kUndefined, so one comparison serves three questions: equal is
    // undefined, below is null, and below or equal is either. Strict equality asks one of the
    // first two, the loose one the third.
    as_.aluImm(Alu::kCmp, Width::k64, kRcx, Atom::kUndefined);
    if (record.routine == Routine::kStrictEquals) {
        give(answer, nothing == Value::undefined() ? MirOp::kEq : MirOp::kLt, MirOp::kCompareUint);
        return as_.bind(answer.slow.done);
    }
    // wayOf may put a move between the comparison and this jump, which is why it has to leave the
    // flags alone.
    as_.jump(Cond::kBelowEqual, wayOf(answer, true));
    const Label no = wayOf(answer, false);
    compareWith(kRcx, UINT32_MAX);
    as_.jump(Cond::kAbove, no);
    // Takes off the object tag: what still has tag bits is no object, and otherwise rcx is the
    // object's address.
    as_.aluImm(Alu::kSub, Width::k32, kRcx, Atom::kObject);
    as_.testImm(kRcx, Atom::kTagMask);
    as_.jump(Cond::kNotEqual, no);
    as_.mov(Width::k32, kRax, at(kRcx, Layout::kObjectVTable));
    as_.mov(Width::k32, kRax, at(kRax, Layout::kVTableTraits));
    // An empty XMLList, for one, equals undefined, so the routine has to answer for these two
    // types.
    for (const Traits* type : {core_.traits.xml, core_.traits.xmlList}) {
        as_.aluImm(Alu::kCmp, Width::k32, kRax, addressOf(type));
        as_.jump(Cond::kEqual, answer.slow.start);
    }
    // If the way on is done itself, the code just runs into it.
    if (no.id != answer.slow.done.id) as_.jump(no);
    as_.bind(answer.slow.done);
}

void Generator::anyCompare(const MirInstruction& record) {
    const MirOp outcome = record.outcome();
    const MirInstruction& last = mir_[record.in[1]];
    // The special cases come in order: null or undefined as the last one, then a letter, then a
    // known integer in first place. What is left compares two Values, or a Value with a known
    // integer, which needs no register.
    if (last.op == MirOp::kImm && outcome == MirOp::kEq && last.value().isNullOrUndefined()) {
        return equalsNothing(record);
    }
    if (outcome != MirOp::kEq && (knownLetter(record.in[0]) || knownLetter(record.in[1])))
        return compareWithLetter(record);
    const std::optional<int32_t> known = knownInteger(record.in[1]), first = knownInteger(record.in[0]);
    if (first && !known && outcome != MirOp::kEq && jumpAfter(current_))
        return compareWithFirst(record, *first);
    const Reg a = general(record.in[0]), b = known ? kNoReg : general(record.in[1]);
    const Answer answer = answerTo(record);
    if (mir_[record.in[0]].likelyDouble || last.likelyDouble) return compareDoubles(answer, a, b);
    const Label noIntegers = as_.newLabel();
    if (known) {
        // A Value that is known to be an integer needs no test; for others, those below
        // kLeastInteger may be doubles or atoms.
        if (!isInteger(record.in[0])) {
            compareWith(a, Value::kLeastInteger);
            as_.jump(Cond::kBelow, noIntegers);
        }
        compareWith(a, Value::integer(*known).bits());
    } else {
        jumpUnlessIntegers(record, a, b, noIntegers);
        as_.alu(Alu::kCmp, Width::k64, a, b);
    }
    // Integers keep their numeric order in the bits of a Value, so an unsigned comparison of the
    // bits will do.
    give(answer, outcome, MirOp::kCompareUint);
    as_.bind(answer.slow.done);

    const ColdSection cold(as_);
    as_.bind(noIntegers);
    // Only equality of two unknown Values has more code in line for what is no number; otherwise
    // the routine answers.
    const Label noNumber = outcome == MirOp::kEq && !known ? as_.newLabel() : answer.slow.start;
    unboxNumber(kXmm14, a, noNumber, false);
    unboxInput(kXmm15, record.in[1], b, answer.slow.start, false);
    // The second one is the first operand here, so that "a < b" is asked as "b above a". That is
    // false for a NaN by itself, since ucomisd sets the carry flag then.
    as_.sse(kUcomisd, kXmm15, kXmm14);
    give(answer, outcome, MirOp::kCompareReal);
    as_.jump(answer.slow.done);
    if (outcome == MirOp::kEq && !known) compareOthers(answer, a, b, noNumber);
}

// For a jump. What the first one is less than is not less than, or the same as, that.
void Generator::compareWithFirst(const MirInstruction& record, int32_t first) {
    const MirOp outcome = record.outcome();
    const Reg second = general(record.in[1]);
    const Answer answer = answerTo(record);
    if (mir_[record.in[1]].likelyDouble) return compareDoubles(answer, kNoReg, second);
    const Label noInteger = as_.newLabel();
    compareWith(second, Value::kLeastInteger);
    as_.jump(Cond::kBelow, noInteger);
    compareWith(second, Value::integer(first).bits());
    // The flags compare the second with the first, so the opposite question is asked and its jump
    // turned round: 3 < x is not x <= 3, and 3 <= x is not x < 3. With x = 5, 5 <= 3 is false, so
    // 3 < x holds. This needs a jump, for a result would come out inverted.
    Answer opposite = answer;
    opposite.jumpsIf = !answer.jumpsIf;
    give(opposite, outcome == MirOp::kLt ? MirOp::kLe : MirOp::kLt, MirOp::kCompareUint);
    as_.bind(answer.slow.done);

    const ColdSection cold(as_);
    as_.bind(noInteger);
    unboxInput(kXmm14, record.in[0], kNoReg, answer.slow.start, false);
    unboxNumber(kXmm15, second, answer.slow.start, false);
    // Doubles must not be turned round like that, since with a NaN both questions are false. The
    // operands have their usual order, and the answer is given as asked.
    as_.sse(kUcomisd, kXmm15, kXmm14);
    give(answer, outcome, MirOp::kCompareReal);
    as_.jump(answer.slow.done);
}

std::optional<char16_t> Generator::knownLetter(Ref value) const {
    const MirInstruction& record = mir_[value];
    // null stands for everything that is no constant, as it is no string and so gives no letter.
    // The record has to be a Value, not a bare string pointer.
    const Value constant = record.op == MirOp::kImm ? record.value() : Value::null();
    const bool isLetter = constant.isString() && constant.string()->length() == 1;
    return isLetter ? std::optional(constant.string()->getCharAt(0)) : std::nullopt;
}

// In line: with another letter.
void Generator::compareWithLetter(const MirInstruction& record) {
    const std::optional<char16_t> first = knownLetter(record.in[0]);
    // The one that is no known letter goes into a register. If both are letters, the first is
    // taken as known.
    const Reg text = general(record.in[first ? 1 : 0]);
    const Answer answer = answerTo(record);
    textIn(text, kRcx, answer.slow.start);
    as_.mov(Width::k32, kRax, at(kRcx, Layout::kStringLength));
    as_.aluImm(Alu::kAnd, Width::k32, kRax, Layout::kStringLengthMask);
    // One unit against one unit decides the order alone; texts of other lengths go to the routine.
    as_.aluImm(Alu::kCmp, Width::k32, kRax, 1);
    as_.jump(Cond::kNotEqual, answer.slow.start);
    as_.mov(Width::k32, kRax, at(kRcx, Layout::kStringUnits));
    as_.extend(kMovzx16, Width::k32, kRax, at(kRax));
    // rcx held the string, which is not needed any more now that its unit is in rax.
    as_.movImm(kRcx, first ? *first : *knownLetter(record.in[1]));
    // The operands keep the order of the question: for "a" < text with the text "b", 97 is
    // compared with 98, and below means yes.
    as_.alu(Alu::kCmp, Width::k32, first ? kRcx : kRax, first ? kRax : kRcx);
    give(answer, record.outcome(), MirOp::kCompareUint);
    as_.bind(answer.slow.done);
}

// In the main section only. Whole numbers are among them.
void Generator::compareDoubles(const Answer& answer, Reg a, Reg b) {
    const MirInstruction& record = answer.question;
    const MirOp outcome = record.outcome();
    // Both are brought to doubles, whatever they hold, and what is no number goes to the routine.
    // A constant has no register and is taken from its record.
    unboxInput(kXmm14, record.in[0], a, answer.slow.start, mir_[record.in[0]].likelyDouble);
    unboxInput(kXmm15, record.in[1], b, answer.slow.start, mir_[record.in[1]].likelyDouble);
    as_.sse(kUcomisd, kXmm15, kXmm14);
    give(answer, outcome, MirOp::kCompareReal);
    as_.bind(answer.slow.done);
}

// The first is no number. In line: two strings that are interned, as literals and letters are, two Booleans,
// and two objects but for XML and its like.
void Generator::compareOthers(const Answer& answer, Reg a, Reg b, Label start) {
    as_.bind(start);
    const Label noText = as_.newLabel(), yes = wayOf(answer, true);
    // The same bits mean equal here: the first is no number and hence no NaN, the one thing that
    // differs from itself.
    as_.alu(Alu::kCmp, Width::k64, a, b);
    as_.jump(Cond::kEqual, yes);
    textIn(a, kRcx, noText);
    // A text against something else may need a conversion, which is left to the routine.
    textIn(b, kRdx, answer.slow.start);
    as_.mov(Width::k32, kRax, at(kRcx, Layout::kStringLength));
    // The "and" of both words keeps the mark only if both strings are interned. Then equal texts
    // are one object, and comparing the addresses is enough.
    as_.alu(Alu::kAnd, Width::k32, kRax, at(kRdx, Layout::kStringLength));
    as_.testImm(kRax, Layout::kStringIsInterned);
    as_.jump(Cond::kEqual, answer.slow.start);
    as_.alu(Alu::kCmp, Width::k32, kRcx, kRdx);
    give(answer, MirOp::kEq, MirOp::kCompareUint);
    as_.jump(answer.slow.done);

    as_.bind(noText);
    const Label no = wayOf(answer, false);
    as_.mov(Width::k64, kRcx, a);
    as_.alu(Alu::kXor, Width::k64, kRcx, b);
    as_.aluImm(Alu::kCmp, Width::k64, kRcx, 1 << Atom::kTagBits);
    as_.jump(Cond::kEqual, no);  // one is true, the other false
    for (const Reg value : {a, b}) {
        // Leaves the object's Traits in rax. Both have to be looked at, since one object that is
        // not compared by identity is enough to need the routine.
        objectIn(value, kRcx, answer.slow.start);
        as_.testImm(at(kRax, Layout::kTraitsFlags), Traits::kNotComparedByIdentity);
        as_.jump(Cond::kNotEqual, answer.slow.start);
    }
    // Both go by identity, and their bits differed above, so they are two objects.
    as_.jump(no);
}

// In line: one and the same, or two that are interned.
void Generator::textEqual(const MirInstruction& record) {
    const bool areStrings = mir_[record.in[0]].kind == Kind::kWord;
    const MirInstruction& last = mir_[record.in[1]];
    // The constant is a bare string pointer or a Value, depending on the kind of the inputs. An
    // interned one leads to equalsLiteral, which needs to look at one text only.
    const Value known = last.op != MirOp::kImm ? Value::null()
                        : areStrings           ? Value::of(fromWord<String>(last.word()))
                                               : last.value();
    if (known.isString() && known.string()->isInterned()) return equalsLiteral(record, *known.string());
    const Reg a = general(record.in[0]), b = general(record.in[1]);
    const Answer answer = answerTo(record);
    const Label yes = wayOf(answer, true);
    as_.alu(Alu::kCmp, Width::k64, a, b);
    as_.jump(Cond::kEqual, yes);
    // Two different strings are known to differ in text only if both are interned; if one is not,
    // the routine compares them.
    for (const Reg text : {a, b}) {
        stringIn(text, areStrings, answer.slow.start);
        as_.testImm(at(kRcx, Layout::kStringLength), Layout::kStringIsInterned);
        as_.jump(Cond::kEqual, answer.slow.start);
    }
    const Label no = wayOf(answer, false);
    if (no.id != answer.slow.done.id) as_.jump(no);
    as_.bind(answer.slow.done);
}

// Of a Value, or of a string that may be null. Leaves it in rcx.
void Generator::stringIn(Reg text, bool isString, Label noText) {
    if (!isString) return textIn(text, kRcx, noText);
    // A null pointer counts as no text, so that the caller never reads a length through it.
    as_.mov(Width::k32, kRcx, text);
    as_.test(Width::k32, kRcx, kRcx);
    as_.jump(Cond::kEqual, noText);
}

// Other texts are mostly literals and letters too, or shorter, or longer.
void Generator::equalsLiteral(const MirInstruction& record, const String& literal) {
    const bool isString = mir_[record.in[0]].kind == Kind::kWord;
    const Reg text = general(record.in[0]);
    const Answer answer = answerTo(record);
    const Label isNew = as_.newLabel(), yes = wayOf(answer, true);
    // The literal's address becomes part of the code, so the string has to stay where it is for as
    // long as the code is used.
    isString ? as_.aluImm(Alu::kCmp, Width::k32, text, addressOf(&literal))
             : compareWith(text, mir_[record.in[1]].value().bits());
    as_.jump(Cond::kEqual, yes);
    stringIn(text, isString, answer.slow.start);
    const Label no = wayOf(answer, false);
    // An interned text that is not this very literal must be another text. Only one that is not
    // interned needs a closer look.
    as_.testImm(at(kRcx, Layout::kStringLength), Layout::kStringIsInterned);
    as_.jump(Cond::kEqual, isNew);
    if (no.id != answer.slow.done.id) as_.jump(no);
    as_.bind(answer.slow.done);

    const ColdSection cold(as_);
    as_.bind(isNew);
    as_.mov(Width::k32, kRax, at(kRcx, Layout::kStringLength));
    as_.aluImm(Alu::kAnd, Width::k32, kRax, Layout::kStringLengthMask);
    // The length settles most of these: against "left", a new "right" has 5 units and not 4, so
    // the answer is no. A new "loft" has 4 as well and goes to the routine.
    as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(literal.length()));
    as_.jump(Cond::kNotEqual, no);
    as_.jump(answer.slow.start);
}

}  // namespace ork2::jit
