// Calls. Where it is known, or likely, which method a call reaches, it is made for that one, behind a test,
// and the bodies of small methods are taken into the code of their caller.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "vm2/jit/lowering/guess.h"
#include "vm2/jit/lowering/objects.h"

namespace ork2::jit {

// Writes the calls of a method: the emit functions take over one operation each, and the private
// helpers look for a shorter form before the general call is made. A guessed call is first
// described by a Called, then matched with a function by functionMet, and written by callMostly as
// one or more tested ways. Helpers that return bool say whether they have dealt with the call;
// after false the caller goes on to the next form. The operands are read from the slots of the
// frame, and the result replaces the lowest of them.
class CallCode : public ObjectCode {
  public:
    void emitCall(const EarlyCall& call, uint32_t receiver) override;
    void emitGetProperty(PropertySite* site, uint32_t object) override;
    void emitLate(LateOp op, Site* site, uint32_t first, uint32_t count) override;

  protected:
    // codeTaken_ is bound to the counter of the code that this body is taken into, if there is
    // one, and to the object's own otherwise. In that second case it points into the object, so a
    // copy would go on counting in the original.
    CallCode(MethodInfo& method, Toplevel* toplevel, MirBuilder& builder, TakenIn* taken)
        : ObjectCode(method, toplevel, builder, taken),
          codeTaken_(taken ? taken->codeTaken : ownCodeTaken_) {}

    void pass(std::span<const Ref> arguments);
    // pass must have stored the row before. argc doesn't count the receiver.
    Ref callMethod(Ref callee, uint32_t argc, Rep result);

  private:
    // A call of a function that is found at run time.
    struct Called {
        // A pointer or a Value, as its rep says; functionObject brings both to a pointer.
        Typed function;
        uint32_t receiver;  // its slot
        // In their own forms, without the receiver, and always the last operands of the stack:
        // callMostly finds their slots again by their number alone.
        std::vector<Typed> arguments = {};
        // The result is then the new instance, and the receiver's slot only fills the place.
        bool constructs = false;
        bool isSeldom = false;                 // it has not happened yet, so nothing is taken in for it
        std::optional<uint32_t> through = {};  // the dispatch id of Function's call or apply
    };
    // What is needed to give up an attempt. The knowledge names nodes by Ref, so it has to go back
    // together with the mark; otherwise it would speak of nodes that are dropped.
    struct Checkpoint {
        MirBuilder::Mark mark;
        BlockKnowledge here;
        bool canLeave;
    };

    Ref callLate(LateOp op, Site* site, uint32_t first, uint32_t count);
    void callAnything(LateOp op, CallSite* site, uint32_t first, uint32_t count);

    // --- Bound methods

    Ref vtableOfReceiver(uint32_t receiver);
    // May load through the receiver's slot, so that slot must not be overwritten before.
    Ref findCallee(const EarlyCall& early, uint32_t receiver);
    Ref callBound(const EarlyCall& early, uint32_t receiver);

    // --- Methods and functions that the site has met

    Typed callWith(const MethodInfo& method, const std::vector<Ref>& arguments, Ref callee);
    void callMet(MethodInfo& method, const std::vector<Ref>& arguments, Ref callee, const Exits& exits);
    void callPlainly(const MethodInfo& method, const std::vector<Ref>& arguments, Ref callee,
                     const Exits& exits);
    // Empty if the site has met nothing that fits, or if for a read only some of it does.
    std::vector<const Shortcut*> methodsMet(LateOp op, const PropertySite* site, uint32_t argc) const;
    bool callMethodsMet(LateOp op, PropertySite* site, uint32_t first, uint32_t count);
    // Nothing if the callee can't be named or the receiver might be null. Nodes may have been
    // written by then, so the late call must still be right behind them.
    std::optional<Called> functionCalledBy(LateOp op, CallSite* site, uint32_t first);
    Ref receiverFor(const MethodInfo& function, Ref callee, const Called& called);
    std::vector<Ref> convertArguments(const MethodInfo& function, Ref callee, const Called& called);
    bool isKnown(const MethodInfo& function) const;
    // Null means only that the function isn't recognised, not that there is none.
    MethodInfo* madeFunction(Ref value) const;
    MethodInfo* functionMet(const Called& called, MethodInfo* voted) const;
    // The alternates are not copied: their list must live until this returns. Without any, the
    // function's body may be taken into the block.
    void callMostly(Guess& guess, MethodInfo& function, const Called& called,
                    const std::function<Ref()>& otherwise, std::span<MethodInfo* const> alternates = {});
    Ref functionObject(const Called& called, LabelId other);
    // 0 stands for no demand, and environmentIfMet then leaves out that test.
    Ref toplevelFor(const MethodInfo& function, const Called& called);
    // The vtable must be that of the object, which is known not to be null by now.
    Ref environmentIfMet(const MethodInfo& function, const Called& called, Ref object, Ref vtable,
                         LabelId other);
    void callIfMet(const Guess& guess, MethodInfo& function, const Called& called);

    // --- What the library's methods do, in place of a call (library_calls.cpp)

    bool callLibrary(LateOp op, CallSite* site, uint32_t first);
    Ref inPlace(MirOp op, Routine routine, Typed receiver, Ref argument, int64_t number);
    bool readArrayLength(const EarlyCall& early, uint32_t receiver);
    void pushThrough(const Guess& guess, const Called& called);
    bool changeArray(const EarlyCall& early, uint32_t receiver);
    Typed chooseAmong(MirOp op, uint32_t first, uint32_t count, std::optional<LabelId> other);
    bool chooseNumber(const EarlyCall& early, uint32_t receiver);
    Ref callTextRoutine(Routine routine, const MethodInfo& method, Ref text, uint32_t arguments,
                        uint32_t argc);
    // Nothing means that the call is still to be made: callWith then stores the arguments.
    std::optional<Typed> readLetter(const MethodInfo& method, const std::vector<Ref>& arguments);
    bool callTextMethod(const EarlyCall& early, uint32_t receiver);
    bool callMethodOfText(LateOp op, CallSite* site, uint32_t first);

    // --- Functions and instances are made (construction.cpp)

    void makeInstance(uint32_t slot);
    bool makeScoped(LateOp op, Site* site, uint32_t slot);
    bool canConstruct(const MethodInfo& function) const;
    // Returns the number of the variable that keeps the instance. The row of arguments is open to
    // change, so this has to run before the row is passed.
    uint32_t makeReceiver(const MethodInfo& function, Ref object, Ref vtable, std::vector<Ref>& arguments);

    // --- function.call and function.apply (through_function.cpp)

    bool callThroughCall(const EarlyCall& early, uint32_t function);
    bool applyRow(CallSite* site, uint32_t function);
    uint32_t likelyExtraCount(const CallSite& site) const;
    void applyExtra(CallSite* site, uint32_t function);
    bool callThroughApply(const EarlyCall& early, uint32_t function);
    bool isNamedOnlyBy(uint32_t slot, Ref array) const;
    std::optional<std::vector<Typed>> takeElements(uint32_t slot);
    std::optional<Ref> takeLongLiteral(uint32_t slot);
    void applyElements(CallSite* site, uint32_t function, const std::vector<Typed>& elements);
    void enterNative(Ref native);
    void leaveNative();
    std::vector<Ref> convertInNative(Ref native, const MethodInfo& function, Ref callee,
                                     const Called& called);
    void callThrough(const Guess& guess, MethodInfo& function, const std::vector<Ref>& arguments, Ref callee,
                     Ref native);

    // --- Small methods are taken in (taken_in.cpp)

    BytecodeMethod* smallMethod(MethodInfo* callee) const;
    ReplacedCall boundCall(BytecodeMethod& method, const EarlyCall& early, uint32_t receiver,
                           const Exits& exits);
    ReplacedCall callOfMet(BytecodeMethod& method, std::vector<Ref> arguments, Ref env, const Exits& exits);
    Checkpoint checkpoint() const;
    void goBackTo(const Checkpoint& checkpoint);
    bool takeInBody(const ReplacedCall& call, Ref native = 0);
    bool hasRoomForNodes(int count = 1) const;
    std::optional<EndInBlock> walkBody(const ReplacedCall& call, std::optional<FrameArea> node = {});
    void takeOverSites(BytecodeMethod& method, Site* older);
    static bool choosesMethod(const EarlyCall& early);
    bool givesResult(const EarlyCall& early) const;
    std::vector<BytecodeMethod*> methodsToTakeIn(const EarlyCall& early, uint32_t receiver) const;
    std::vector<BytecodeMethod*> methodsReached(const EarlyCall& early, const Traits& receiver) const;
    bool leaveToOthers(ReplacedCall& call, const EarlyCall& early, uint32_t receiver, LabelId next);
    bool takeIn(const Guess& guess, BytecodeMethod& method, const EarlyCall& early, uint32_t receiver);
    // After false, emitCall makes the same call with callBound, from the same slots.
    bool takeInCall(const EarlyCall& early, uint32_t receiver);
    static bool convertsArguments(const MethodInfo& function);
    // Gets its own copy of the arguments, since callMet needs them unchanged for the plain call if
    // this returns false.
    bool takeInFunction(MethodInfo& function, std::vector<Ref> arguments, Ref env, const Exits& exits,
                        Ref native = 0);

    // --- Those without branches (taken_into_block.cpp)

    bool isInOneBlock(Ref since, LabelId left) const;
    void countCalls(BytecodeMethod& method, const std::vector<Ref>& uncounted);
    bool takeIntoBlock(const EarlyCall& early, uint32_t receiver, BytecodeMethod& method);
    // After false, callMostly opens the guess and writes the tested call instead.
    bool takeFunctionIntoBlock(MethodInfo& function, const Called& called, uint32_t result,
                               const std::function<Ref()>& otherwise);
    Ref addDetour(LabelId call, const MirBuilder::Mark& mark, Ref given,
                  const std::function<Ref()>& otherwise);

    // Counts only in the outermost method; bodies that are taken in, at whatever depth, add to
    // that same counter.
    uint32_t ownCodeTaken_ = 0;
    uint32_t& codeTaken_;  // bytes of all that was read to be taken in, in the outermost method
};

}  // namespace ork2::jit
