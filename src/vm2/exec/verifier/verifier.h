// Checks a method's code before it first runs, binds the names that its static types decide, and hands each
// instruction to a CodeSink.
//
// One walk from the first instruction to the last, with no second look: where paths meet, their types are
// joined, and a backward branch must find them final. What passes cannot forge a pointer or leave its frame.
// The walk's time and memory are limited, whatever the file says.
//
// Every failure is a VerifyError and jumps: a Verifier and its sink lie in UnwindScopes, and the rules keep
// nothing of their own on the heap.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "vm2/core/core.h"
#include "vm2/core/pool.h"
#include "vm2/exec/late/site.h"
#include "vm2/exec/verifier/code_sink.h"
#include "vm2/kob/instruction.h"

namespace ork2 {

class Verifier {
  public:
    enum class Pass : uint8_t {
        kFirst,
        kAfterFailure,  // lists the method up to the instruction that failed
        kInlining,      // reads a small method once more, for a caller's code
    };

    Verifier(BytecodeMethod& method, Toplevel* toplevel, CodeSink& sink, Pass pass = Pass::kFirst);

    static bool isVerbose(const MethodInfo& method);

    void verify();

  private:
    // In slots visited, and other steps of that size. A second or two; honest methods need a tenth at most.
    static constexpr uint64_t kMaxWork = 500'000'000, kMaxWorkOfInlining = 20'000;

    // The state at an instruction that control reaches other than by falling through.
    struct Target {
        TargetId id;
        std::vector<FrameValue> values;  // of the live slots, without the gap above the scopes
        uint32_t scopeDepth = 0, stackDepth = 0;
        bool initialized = false;
        bool isLabel = false;  // may be branched back to
        bool passed = false;
    };
    struct Protection {
        uint32_t index;  // in the handler table
        Target* handler;
        uint64_t mergedVersion = 0;
    };
    // How a merge deals with a register whose types cannot be reconciled.
    enum class Conflict : uint8_t { kFails, kKills };

    // --- The walk (verifier.cpp)

    void startFrame();
    void step();
    void checkOperands();
    void applyRule();
    void spend(uint64_t work);
    [[noreturn]] void fail(ErrorId id, ErrorArg a = {}, ErrorArg b = {}, ErrorArg c = {});

    // --- The frame (frame.cpp)

    void checkStack(uint64_t popped, uint32_t pushed);
    uint32_t below(uint32_t depth) const { return state_.stackEnd() - depth; }  // the top is at depth 1
    uint32_t top() const { return below(1); }
    void pop(uint32_t count = 1) { state_.stackDepth -= count; }
    void push(Traits* type, bool notNull = false);
    void replace(uint32_t count, Traits* type, bool notNull = false);
    void pushConstant(Traits* type, Value value);
    void pushCopy(uint32_t slot);
    void setValue(uint32_t slot, FrameValue value);
    void resetRegister(uint32_t index, Traits* type, bool killed);
    uint32_t checkRegister(uint32_t index);
    uint32_t readRegister(uint32_t index);
    void checkType(uint32_t slot, Traits* expected);
    void coerce(uint32_t slot, Traits* type);
    void nullCheck(uint32_t slot);
    void convertToString(uint32_t slot);
    template <class T = Site>
    T* newSite(const Multiname& name = Multiname()) {
        T* site = Site::make<T>(method_);
        site->name = name;
        if constexpr (requires { site->takeOver(*site); }) {
            site->codeOffset = state_.pc;
            while (Site* older = nextOlderSite(name)) site->takeOver(*older->as<T>());
        }
        return site;
    }
    RowSite* newRowSite(uint32_t count);
    CallSite* newCallSite(const Multiname& name, uint32_t argumentCount);
    void findOlderSites();
    Site* nextOlderSite(const Multiname& name);
    void callLate(LateOp op, Site* site, uint32_t operands, Traits* type = nullptr, bool notNull = false);

    uint32_t checkIndex(uint32_t index, size_t count);
    const Multiname& checkMultiname(uint32_t index);
    Traits* checkClassType(uint32_t index, int depth = 0);
    MethodInfo* checkMethod(uint32_t index);

    // --- Where paths meet (merging.cpp)

    Target& getTarget(int64_t offset);
    void makeLabel(Target& target);
    void arriveAtTarget(Target& target);
    void adaptKilledRegisters(const Target& target);
    void mergeState(Target& target, Conflict conflict = Conflict::kFails);
    void storeState(Target& target);
    void mergeValue(const Target& target, FrameValue& known, const FrameValue& arriving, Conflict conflict);
    void loadState(const Target& target);
    void jump();
    void branchIf(bool sense);
    void compareAndBranch(Op comparison, bool sense);
    void lookupSwitch();

    // --- Exception handlers (handlers.cpp)

    std::span<ExceptionHandler> handlers() const;
    void parseExceptionHandlers();
    ExceptionHandler readHandler(KobReader& reader, uint32_t index);
    void protectInstruction();
    void mergeIntoHandler(Protection& protection, Conflict conflict);
    void markKilledRegisters(const Protection& protection);
    void receiveException();

    // --- The rules, by family

    void pushPoolConstant();  // operators.cpp
    void swap();
    void storeRegister(uint32_t index);
    void stepRegister(Op step, Traits* type);
    void convert(Traits* type);
    void unary(Traits* operand, Traits* result);
    void binary(Traits* left, Traits* right, Traits* result);
    void anyBinary(Op op, Traits* result);
    void add();
    void storeToMemory(Traits* value);
    void asType();
    void asTypeLate();
    void iterate(LateOp op, Traits* result);
    void hasNext2();
    void newObject();
    void setDefaultNamespace();
    void returnValue();

    uint32_t outerScopeCount() const;  // scopes.cpp
    void pushScope(bool isWith);
    void popScope();
    void getScopeObject(uint32_t index);
    void getOuterScope(uint32_t index);
    void getGlobalScope();
    void setGlobalSlot();
    const Multiname& checkNameToFind();
    void findProperty(const Multiname& name, LateOp op);
    bool findEarly(const Multiname& name);
    bool hasName(Traits* scope, const Multiname& name);
    bool findScript(const Multiname& name);
    void findDef();
    void getLex();
    ScopeSite* newScopeSite();
    ScopeTypeChain* captureScopes(uint32_t expected);
    void bindScopes(Traits* type, ScopeTypeChain* chain, MethodInfo* user);
    void newFunction();
    void newClass();
    void newActivation();
    void newCatch();

    uint32_t checkNameOperands(const Multiname& name, uint64_t operands, uint32_t results);  // properties.cpp
    void prepareSearch(Traits& type, const Multiname& name);
    Binding bindingOf(Traits* type, const Multiname& name);
    bool isElementName(const Multiname& name) const;
    bool isNamedByLiteral(const Multiname& name, uint32_t key) const;
    bool isHiddenInSubclass(const Traits& type, const Multiname& name);
    bool takesActualType(uint32_t object, const Multiname& name);
    Traits* typedElementOf(const Multiname& name, uint32_t object) const;
    PropertySite* newElementSite(const Multiname& name, uint32_t object);
    void getProperty(const Multiname& name, uint32_t operands);
    void setProperty(bool initializes);
    void getSuper();
    void setSuper();
    void accessLate(LateOp op, Traits* result);
    Traits* checkSuperReceiver(uint32_t slot);
    void checkSlot(Traits* owner, uint32_t index);
    void getSlot(uint32_t object, Traits* owner, uint32_t index);
    void setSlot(uint32_t object, uint32_t value, Traits* owner, uint32_t index);

    uint32_t checkCallOperands(const Multiname& name);  // calls.cpp
    void coerceArguments(MethodInfo* callee, uint32_t argc, bool keepReceiver);
    void callEarly(const EarlyCall& call);
    void callMember(Traits* owner, const Multiname& name, Binding binding, uint32_t dispId, uint32_t argc);
    Binding findFastVariant(Traits* owner, const Multiname& name, uint32_t argc);
    bool callAsConversion(Traits* callee);
    void callProperty();
    void callSuper();
    void constructProperty();
    void construct(uint32_t argc);
    void constructSuper();
    void callStatic();
    void callMethod();

    // --- The verbose listing (listing.cpp)

    void printState();
    void printValue(const FrameValue& value);

    BytecodeMethod& method_;
    ConstantPool& pool_;
    OrkCore& core_;
    const BuiltinTraits& types_;
    Toplevel* const toplevel_;
    CodeSink& sink_;
    const std::span<const uint8_t> code_;
    const Pass pass_;
    bool verbose_;

    FrameState state_;
    Instruction instruction_{};
    bool unreachable_ = false;
    MethodInfo* freshFunction_ = nullptr;  // made since the last store into a slot
    uint64_t registersVersion_ = 1;        // changes whenever what is known about a register does

    std::map<int64_t, Target> targets_;  // those that lie ahead, and all labels
    TargetId targetCount_ = 0;
    uint32_t targetsPassed_ = 0;
    std::vector<TargetId> caseTargets_;

    std::vector<Protection> rangesAhead_;        // the nearest last
    std::vector<Protection> openRanges_;         // in the table's order
    std::multimap<uint32_t, uint32_t> catches_;  // from a handler's offset to its index
    std::vector<TargetId> handlerTargets_;

    std::vector<Site*> olderSites_;  // of code that the method had before, the next one last

    uint64_t workDone_, valuesStored_ = 0, valuesListed_ = 0;
};

}  // namespace ork2
