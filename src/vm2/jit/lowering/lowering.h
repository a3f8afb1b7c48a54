// The compiler's front end: turns the verifier's walk into MIR.
//
// Each slot of the verifier's frame stands for the record that computes it, in the form of its static type:
// int, uint and Boolean as a word, Number as a double, classes as a pointer without tag, * and Object as a
// Value. A local is put into its variable at every store, scopes and operands when a block ends. Conversions
// are undone where they meet their opposite, so a number that passes through an untyped place in one block is
// never boxed.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "vm2/core/core.h"
#include "vm2/core/method.h"
#include "vm2/exec/env.h"
#include "vm2/exec/verifier/code_sink.h"
#include "vm2/jit/compiler.h"
#include "vm2/jit/lowering/block_knowledge.h"
#include "vm2/jit/lowering/integers.h"
#include "vm2/jit/lowering/known_objects.h"
#include "vm2/jit/lowering/rest_uses.h"
#include "vm2/jit/mir/builder.h"
#include "vm2/jit/mir/numbers.h"
#include "vm2/jit/routines.h"

namespace ork2::jit {

constexpr uint32_t kFromStart = UINT32_MAX;

class CodegenMIR final : public CodeSink {
  public:
    // What a method needs to know that is put into a caller's code.
    struct Inlining;

    CodegenMIR(MethodInfo& method, Toplevel* toplevel, MirBuilder& builder, Inlining* inlining = nullptr);

    // Before a walk.
    void learnFrom(const MethodEnv& env) { known_.learnFrom(env); }
    // Also before it: the method can be entered too where this call is (compiler.h).
    void enterAlsoAt(const InterpretedFrame& running);
    // And what an earlier walk has found out about the locals.
    void layOut(std::vector<VariableForm> forms) { forms_ = std::move(forms); }

    // In place of a walk: code that converts a row of Values and calls the method.
    void callWithValues();

    void prologue(const FrameState& state) override;
    void beginInstruction(Op op) override;
    void epilogue(std::span<const TargetId> handlers) override;
    void printSlot(uint32_t slot) const override;
    bool hasGivenUp() const override;
    void emitConst(uint32_t slot, Value value, Rep rep) override;
    void emitCopy(uint32_t from, uint32_t to) override;
    void emitSwap(uint32_t slot) override;
    void emitGetOuterScope(uint32_t index, uint32_t slot, Rep rep) override;
    void emitFindDef(DefinitionSite* site, uint32_t slot) override;
    void emitCoerce(uint32_t slot, Traits* type) override;
    void emitNullCheck(uint32_t slot) override;
    void emit(Op op, uint32_t slot) override;
    void emitIntrinsic(Intrinsic which, uint32_t slot) override;
    void emitGetSlot(uint32_t object, const Traits* owner, uint32_t index) override;
    void emitSetSlot(uint32_t object, uint32_t value, const Traits* owner, uint32_t index) override;
    void emitCall(const EarlyCall& call, uint32_t receiver) override;
    void emitGetProperty(PropertySite* site, uint32_t object) override;
    void emitSetProperty(PropertySite* site, uint32_t object) override;
    void emitGetElement(PropertySite* site, uint32_t object) override;
    void emitSetElement(PropertySite* site, uint32_t object) override;
    void emitLate(LateOp op, Site* site, uint32_t first, uint32_t count) override;
    void emitGetTypedElement(uint32_t vector, Rep element) override;
    void emitSetTypedElement(uint32_t vector, Rep element) override;
    void emitHasNext2(uint32_t objectRegister, uint32_t indexRegister, uint32_t result) override;
    void emitBlockEnd() override;
    void emitLabel(TargetId target) override;
    void emitJump(TargetId target) override;
    void emitIf(uint32_t boolean, bool sense, TargetId target) override;
    void emitSwitch(uint32_t index, std::span<const TargetId> cases, TargetId otherwise) override;
    void emitReturn(uint32_t slot) override;
    void emitThrow(uint32_t slot) override;
    void emitDebugFile(String* name) override;
    void emitDebugLine(uint32_t line) override;

  private:
    using Inputs = std::array<Ref, MirInstruction::kMaxInputs>;

    using Held = BlockKnowledge::Held;
    // A record and its form; Rep::kAtom stands for a Value.
    struct Typed {
        Ref ref;
        Rep rep;

        bool isNumeric() const { return rep == Rep::kInt || rep == Rep::kUint || rep == Rep::kNumber; }
    };
    // Operands that are made anew behind a label: the slot, and the records for it, the value last. Their
    // inputs count from 1 in the list.
    using Kept = std::vector<std::pair<uint32_t, std::vector<MirInstruction>>>;

    // --- Slots, records and control (lowering.cpp)

    uint32_t variableOf(uint32_t slot) const { return firstVariable_ + slot; }
    Form formOf(uint32_t slot) const { return slot < forms_.size() ? forms_[slot].form : Form::kValue; }
    Ref useOf(uint32_t slot, bool givesBack = false);
    MirInstruction questionOf(uint32_t slot, Ref value) const;
    void define(uint32_t slot, Ref value);
    Ref read(uint32_t slot);  // by somebody who may keep it
    Ref peek(uint32_t slot);
    void noteTendency(uint32_t slot, Ref value);
    Typed operand(uint32_t slot);
    Typed peekOperand(uint32_t slot) { return unwrap({peek(slot), (*state_)[slot].rep()}); }
    void write(uint32_t slot, Ref value);
    void saveBelow(uint32_t end);
    std::optional<MirInstruction> localHolding(Ref value) const;
    bool describe(Ref value, std::vector<MirInstruction>& records) const;
    Kept keepOperands();
    void startBlock(LabelId label, const Kept& kept = {}, bool isSeldom = false);
    LabelId labelOf(TargetId target);
    void jumpUnlessEqual(Ref word, Ref expected, LabelId other);
    void attendBeforeLoopingTo(LabelId label);
    Ref env();
    FrameArea nodeArea() const;
    FrameArea nodeAreaInside() const {
        return static_cast<FrameArea>(inlining_ ? static_cast<int>(nodeArea()) + 1
                                                : static_cast<int>(FrameArea::kNodesInside));
    }
    Ref node();
    void notePosition();
    Ref coreField(Kind kind, const void* field);
    Ref append(const MirInstruction& record);
    Ref withRoutine(MirOp op, Routine routine, Inputs inputs, int64_t number = 0);
    Ref call(Routine routine, Inputs inputs, int64_t number = 0) {
        return withRoutine(MirOp::kCall, routine, inputs, number);
    }
    void callIfSet(Ref flags, Routine routine);

    // --- Entry (entry.cpp)

    Ref incoming(Incoming which);
    void receiveArguments(LabelId entered);
    void applySlotDefaults();
    Ref defaultOf(int32_t parameter);
    void countCall(Ref env);
    void pushNode();
    void popNode();
    void branchIfGoingOn(LabelId label);
    void goOn();
    void goBack();

    // --- Who hears of calls (recording.cpp)

    void record(CallEvent event) { record(event, method_); }
    void record(CallEvent event, MethodInfo& method);
    void announceEntry();
    void announceExit();
    void closeLog();
    void reopenLog();
    void noteTurn();
    bool canTakeIn(const MethodInfo& callee) const;
    void callIfWatched(LabelId label);

    // --- Conversions (conversions.cpp)

    Ref constantOf(Value value, Rep rep);
    Typed unwrap(Typed value);
    std::optional<Ref> numberFor(Form form, Ref value);
    Ref boxed(Form form, Ref number);
    bool isKnownNumber(Ref value) const;
    bool isNumber(Typed value) const { return value.isNumeric() || isKnownNumber(value.ref); }
    Ref isPlain(Ref value);
    void expectNumber(Typed value);
    Typed expectText(Typed value);
    bool isLetter(Typed value) const;
    Ref box(Typed value);
    Ref fromWord(Ref word, Rep rep);
    Ref toWord(uint32_t slot);
    Ref toAtom(Typed value);
    Ref toNumber(Typed value);
    Ref toInt(Typed value, bool isProduct = false);
    Ref unbox(MirOp op, Routine routine, Typed value);
    Ref toBoolean(Typed value);
    Ref coerce(Typed value, Traits* type);
    bool isKnownInstance(Ref pointer, const Traits* type) const;  // or null
    const Traits* testedType(LateOp op, Site* site, uint32_t first);
    std::optional<Ref> isOfRep(Ref value, Rep rep);
    bool testType(LateOp op, Site* site, uint32_t first);
    Ref toPointer(Ref value);

    // --- Operators (operators.cpp)

    bool isLikelyDouble(Typed value) const;
    bool staysWhole(MirOp op, Typed left, Typed right) const;
    Ref arithmetic(MirOp op, Typed left, Typed right);
    Ref anyArithmetic(MirOp op, Typed left, Typed right, bool givesNumber);
    bool addsAsNumber(Typed value) const;
    Ref add(Typed left, Typed right);
    Ref compareValues(MirOp outcome, Routine routine, Typed left, Typed right);
    Ref compareEqual(uint32_t slot, bool strict);
    Ref toText(Typed value);
    void accessMemory(Op op, uint32_t slot);
    Ref charCodeAt(Ref text, Typed place);

    // --- Texts (texts.cpp)

    void findOwnTexts();
    Ref textIn(Ref value) const;
    void share(uint32_t slot, Ref value);
    void noteStored(uint32_t local, Ref value);
    Ref ownTextFor(uint32_t slot, Ref left);
    std::optional<MirInstruction> takeBackJoin(Ref text);
    Ref join(uint32_t slot);
    std::optional<Ref> joinAny(uint32_t slot);
    Ref callTextRoutine(Routine routine, const MethodInfo& method, Ref text, uint32_t arguments,
                        uint32_t argc);
    bool callTextMethod(const EarlyCall& early, uint32_t receiver);
    bool callMethodOfText(LateOp op, CallSite* site, uint32_t first);

    // --- Objects (objects.cpp)

    Ref ownVTable();
    Ref ownToplevel();
    Ref outerScope(Ref env, const MethodInfo& method, uint32_t index);
    Ref keptScope(uint32_t index);
    Ref vtableOf(Ref object);
    Ref slotBase(Ref object, const Traits* owner);
    Ref loadSlot(Ref object, const Traits* owner, uint32_t index);
    bool outlivesCode(const ConstantPool* pool) const;
    bool outlivesCode(const Traits* type) const;
    Ref objectIn(Ref value, uint32_t none = 0);
    Ref shapedObjectIn(Ref value);
    Ref objectOf(Ref value, const Traits* type);
    bool takeAtom(Ref& value) const;
    NamedWay wayOf(const PropertySite* site) const;
    Ref named(MirOp op, Routine routine, Inputs inputs, const PropertySite* site);
    bool makeLiteral(const LiteralSite& site, uint32_t first, uint32_t count);
    void makeArray(uint32_t first, uint32_t count);
    bool isNewArray(Ref ref) const;
    const Traits* typeOf(uint32_t slot);
    std::optional<Storage> storageOf(uint32_t object);
    std::optional<Storage> storageOf(const Traits* type) const;
    Storage guessStorage(Inputs& inputs, const PropertySite& site, bool stores);
    bool fitsElements(const Traits* vector, uint32_t slot);
    Ref fromElement(Ref atom, const Traits* vector, bool isByNumber);
    Ref keyOf(Typed key);
    Ref element(MirOp op, Storage storage, Routine routine, Inputs inputs, PropertySite* site = nullptr);

    // --- Loops over objects (iteration.cpp)

    // One step of a loop, which goes on at `done`. The others are slots.
    struct Iteration {
        uint32_t object, index, result;
        LabelId done;
        const Kept& kept;
    };
    Ref prototypeOf(int32_t classInToplevel);
    void goOnWith(const Iteration& loop, Ref place);
    void endUnlessPrototypesShow(const Iteration& loop, Ref arrays, LabelId other);
    void takeNextPlace(const Iteration& loop, LabelId other);
    void takeNextOfVector(const Iteration& loop, LabelId other);
    void nextName(uint32_t object);
    void nextElement(const PropertySite& site, uint32_t object);

    // --- Arguments behind the parameters (rest.cpp)

    bool leaveRestInPlace(uint32_t local, Ref argc, Ref args);
    bool isRestInPlace(uint32_t slot) const;
    void readRestLength(uint32_t slot);
    void readRestElement(PropertySite* site, uint32_t slot);
    void makeRest(uint32_t slot, Rep rep);
    void copyRest(uint32_t from, uint32_t to);
    bool isLoopOverRest(uint32_t local) const {
        return restUses_.loops.contains(local) && (*state_)[local].rep() == Rep::kAtom;
    }
    void takeNextOfRest(const Iteration& loop);
    Ref nextOfRest(Ref object, Ref place);
    std::optional<Ref> takeLongLiteral(uint32_t slot);
    bool applyRow(CallSite* site, uint32_t function);
    bool applyEarly(const EarlyCall& early, uint32_t function);

    // --- Small methods (inlining.cpp)

    struct Checkpoint {
        MirBuilder::Mark mark;
        BlockKnowledge here;
        bool canLeave;
    };

    bool isBare() const;
    BytecodeMethod* smallMethod(MethodInfo* callee) const;
    std::vector<BytecodeMethod*> methodsReached(const EarlyCall& early, const Traits& receiver) const;
    Checkpoint checkpoint() const;
    void goBackTo(const Checkpoint& checkpoint);
    bool inlineBody(const Inlining& inlining);
    bool hasRoomForNodes() const;
    static bool convertsArguments(const MethodInfo& function);
    bool walkBody(Inlining& inlining);
    void takeOverSites(BytecodeMethod& method, Site* older);
    static bool choosesMethod(const EarlyCall& early);
    std::vector<BytecodeMethod*> methodsToTakeIn(const EarlyCall& early, uint32_t receiver) const;
    bool leaveToOthers(Inlining& inlining, const EarlyCall& early, uint32_t receiver, LabelId next);
    bool takeIn(Inlining inlining, const EarlyCall& early, uint32_t receiver, const Kept& kept);
    bool inlineCall(const EarlyCall& early, uint32_t receiver);
    bool inlineFunction(MethodInfo& function, std::vector<Ref> arguments, Ref env, uint32_t result,
                        LabelId done, LabelId call, bool onlyBare = false);
    void beginInlined();
    void returnInlined(uint32_t slot);
    void leaveIf(Ref condition);
    void noteStore();

    // --- Those without branches (in_line.cpp)

    bool isInOneBlock(Ref since, LabelId left) const;
    void countCallsIn(const Inlining& inlining);
    bool inlineInLine(const EarlyCall& early, uint32_t receiver, BytecodeMethod& method);
    struct Called;
    bool callInLine(MethodInfo& function, const Called& called, uint32_t result,
                    const std::function<Ref()>& otherwise);
    Ref addDetour(LabelId call, const MirBuilder::Mark& mark, Ref given,
                  const std::function<Ref()>& otherwise);

    // --- Functions, and `new` on them (construction.cpp)

    bool canConstruct(const MethodInfo& function) const;
    bool makeScoped(LateOp op, Site* site, uint32_t slot);
    uint32_t makeReceiver(const MethodInfo& function, Ref object, Ref vtable, std::vector<Ref>& arguments);
    void answerReceiver(uint32_t variable, uint32_t result, LabelId returned, LabelId done, const Kept& kept);

    // --- Math.min and Math.max (extremes.cpp)

    Typed choose(MirOp op, Typed a, Typed b);
    Typed chooseAmong(MirOp op, uint32_t first, uint32_t count, std::optional<LabelId> other);
    bool chooseNumber(const EarlyCall& early, uint32_t receiver);

    // --- Calls (calls.cpp)

    Ref vtableOfReceiver(uint32_t receiver);
    Ref findCallee(const EarlyCall& early, uint32_t receiver);
    bool changeArray(const EarlyCall& early, uint32_t receiver);
    Ref inPlace(MirOp op, Routine routine, Typed receiver, Ref argument, int64_t number);
    bool callLibrary(LateOp op, CallSite* site, uint32_t first);
    void makeInstance(uint32_t slot);
    bool readArrayLength(const EarlyCall& early, uint32_t receiver);
    void callBound(const EarlyCall& early, uint32_t receiver);
    void pass(std::span<const Ref> arguments);
    Ref callMethod(Ref callee, uint32_t argc, Rep result);
    Ref storeValues(FrameArea area, uint32_t first, uint32_t count);
    void callAnything(LateOp op, CallSite* site, uint32_t first, uint32_t count);
    Ref callLate(LateOp op, Site* site, uint32_t first, uint32_t count);
    Typed callWith(const MethodInfo& method, const std::vector<Ref>& arguments, Ref callee);
    void callMet(MethodInfo& method, const std::vector<Ref>& arguments, Ref callee, uint32_t result,
                 LabelId done, LabelId other);
    void finishCall(LabelId done, Kept kept, uint32_t result, Ref since);
    bool canBranchInCall(uint32_t count) const;
    std::vector<const Shortcut*> methodsMet(LateOp op, const PropertySite* site, uint32_t argc) const;
    bool callMethodsMet(LateOp op, PropertySite* site, uint32_t first, uint32_t count);
    bool isKnown(const MethodInfo& function) const;
    // A call of a function that is found at run time.
    struct Called {
        Typed function;
        uint32_t receiver;  // its slot
        std::vector<Typed> arguments = {};
        bool constructs = false;
        std::optional<uint32_t> through = {};  // the dispatch id of Function's call or apply
    };
    std::optional<Called> functionCalledBy(LateOp op, CallSite* site, uint32_t first);
    std::vector<Ref> convertArguments(const MethodInfo& function, Ref callee, const Called& called);
    MethodInfo* functionMet(const Called& called, MethodInfo* voted, uint32_t operands) const;
    void callMostly(MethodInfo& function, const Called& called, uint32_t result,
                    const std::function<Ref()>& otherwise, std::span<MethodInfo* const> alternates = {});
    Ref functionObject(const Called& called, LabelId other);
    Ref environmentIfMet(const MethodInfo& function, Ref object, Ref vtable, LabelId other);
    void callIfMet(MethodInfo& function, const Called& called, uint32_t result, LabelId done, LabelId other,
                   const Kept& kept);

    // --- function.call and function.apply (through_function.cpp)

    bool isNamedOnlyBy(uint32_t slot, Ref array) const;
    std::optional<std::vector<Typed>> takeElements(uint32_t slot);
    bool callEarly(const EarlyCall& early, uint32_t function);
    void applyElements(CallSite* site, uint32_t function, const std::vector<Typed>& elements);
    void leaveWithoutReceiver(const Called& called, LabelId other);
    void enterNative(Ref native);
    void leaveNative();
    std::vector<Ref> convertInNative(Ref native, const MethodInfo& function, Ref callee,
                                     const Called& called);
    void callThrough(MethodInfo& function, const std::vector<Ref>& arguments, Ref callee, Ref native,
                     uint32_t result, LabelId done, LabelId other, const Kept& kept);

    MethodInfo& method_;
    Toplevel* const toplevel_;
    OrkCore& core_;
    const FrameState* state_ = nullptr;
    MirBuilder& b_;
    Integers integers_{b_};
    KnownObjects known_;
    Inlining* const inlining_;
    uint32_t ownCodeInlined_ = 0;
    uint32_t& codeInlined_;  // bytes of all that was read to be taken in, in the outermost method
    uint32_t firstVariable_ = 0, envVariable_ = 0;
    BlockKnowledge here_;
    std::vector<bool> tendToDouble_;   // by slot: what a Value in it was last, other than a whole constant
    std::vector<VariableForm> forms_;  // of the locals; empty when all are plain
    uint32_t firstAnswer_ = 0;         // the variables beside those of Form::kObject
    std::map<uint32_t, uint32_t> ownTexts_;  // by local: the variable for the text that only it knows, or 0
    std::optional<uint32_t> restCount_;  // the variable, when the rest array's register holds only an address
    RestUses restUses_;
    std::map<uint32_t, uint32_t> keptScopes_;  // by index: their variables
    LabelId newestLabel_ = 0;
    uint32_t loopToEnter_ = kFromStart, givenRegisters_ = 0;  // a variable: their address, or 0
    std::vector<uint32_t> loopsNotRun_;                       // by then; in order
    std::vector<FrameValue> loopState_;                       // of the live slots there, and nothing else
    LabelId loopEntry_ = 0, loopHead_ = 0;
    std::vector<LabelId> labels_;       // by target
    std::vector<uint32_t> rangeEdges_;  // the offsets at which protected ranges begin or end
};

struct CodegenMIR::Inlining {
    Inlining* outer;  // when the caller is such a method itself
    BytecodeMethod* method;
    uint32_t& codeInlined;
    std::vector<Ref> arguments = {};  // the receiver first
    LabelId done;
    LabelId call;                         // where the outermost method is called after all
    std::optional<uint32_t> result = {};  // the variable for it
    std::optional<FrameArea> node = {};   // without one it is bare: nothing in it can throw or call
    bool boxesResult = false;
    bool canLeave = true;  // to `call`: nothing has been stored yet
    bool isUnfit = false;
    bool staysBare = false;  // or is not taken in
    bool isInLine = false;   // in the caller's block: then these two are filled
    Ref given = 0;
    std::vector<Ref> counted = {};  // the environments of those who have still to count their calls
    Ref env = 0;
};

constexpr Kind kindOf(Rep rep) {
    return rep == Rep::kAtom ? Kind::kValue : rep == Rep::kNumber ? Kind::kDouble : Kind::kWord;
}

// In a slot of an object.
constexpr Kind storedKindOf(Rep rep) {
    return rep == Rep::kNumber ? Kind::kDouble : Kind::kWord;
}

}  // namespace ork2::jit
