/*
 * Decides whether a method gets machine code, makes that code and puts it into force. One
 * Compilation is one attempt: the verifier's walk drives the front end, which fills the MIR
 * builder, and generate() works out liveness, writes the bytes, places them in the pool's code
 * memory and enters them in the method. verifyAndCompile may make a second attempt with what the
 * first has shown of the registers. A method's impl, its valueEntry and its kCompiled flag belong
 * together and change together, in generate() and, the other way round, in forgetCode.
 */
#include "vm2/jit/compiler.h"

#include <cstdio>
#include <cstdlib>
#include <set>

#include "foundation/clock.h"
#include "foundation/machine_code/code_memory.h"
#include "memory/heap_walk.h"
#include "vm2/exec/env.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/interp/interpreter.h"
#include "vm2/exec/interp/quick_code.h"
#include "vm2/exec/line_observer.h"
#include "vm2/exec/verifier/verifier.h"
#include "vm2/jit/lowering/lowering.h"
#include "vm2/jit/mir/remaking.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

namespace {

constexpr size_t kCodeRegionSize = 256 << 10;

// Counts its own calls, so ask it once for each compilation. With the range 2-3 the first call
// gives false, the second and third true, and later ones false again. Without a range, or with one
// that does not parse, it is always true and counts nothing.
bool isSelectedByEnvironment() {
    static const char* const range = std::getenv("ZINDO_JIT");
    static unsigned long count = 0;
    unsigned long first = 0, last = 0;
    if (!range || std::sscanf(range, "%lu-%lu", &first, &last) != 2) return true;
    ++count;
    return count >= first && count <= last;
}

// The thread sanitizer wants to know of every jump out of a call: only longjmp tells it.
#ifdef __SANITIZE_THREAD__
constexpr bool kCanLand = false;
#else
constexpr bool kCanLand = true;
#endif

// A debugger reads and changes the registers of interpreted methods only.
bool isWanted(const MethodInfo& method) {
    if (!kCanLand && method.is(MethodInfo::kHasExceptions)) return false;
    const OrkCore& core = *method.pool->core;
    return core.compiler.enabled && !core.debugger && !argumentWatchers && !core.dynamicProfiler &&
           (core.compileInitializers || !method.is(MethodInfo::kInterpretOnly));
}

// Each line starts with the address of its first byte: 20 bytes make two lines, the second at
// entry + 16 with four bytes.
void listBytes(PrintWriter& out, const void* entry, std::span<const uint8_t> code) {
    constexpr size_t kBytesPerLine = 16;
    for (size_t i = 0; i < code.size(); ++i) {
        if (i % kBytesPerLine == 0) out.format("\n    %A ", toWord(entry) + i);
        out.writeChar(' ').writeHexByte(code[i]);
    }
    out.writeChar('\n');
}

// Null without code or without memory for it.
void* place(MethodInfo& method, std::span<const uint8_t> code) {
    static const bool listsBytes = std::getenv("ZINDO_JIT_CODE") != nullptr;
    OrkCore& core = *method.pool->core;
    std::unique_ptr<CodeMemory>& memory = method.pool->codeMemory;
    // The pool's memory is made at its first placement and then shared by its methods, so an old
    // entry and its replacement lie in the same CodeMemory, which redirect() relies on.
    if (!memory) memory = std::make_unique<CodeMemory>(kCodeRegionSize, core.compiler.codeLimit);
    void* entry = code.empty() ? nullptr : memory->place(code);
    if (!entry) return nullptr;
    if (listsBytes) listBytes(core.console.format("code of %m", &method), entry, code);
    if (CodeMemory::wantsNames()) CodeMemory::name(entry, code.size(), method.format()->toUTF8());
    return entry;
}

// One attempt at a method: walk() first, then findForms() or generate(), which both read the MIR
// that the walk has left. The order of the fields matters, since the front end is built on the
// builder and the builder on listing_.
class Compilation {
  public:
    Compilation(BytecodeMethod& method, Toplevel* toplevel, MethodEnv* env, const InterpretedFrame* running,
                std::vector<VariableForm> forms = {})
        : method_(method),
          toplevel_(toplevel),
          core_(*method.pool->core),
          listing_(Verifier::isVerbose(method) ? &core_.console : nullptr),
          builder_(core_.compiler.reusesRecords, listing_),
          frontEnd_(method, toplevel, builder_) {
        if (env) frontEnd_.learnFrom(*env);
        if (running) frontEnd_.enterAlsoAt(*running);
        frontEnd_.layOut(std::move(forms));
    }

    bool walk();
    // The qualifier is needed, because the member hides the free function of the same name.
    std::vector<VariableForm> findForms(std::span<const Value> registers) {
        return jit::findForms(builder_.mir(), static_cast<uint32_t>(method_.body.localCount), registers);
    }
    bool generate();

  private:
    void printStatistics(const Liveness& liveness, const Generator& generator, size_t codeSize,
                         uint64_t generating);

    BytecodeMethod& method_;
    Toplevel* const toplevel_;
    OrkCore& core_;
    PrintWriter* const listing_;
    // Zero means that no statistics are wanted. It stands before the builder and the front end so
    // that the time includes setting them up.
    const uint64_t started_ = core_.staticProfiler ? readMicroseconds() : 0;
    MirBuilder builder_;
    CodegenMIR frontEnd_;
    x64::Assembler assembler_;
};

// False when there is to be no code.
bool Compilation::walk() {
    // The verifier leaves by a jump when the code is bad, so it is held in an Unwound, and such an
    // error passes this function by. The false below stands for the front end having given up.
    Unwound<Verifier>(method_, toplevel_, frontEnd_)->verify();
    return !frontEnd_.hasGivenUp();
}

bool Compilation::generate() {
    const PseudoFrame frame(core_, "[generate]");
    if (listing_) listing_->format("generate %m\n", &method_);
    const uint64_t generating = started_ ? readMicroseconds() : 0;
    Mir& mir = builder_.mir();
    findRemaking(mir);
    const Liveness liveness(mir, core_.compiler.dropsDeadCode, listing_);
    Generator generator(mir, liveness, *toplevel_, assembler_, listing_);
    const std::span<const uint8_t> code = generator.generate();
    void* entry = place(method_, code);
    // Up to here nothing in the method has changed, so without memory it goes on as it was.
    if (!entry) return false;
    // Callers may still hold the address of the earlier code. This must come before impl is
    // overwritten, as impl is the one record of that address here.
    if (method_.is(MethodInfo::kCompiled))
        method_.pool->codeMemory->redirect(reinterpret_cast<const void*>(method_.impl), entry);
    method_.impl = reinterpret_cast<Entry>(entry);
    // It may be the old impl itself (see takesValues), so it has to be made anew.
    method_.valueEntry = nullptr;
    method_.flags |= MethodInfo::kCompiled;
    GC::writeBarrier(&method_.quickCode, static_cast<QuickCode*>(nullptr));
    if (started_) printStatistics(liveness, generator, code.size(), generating);
    return true;
}

void Compilation::printStatistics(const Liveness& liveness, const Generator& generator, size_t codeSize,
                                  uint64_t generating) {
    const uint64_t now = readMicroseconds(), total = now - started_;
    const auto ratio = [](uint64_t count, uint64_t microseconds) {
        // The divisor is at least 1, as a short phase can measure as 0 microseconds.
        return count / std::max<uint64_t>(microseconds, 1);
    };
    const uint64_t records = builder_.size() - 1, instructions = assembler_.instructionCount();
    const Registers::Statistics& registers = generator.statistics();
    PrintWriter& out = core_.console;
    out.format("size profile %S\n  kob %d mir %d md %d\n", method_.name(), method_.body.codeLength,
               records * sizeof(MirInstruction), codeSize);
    // A thousand times the count over microseconds gives thousands per second: 5000 records in 250
    // microseconds print as 20000K. The last figure is the share of the total time that generate()
    // took, in percent.
    out.format("  %dK mir/s  %dK md/s  %d", ratio(1000 * records, generating - started_),
               ratio(1000 * instructions, now - generating), ratio(100 * (now - generating), total));
    out.writeChar('%').format(" in compile during %d micros\n", total);
    out.format("  %d bytes from %d MIR instructions %d MD. max span %d cse %d dead %d\n", codeSize, records,
               instructions, listing_ ? liveness.longestSpan() : 0, builder_.reuseCount(),
               liveness.deadCount());
    out.format("  %d bytes of stack with %d spills %d steals %d remats using %d times\n",
               generator.frameSize(), registers.spills, registers.steals, registers.reloads,
               registers.timesFull);
}

}  // namespace

// Does not ask isSelectedByEnvironment, since each question there moves its count on.
uint32_t patienceWith(const MethodInfo& method) {
    return isWanted(method) ? patience : 0;
}

// The method must be a BytecodeMethod, for the cast is unchecked. An error thrown on the way is
// swallowed and leaves `compiled` false.
bool compileWarm(MethodEnv& env, std::span<const Value> registers, const InterpretedFrame* running) {
    auto& method = static_cast<BytecodeMethod&>(*env.method);
    bool compiled = false;
    tryScript(*env.core, Catch::kSwallow,
              [&] { compiled = verifyAndCompile(method, &env.toplevel(), &env, registers, running); });
    // The environment has an entry of its own, which would otherwise still lead to the former
    // code.
    if (compiled) env.impl = method.impl;
    return compiled;
}

bool verifyAndCompile(BytecodeMethod& method, Toplevel* toplevel, MethodEnv* env,
                      std::span<const Value> registers, const InterpretedFrame* running) {
    // In this order, methods that are not wanted do not use up numbers of the environment's range.
    if (!isWanted(method) || !isSelectedByEnvironment()) return false;
    // Kept because a walk adds its new sites to the method's list.
    Site* const olderSites = method.sites;
    Unwound<std::vector<VariableForm>> forms;
    {
        // The block ends the first attempt, with its MIR, before a second begins.
        Unwound<Compilation> compilation(method, toplevel, env, running);
        if (!compilation->walk()) return false;
        *forms = compilation->findForms(registers);
        // Nothing was learned that a second walk could use, so the MIR at hand is good enough.
        if (forms->empty()) return compilation->generate();
    }
    // What the first walk has shown of the untyped locals makes better code of a second.
    GC::writeBarrier(&method.sites, olderSites);
    // The second walk is not asked for forms again, so there are two walks at most.
    Unwound<Compilation> compilation(method, toplevel, env, running, std::move(*forms));
    return compilation->walk() && compilation->generate();
}

// Its own entry gets and gives Values.
static bool takesValues(const MethodInfo& method) {
    // True if nothing is returned with a type, the receiver is passed as a Value and no parameter
    // has a type. A single int parameter is enough to make it false, and makeValueEntry then
    // writes an adapter.
    bool areAny = !method.is(MethodInfo::kNative) && !method.returnType && method.paramRep(0) == Rep::kAtom;
    for (int32_t i = 1; i <= method.paramCount; ++i) areAny = areAny && !method.paramType(i);
    return areAny;
}

// Reads impl, which must already be the method's final entry. An adapter is made from MIR without
// any walk of the verifier, and goes through place(), so a listing of bytes shows it under the
// method's own name too.
ValueEntry makeValueEntry(MethodInfo& method, Toplevel* toplevel) {
    if (takesValues(method)) return reinterpret_cast<ValueEntry>(reinterpret_cast<void*>(method.impl));
    const OrkCore& core = *method.pool->core;
    MirBuilder builder(core.compiler.reusesRecords, nullptr);
    CodegenMIR(method, toplevel, builder).callWithValues();
    const Liveness liveness(builder.mir(), core.compiler.dropsDeadCode, nullptr);
    x64::Assembler assembler;
    Generator generator(builder.mir(), liveness, *toplevel, assembler, nullptr);
    return reinterpret_cast<ValueEntry>(place(method, generator.generate()));
}

void forgetCode(OrkCore& core) {
    std::set<const MethodInfo*> running;
    for (const CallStackNode* node = core.callStack; node; node = node->next) running.insert(node->method());
    std::vector<MethodInfo*> compiled;
    // Methods are first collected and then changed, so that the heap is not altered during the
    // walk over it. The callback captures nothing and gets the vector through its untyped
    // argument.
    heap_walk::eachObject(
        *core.gc,
        [](ManagedObject& object, void* methods) {
            auto* method = dynamic_cast<MethodInfo*>(&object);
            if (method && method->is(MethodInfo::kCompiled))
                static_cast<std::vector<MethodInfo*>*>(methods)->push_back(method);
        },
        &compiled);
    for (MethodInfo* method : compiled) {
        if (running.contains(method)) continue;
        // Whoever has called it keeps the address of its code.
        method->pool->codeMemory->redirect(reinterpret_cast<const void*>(method->impl),
                                           reinterpret_cast<const void*>(MethodInfo::firstCallEntry));
        method->impl = MethodInfo::firstCallEntry;
        method->valueEntry = nullptr;
        // With kCompiled left set, the next generate() would take firstCallEntry for old code and
        // redirect it.
        method->flags &= ~(MethodInfo::kCompiled | MethodInfo::kEntered);
    }
}

}  // namespace ork2::jit
