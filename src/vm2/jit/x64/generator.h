// Turns a method's MIR into x86-64 code, in one pass from the first record to the last.
//
// The code is an Entry. Its frame is: return address, the caller's rbp, then what Frame hands out; rsp stands
// still in the body. Whatever seldom runs lies behind the method: the calls of records that do their usual
// case in line, throws, and the way into a loop from outside.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "vm2/core/traits.h"
#include "vm2/jit/routines.h"
#include "vm2/jit/x64/registers.h"

struct GCLayout;

namespace ork2 {
struct Place;
}

namespace ork2::jit {

// Serves a single method and a single call of generate: the frame and the list of frame size sites
// grow on the way and are not reset. The assembler is borrowed and gets cleared when generate
// starts, so code it holds from an earlier method must have been copied out by then.
class Generator {
  public:
    // mir, liveness and assembler are kept by reference, as is the core of the toplevel, so they
    // must outlive the Generator.
    Generator(const Mir& mir, const Liveness& liveness, const Toplevel& toplevel, x64::Assembler& assembler,
              PrintWriter* listing);

    // Empty when the frame would be too large. Valid while the assembler keeps it.
    std::span<const uint8_t> generate();

    // Final once generate has returned, since the prologue still allocates from the frame. It is
    // the size given to the stack reservations, and after an empty result it is the size that was
    // too large.
    uint32_t frameSize() const { return frame_.size(); }
    // A reference into this Generator, so it has to be read or copied while the Generator lives.
    const Registers::Statistics& statistics() const { return registers_.statistics(); }

  private:
    using Label = x64::Label;
    using Reg = x64::Reg;
    using Xmm = x64::Xmm;
    using Operand = x64::Operand;

    static constexpr uint8_t kWordBits = 32;         // above an atom, a Value only tells that it is one
    static constexpr uint32_t kUncountedTagBit = 4;  // undefined, booleans and numbers have it

    // Of what lies in low memory and outlives the code.
    static int32_t addressOf(const void* object) { return static_cast<int32_t>(toWord(object)); }
    // An absolute operand without a base register. The offset is added at translation time: an
    // object at 0x1000 with offset 8 gives 0x1008. The sum has to fit in an int32_t as well.
    static Operand inMemory(const void* object, int32_t offset = 0) {
        return x64::at(x64::kNoReg, addressOf(object) + offset);
    }

    // --- The method and its control flow (generator.cpp)

    void prologue();
    // Reads rdi and overwrites rax, so it belongs in the prologue, before the code of a record can
    // take either.
    void keepScopes();
    // Also settles notesLinesInside_, which within() reads, so it must run before the first record
    // is translated.
    void linkNodesInside();
    // Clears file and line together, so that neither is left over from an earlier use of the node.
    void forgetLine(FrameArea node);
    // Follows the order of the records, not the way control takes at run time. Comparing nodes
    // relies on the enum going from the outer to the inner ones.
    void within(FrameArea node);
    // Written out at each kReturn record: a method with three live returns has three copies, and
    // none jumps to a shared one.
    void epilogue();
    void select(const MirInstruction& record);
    void block(const MirInstruction& record);
    // Null outside the loops. The result points into loops_, so comparing two pointers tells
    // whether two refs are in the same loop.
    const Loop* loopAround(Ref ref) const;
    // Null when current_ is in none. After the walk current_ is at mir_.end(), behind the last
    // done block, so it finds nothing there.
    const Detour* currentDetour() const;
    // Gives the label to jump to from the current place. It depends on current_ and loop_, so the
    // result must not be kept for a jump from elsewhere. Ways are not shared: two calls for the
    // same block of another loop write two.
    Label wayTo(LabelId label);
    void jump(const MirInstruction& record);
    // Emits nothing but jumps, which leave the flags alone; the flags must still be those of the
    // compare when it is called. If the condition fails, control goes on behind.
    void jumpWhen(MirOp jump, MirOp compare, Label target);
    // The index must be below the number of targets, as it is not tested here. Overwrites rax and
    // rcx, rax before the index is read, so the index must not be in rax.
    void jumpThroughTable(Reg index, std::span<const Label> targets);
    // The targets keep the order of mir_.targetsOf, so an input of 0 takes the first.
    void jumpTable(const MirInstruction& record);
    // Works together with land: this makes the label and has the running code store its address in
    // the node, and land binds it after the walk.
    void protect();
    // Written once, behind the last record. It finds the frame by the node's offset, so the node
    // passed in must belong to a frame of this same method.
    void land();
    // The kind of the input, not that of the record, decides between xmm0 and rax.
    void leave(const MirInstruction& record);
    // The register must still hold what the prologue left in it when this record's turn comes.
    void incoming(const MirInstruction& record);

    // --- Plain operations (operations.cpp)

    std::optional<int32_t> immediate(Ref input) const;
    Operand address(const MirInstruction& record);
    bool isReadInPlace(Ref value) const;
    void load(const MirInstruction& record);
    void store(const MirInstruction& record);
    void optionalArgument(const MirInstruction& record);
    void accessDomainMemory(const MirInstruction& record);
    void compare(const MirInstruction& record);
    void outcome(const MirInstruction& record);
    void choose(const MirInstruction& record);
    void setFromFlags(Reg to, MirOp outcome, MirOp compare);
    // Gets the ops from kAdd to kXor when the kind is not kDouble; kMin, kMax, kDiv and kRem of
    // integers have emitters of their own.
    void integerArithmetic(const MirInstruction& record);
    void chooseInteger(const MirInstruction& record);
    // The three shifts come here whatever the kind of the record is.
    void shift(const MirInstruction& record);
    // Serves both kDiv and kRem of integers, so the op has to tell which of the two results is
    // wanted.
    void divide(const MirInstruction& record);
    void reduceInPlace(Reg dividend, Reg divisor, Label done);
    void divideByConstant(Reg dividend, int64_t divisor, bool wantsRemainder, bool mayBeNegative);
    void chooseReal(MirOp op, Xmm left, Operand right);
    // Gets kMin, kMax and kDiv of doubles along with the ops from kAdd to kXor; kRem goes to
    // realRemainder instead.
    void realArithmetic(const MirInstruction& record);
    // Covers widening, the low word, and integers to doubles. The way from a double to an integer
    // is realToInt.
    void convert(const MirInstruction& record);

    // --- Calls (calls.cpp)

    void passArguments(const MirInstruction& record);
    Operand environment();
    void setCallStack(FrameArea innermost, Reg scratch);
    void callFromNode(Operand target);
    void callRoutine(Routine routine);
    void takeResult(AnyReg to, const MirInstruction& record);
    void call(const MirInstruction& record);
    void callMethod(const MirInstruction& record);
    void keepResult(const MirInstruction& record);
    // Writes the record's call of its routine out of line. Both labels are new; the caller binds `done`.
    struct SlowPath {
        // The code in line jumps to start when its usual case does not hold, and the call comes
        // back at done, which therefore has to be bound behind that code.
        Label start, done;
    };
    SlowPath slowPath(const MirInstruction& record);
    // The prologue takes the result as the target of a conditional jump, so a test that passes
    // costs no more than a jump not taken.
    Label throwing(Routine routine);  // which takes nothing but the environment
    // Takes kIfEqual and kIfUnequal alike, so the sense of the test has to come from the record's
    // op.
    void guard(const MirInstruction& record);

    // --- Values (values.cpp)

    void compareWith(Reg value, uint64_t bits);
    void boxInPlace(Reg reg, Rep rep);
    void cleanDouble(Reg bits);
    bool isClean(Ref real, int depth = 4) const;
    void unboxNumber(Xmm to, Reg value, Label noNumber, bool likelyDouble);
    bool isInteger(Ref value) const;
    void jumpUnlessIntegers(const MirInstruction& record, Reg a, Reg b, Label target);
    void truncateToWord(Reg to, Xmm from, Label tooLarge);
    void box(const MirInstruction& record);
    std::optional<int32_t> expectedTag(Ref value) const;
    void atomToValue(const MirInstruction& record);
    void openBox(Reg atom);
    void atomToValueInPlace(Reg reg, bool likelyDouble = false);
    void plainToValue(Reg reg, std::optional<Label> isBox);
    void realToInt(const MirInstruction& record);
    void realRemainder(const MirInstruction& record);
    void smallIntegerIn(Reg value, Label other);
    void valueToAtom(const MirInstruction& record);
    void wordIn(Reg to, Reg value, Label other);
    void valueToInt(const MirInstruction& record);
    void valueToReal(const MirInstruction& record);
    void findSupertype(const Traits& type, Label missing);
    void cast(const MirInstruction& record);
    void instanceOf(const MirInstruction& record);
    void inherits(const MirInstruction& record);
    void nullCheck(const MirInstruction& record);
    void pointerIn(Reg value, Reg to, Label noObject);
    void objectIn(Reg value, Reg to, Label noObject);
    std::optional<int32_t> knownInteger(Ref value) const;
    void unboxInput(Xmm to, Ref input, Reg value, Label noNumber, bool likelyDouble);
    void anyArithmetic(const MirInstruction& record);
    void addKnown(Reg result, Reg value, int32_t known, Label noIntegers);
    void multiplyByKnown(Reg result, Reg value, int32_t known, Label noIntegers);
    void combineIntegers(const MirInstruction& record, Reg result, Reg a, Reg b, Label noIntegers);
    void anyRemainder(const MirInstruction& record);
    void anyChoose(const MirInstruction& record);

    // --- Questions about Values (conditions.cpp)

    // Where the answer goes: into a register, or to a jump.
    struct Answer {
        // Held by reference: the record must live as long as the Answer, and an Answer cannot be
        // assigned to.
        const MirInstruction& question;
        // Stays kNoReg when the answer goes to a jump.
        Reg result = x64::kNoReg;
        Label target = {};
        // Which answer takes the jump to target; it has no meaning when the answer goes into a
        // register.
        bool jumpsIf = false;
        SlowPath slow = {};
    };
    Ref jumpAfter(Ref question) const;
    Answer answerTo(const MirInstruction& question);
    SlowPath askSlowly(const Answer& answer);
    void give(const Answer& answer, MirOp outcome, MirOp compare);
    Label wayOf(const Answer& answer, bool known);
    void valueToBool(const MirInstruction& record);
    void equalsNothing(const MirInstruction& record);
    void anyCompare(const MirInstruction& record);
    void compareDoubles(const Answer& answer, Reg a, Reg b);
    void compareWithFirst(const MirInstruction& record, int32_t first);
    std::optional<char16_t> knownLetter(Ref value) const;
    void compareWithLetter(const MirInstruction& record);
    void compareOthers(const Answer& answer, Reg a, Reg b, Label start);
    void textEqual(const MirInstruction& record);
    void stringIn(Reg text, bool isString, Label noText);
    void equalsLiteral(const MirInstruction& record, const String& literal);

    // --- Elements (elements.cpp)

    bool isWhole(Ref real, int depth = 8) const;
    Reg indexOf(AnyReg key, Kind kind, Label noIndex, bool isWhole = false);
    void checkIndex(Reg index, Reg object, int32_t elements, Label outside);
    Operand elementAt(const MirInstruction& record, Reg object, AnyReg key, Label outside);
    void getElement(const MirInstruction& record);
    void getVectorElement(const MirInstruction& record);
    void elementToValue(Reg element, Storage elements, bool likelyDouble);
    void storeElement(Operand element, AnyReg value, Kind kind, Storage elements);
    Operand elementOfArray(const MirInstruction& record, Reg array, Label other, Label outside);
    bool isNumber(Ref value) const;
    bool isUncounted(Ref value) const;
    void jumpIfCounted(Reg value, Label target);
    void jumpIfCounted(Operand value, Label target, bool isLikelyBoolean = false);
    void jumpIfPlainAndCounted(Operand upperHalf, Operand value, Label target);
    void jumpUnlessCounted(Operand value, Label target);
    void getArrayElement(const MirInstruction& record);
    void getRestElement(const MirInstruction& record);
    void getTableElement(const MirInstruction& record);
    void getElementByText(const MirInstruction& record);
    void setElement(const MirInstruction& record);
    void setNumberElement(const MirInstruction& record);
    void setAtomElement(const MirInstruction& record);
    void setGuessedElement(const MirInstruction& record);
    void setArrayElement(const MirInstruction& record);
    void unitAt(Reg to, Reg string, Reg index, Label outside);
    void charCode(const MirInstruction& record);
    void letterAt(Reg to, Reg string, Reg index, String* const* letters, Label other);
    void charAt(const MirInstruction& record);
    void codeToReal(const MirInstruction& record);

    // --- What the library's methods do, in place (library.cpp)

    SlowPath startInPlace(const MirInstruction& record);
    void openArray(Reg array, Label other);
    void storeLength(Reg array, Reg length);
    void arrayPush(const MirInstruction& record);
    void takeElement(Reg array, Reg result, bool isLast, Label other);
    void arrayPop(const MirInstruction& record);
    void arrayShift(const MirInstruction& record);
    void textIn(Reg value, Reg to, Label noText);
    // The one that select calls for kTextIn; the overload above works on registers already chosen
    // and leaves through its label.
    void textIn(const MirInstruction& record);
    void textUnit(const MirInstruction& record);
    void readLength(const MirInstruction& record);

    // --- What fields name (counting.cpp)

    void recount(Label other);
    void recountValue(Reg object, Reg value, bool isFirst, Label other);
    void startField(const MirInstruction& record, int32_t offset,
                    const std::function<void(Reg object)>& noteCounted);
    void countUp(Reg object, int32_t tag = 0);
    void countedIn(Reg word, Label none);
    // generate calls this after the last record and the landing, so the subroutine stands where no
    // code falls into it.
    void writeRecounting();
    void countNew(Label fail);
    void countOld(const GCLayout& places);
    void putIntoTable(const GCLayout& places);
    void setPointer(const MirInstruction& record);

    // --- Records of calls (recording.cpp)

    Label openingLog(Label opened, Label unwanted);
    void recordCall(const MirInstruction& record);

    // --- New objects (objects.cpp)

    void forgetLastMade();
    void leaveIfWatched(Label other);
    bool isStoredFirst(const MirInstruction& record, int64_t offset, Rep rep) const;
    void resetSlots(const MirInstruction& record, Reg object, const Traits& type, Label other);
    void keepLast(const MirInstruction& record, Reg object, const SlowPath& slow);
    void newActivation(const MirInstruction& record);
    void newFunction(const MirInstruction& record);
    void startActivation(Reg env, Reg object, const Traits& type, Label other);
    void copyFunction(const MirInstruction& record, const MethodInfo& method);
    void copyImage(Reg function, int32_t size, int32_t blockSize);
    void fillScopes(Reg env, Reg function, int32_t chain, uint32_t count);
    Operand lastOf(const MirInstruction& record);
    void makeAgain(const MirInstruction& record, Reg object, const std::function<void()>& make);
    void takeBlock(Reg block, uint32_t size, bool holdsNothing, Label other);
    void clear(Reg object, uint32_t start, uint32_t end);
    void beginPlain(Reg object);
    void startShape(Reg object, const Shape& shape, bool isFilled);
    void newObject(const MirInstruction& record);
    void newPlain(const MirInstruction& record);
    void startPlace(const MirInstruction& record);

    // --- New Arrays (arrays.cpp)

    void replaceCounted(Operand place, Reg value, const SlowPath& slow);
    void appendElement(Reg array, Reg value, bool isNumber, const SlowPath& slow);
    void newArray(const MirInstruction& record);
    void startElement(const MirInstruction& record);

    // --- Elements in tables (tables.cpp)

    void searchTable();
    // Like writeRecounting, called once behind the method's code. generate does not ask first
    // whether a record needed the search.
    void writeSearching();
    void jumpUnlessArrayItself(const MirInstruction& record, Reg array, Label other);
    void indexBehindDense(const MirInstruction& record, Label other);
    void readBehindDense(const MirInstruction& record, Reg array, Reg result, const SlowPath& slow);
    void writeBehindDense(const MirInstruction& record, Reg array, const SlowPath& slow);
    void replaceAtom(Label other);
    void setTableElement(const MirInstruction& record);

    // --- Dynamic properties (properties.cpp)

    static bool hasFixedName(const MirInstruction& record);
    void takeTag(Reg value, bool isAtom, std::optional<Label> null, Label noObject);
    void objectOf(const MirInstruction& record);
    void matchSite(const MirInstruction& record, Reg object, Label other);
    void findMetPair(const MirInstruction& record, Label other);
    void readMet(Reg to, Operand place, Rep rep, bool likelyDouble);
    void putInPlace(Reg value, bool likelyDouble, Label other);
    void jumpUnlessPlain(Operand atom, Reg scratch, Label other);
    void putWholeDouble(Reg value, Label other);
    void putUncounted(Reg value, Label other);
    void setAtom(const MirInstruction& record);
    Operand findPair(const MirInstruction& record, Label noTable, Label other);
    void readSlot(const MirInstruction& record, Reg result, Label isAtom, const SlowPath& slow);
    void objectIn(const MirInstruction& record);
    void getFromSlots(const MirInstruction& record);
    Operand placeIn(Operand object, const Shape& shape, uint32_t index);
    void findNewestAddress(const MirInstruction& record, Reg object, Label noPlaces, Label other);
    void findNewestOffset(const MirInstruction& record, Reg object, Label other);
    template <class IsFit, class Access>
    void forEachPlace(const MirInstruction& record, const SlowPath& slow, Label other, IsFit isFit,
                      Access access);
    void jumpUnlessShaped(Operand object, const Shape& shape, Label target);
    void jumpUnlessOwn(const MirInstruction& record, Operand object, const Shape& shape, Label target);
    void getFromLikelyPrototype(const MirInstruction& record, const Place& place, Reg result, Label other);
    void readInherited(const Place& place, Operand holder, Reg result, Label other);
    void searchPrototypes(const MirInstruction& record, const Place& place, Reg result, Label other);
    void getFromPlaces(const MirInstruction& record);
    void setInPlaces(const MirInstruction& record);
    void getClosure(const MirInstruction& record);
    void getWhereMet(const MirInstruction& record);
    void setWhereMet(const MirInstruction& record);
    void getNamed(const MirInstruction& record);
    void setNamed(const MirInstruction& record);

    // For a value that is kept in a general register; a double has to be asked for through real.
    Reg general(Ref input) { return asGeneral(registers_.inRegister(input)); }
    Xmm real(Ref input) { return asXmm(registers_.inRegister(input)); }
    // Takes no ref, because the result meant is that of the record last given to registers_.begin.
    // Call it between begin and end.
    Reg generalResult() { return asGeneral(registers_.forResult()); }

    const Mir& mir_;
    const Liveness& liveness_;
    const OrkCore& core_;
    const uint64_t startOfPlain_;  // Layout::startOfPlain
    x64::Assembler& as_;
    // Null when no listing is wanted, so it has to be tested before each use.
    PrintWriter* const listing_;
    // Has to be sorted by last and free of overlaps, as loopAround finds a loop by binary search.
    // It must not change during the walk, because loop_ points into it.
    const std::vector<Loop> loops_;
    // Must stay declared before registers_, which is constructed with it: members are initialised
    // in the order of their declaration.
    Frame frame_;
    Registers registers_;

    // The record being translated. The walk leaves it at mir_.end(), and land relies on that when
    // it asks for the ways to the handlers.
    Ref current_ = 0;
    Ref lastDone_ = 0;  // when a record has done the work of those up to that one
    // Points into loops_, or is null outside the loops. Each change is passed to
    // registers_.enterLoop in the same step, so that both agree about the loop.
    const Loop* loop_ = nullptr;
    // Indexed by LabelId. The labels are made before the walk and bound when block() reaches their
    // records.
    std::vector<Label> labels_;
    // The node that the records now being translated belong to. It starts at kCallStackNode and is
    // changed by within().
    FrameArea node_ = FrameArea::kCallStackNode;
    // While false, within() emits nothing, since the fields cleared by the prologue have not been
    // written by a record.
    bool notesLinesInside_ = false;
    Operand readInPlace_ = x64::kNoReg;
    // The node is part of the key, so one routine can have a separate label for each node it is
    // thrown from.
    std::map<std::pair<Routine, FrameArea>, Label> throwers_;
    Label recounting_, searching_;   // subroutines that the code needs
    // Counts from the front: the first so many are saved. The epilogue reads it again at each
    // return, so it must not change after the prologue.
    size_t savedRegisterCount_ = 0;  // of kLoopRegisters
    // Offset from rbp of the first saved register; the others follow upward, 8 bytes apart.
    int32_t savedRegisters_ = 0;
    // What reserveStack returned. The size is not final when these places are written, so generate
    // fills it in at the end through setReserved.
    std::vector<uint32_t> frameSizeSites_;
    Label landing_ = {};  // of a method with handlers
};

}  // namespace ork2::jit
