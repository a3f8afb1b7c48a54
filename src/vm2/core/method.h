// A method as its file describes it: signature, flags, and the entry through which it is called. A MethodEnv
// binds it to a place where it runs; the MethodInfo is shared by all toplevels and never points to an object.
//
// Types and defaults exist only after resolveSignature. `impl` is firstCallEntry until verify has replaced
// it.
#pragma once

#include <cstdint>
#include <span>

#include "vm2/core/entry.h"
#include "vm2/core/library_methods.h"
#include "vm2/core/traits.h"

namespace ork2 {

class MethodEnv;
struct QuickCode;
struct Site;

struct ExceptionHandler {
    uint32_t from, to, target;   // offsets in the code; `to` is the first one outside
    Member<Traits> type;         // null catches everything
    Member<Traits> scopeTraits;  // of the object that newcatch makes
};

// Filled by the verifier. The handlers lie behind the record.
class alignas(8) ExceptionHandlerTable {
  public:
    static ExceptionHandlerTable* make(OrkCore& core, uint32_t count);
    std::span<ExceptionHandler> handlers() { return {reinterpret_cast<ExceptionHandler*>(this + 1), count_}; }

  private:
    uint32_t count_;
};

class MethodInfo : public GCFinalizable {
  public:
    enum Flag : uint32_t {
        // From the file
        kNeedArguments = 0x01,
        kNeedActivation = 0x02,
        kNeedRest = 0x04,
        kHasOptional = 0x08,
        kIgnoreRest = 0x10,
        kNative = 0x20,
        kSetDxns = 0x40,
        kHasParamNames = 0x80,

        kSetsSlotDefaults = 0x8000,  // an initializer: begins with declaringTraits->applySlotDefaults
        kOverride = 0x10000,
        kBuiltin = 0x20000,        // of the core library
        kBoxedReceiver = 0x40000,  // overrides a method of Object, whose callers pass the receiver as a Value
        kStartsLibrary = 0x80000,  // the initializer of a script or class of one
        kHasExceptions = 0x100000,
        kVerboseVerify = 0x200000,
        kNeedsDxns = 0x400000,
        kEntered = 0x800000,  // verified
        kQueued = 0x1000000,
        kFinal = 0x2000000,
        kBound = 0x4000000,  // by makeMethodOf: not a function value
        kAbstract = 0x8000000,
        kResolved = 0x20000000,
        kInterpretOnly = 0x40000000,
        kCompiled = 0x80000000,
    };
    // What the name is made from when somebody asks for it.
    enum class Naming : uint8_t {
        kFunction,
        kInstanceInit,
        kClassInit,
        kScriptInit,
        kMethod,
        kGetter,
        kSetter
    };
    struct Param {
        Member<Traits> type;  // null: any
        AtomField defaultValue;
        Rep rep;
    };

    ~MethodInfo() override;

    virtual void verify(Toplevel* toplevel) = 0;  // prepares the first run, and sets `impl`
    virtual uint64_t size() const;                // for memory statistics

    static Result firstCallEntry(MethodEnv* env, int32_t argc, Value* args, uint32_t interfaceId);

    bool is(Flag flag) const { return flags & flag; }
    int32_t requiredCount() const { return paramCount - optionalCount; }
    bool takesExtraArguments() const { return flags & (kNeedArguments | kNeedRest | kIgnoreRest); }
    bool acceptsCount(int32_t argc) const {
        return argc >= requiredCount() && (argc <= paramCount || takesExtraArguments());
    }

    bool makeMethodOf(Traits* traits);            // false when it has a receiver type already
    void initFunctionTraits(Toplevel* toplevel);  // gives a function value its own type, once

    // --- The signature. Parameter 0 is the receiver.

    void resolveSignature(Toplevel* toplevel) {
        if (!is(kResolved)) resolve(toplevel);
    }
    const Param& param(int32_t i) const { return params_[i]; }
    Traits* paramType(int32_t i) const { return params_[i].type; }
    Rep paramRep(int32_t i) const { return params_[i].rep; }
    Atom defaultValue(int32_t i) const { return params_[i].defaultValue; }  // i > requiredCount()

    // --- Texts

    void setNaming(Naming naming,
                   uint32_t poolIndex = 0);  // of a string for kFunction, else of the trait's name
    String* name();
    String* format();  // "Name/method()"

    Entry impl = firstCallEntry;
    ValueEntry valueEntry = nullptr;  // once it is called with Values often; it belongs to the code in `impl`
    QuickCode* quickCode = nullptr;   // of an interpreted method, once it is verified
    uint32_t flags = 0;
    int32_t paramCount = 0;  // without the receiver
    int32_t optionalCount = 0;
    Rep returnRep = Rep::kAtom;
    uint8_t instanceRoom = 4;  // of what `new` makes of a function: as many properties as the last ones had
    LibraryMethod library = LibraryMethod::kNone;
    int32_t id = -1;  // index in the pool
    uint32_t signaturePos = 0;
    Member<ConstantPool> pool;
    Member<Traits> declaringTraits;
    Member<Traits> activationTraits;
    Member<Traits> returnType;
    Member<ExceptionHandlerTable> exceptions;
    Site* sites = nullptr;  // of its code

  protected:
    explicit MethodInfo(ConstantPool* pool);

    Member<String> name_;

  private:
    void resolve(Toplevel* toplevel);
    String* makeName() const;

    Param* params_ = nullptr;
    uint32_t nameIndex_ = 0;
    Naming naming_ = Naming::kFunction;
};

// The head of a method body. Positions are offsets in the pool's bytes, and the parser has found the code and
// the handlers' records to lie inside.
struct MethodBody {
    uint32_t maxStack, localCount, initScopeDepth, maxScopeDepth;
    uint32_t codePos, codeLength;  // the count of exception handlers follows the code
};

class BytecodeMethod final : public MethodInfo {
  public:
    explicit BytecodeMethod(ConstantPool* pool) : MethodInfo(pool) {}

    void verify(Toplevel* toplevel) override;
    uint64_t size() const override { return MethodInfo::size() + body.codeLength + 40; }
    bool hasBody() const { return body.codeLength; }

    MethodBody body{};
};

class NativeMethod final : public MethodInfo {
  public:
    NativeMethod(ConstantPool* pool, Entry function) : MethodInfo(pool), function_(function) {}

    void verify(Toplevel* toplevel) override;

  private:
    static Result constructorEntry(MethodEnv* env, int32_t argc, Value* args, uint32_t interfaceId);

    const Entry function_;
};

}  // namespace ork2
