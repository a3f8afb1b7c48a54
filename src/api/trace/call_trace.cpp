/*
 * Traces script calls, and lines at higher levels, to two receivers: the console and a script
 * function, each with its own level. The setters store a value and call update, which attaches the
 * trace to the machine or detaches it as needed. The machine then reports to entered and
 * lineReached, which do their work inside alone so that the trace does not trace itself. The
 * natives at the end let scripts set all this, and find a trace only while there is a debugger.
 */
#include "api/trace/call_trace.h"

#include "api/integration/toplevel.h"
#include "api/trace/trace.natives.h"
#include "foundation/clock.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/interp/interpreter.h"
#include "vm2/jit/compiler.h"

namespace ork2 {
namespace {

// Not a matter of higher or lower: level 3 adds lines but has no arguments, while 2 and 4 have
// them.
bool hasArguments(int32_t level) {
    return level == CallTrace::kMethodsWithArguments || level == CallTrace::kLinesWithArguments;
}

}  // namespace

CallTrace::~CallTrace() {
    // Detaches from the core and gives back the share in argumentWatchers, which would otherwise
    // outlast the trace.
    stop();
}

void CallTrace::stop() {
    // Written directly, so that the one update in setListener sees everything cleared at once.
    fileLevel_ = listenerLevel_ = 0;
    setListener(nullptr);
}

void CallTrace::setFileLevel(int32_t level) {
    fileLevel_ = level;
    update();
}

void CallTrace::setListenerLevel(int32_t level) {
    listenerLevel_ = level;
    update();
}

void CallTrace::setListener(ScriptObject* function) {
    listener_ = function;
    update();
}

// A listener may change the levels: the machine is told when its call is over.
void CallTrace::update() {
    if (isBusy_) return;
    // A listener's level counts only while there is a listener; level 4 without one keeps nothing
    // attached.
    const int32_t heard = listener_ ? listenerLevel_ : 0;
    const bool isWanted = fileLevel_ > 0 || heard > 0;
    const bool wantsArguments = hasArguments(fileLevel_) || hasArguments(heard);
    // Moves only when the wish changes, so this trace adds at most 1: going from level 2 to 4
    // leaves the count alone, going on to 3 takes one off.
    if (wantsArguments != wantsArguments_) argumentWatchers += wantsArguments ? 1 : -1;
    // argumentsOf can read only the registers of interpreted frames, so compiled code is forgotten
    // once arguments become wanted.
    if (wantsArguments && !wantsArguments_) jit::forgetCode(core_);
    wantsArguments_ = wantsArguments;
    if (isWanted != isAttached_) isWanted ? attach(core_) : detach(core_);
    isAttached_ = isWanted;
}

// Runs tell with tracing shut off, or a listener's own calls would be reported to it without end.
// Script exceptions are swallowed, so they do not reach the traced code and the flag is cleared
// afterwards. The closing update applies the levels or listener that changed meanwhile.
template <class Tell>
void CallTrace::alone(Tell tell) {
    if (isBusy_) return;
    isBusy_ = true;
    tryScript(core_, Catch::kSwallow, tell);
    isBusy_ = false;
    update();
}

void CallTrace::entered(CallStackNode& node) {
    alone([&] {
        MethodInfo& method = *node.env->method;
        if (listener_ && listenerLevel_ > 0) tellListener(node, 0, argumentsOf(node, listenerLevel_));
        // Read after the listener has run, so a file level it has just set already counts for this
        // call.
        if (fileLevel_ <= 0) return;
        // Made before the line is begun, so a failure while formatting leaves no half-written
        // line.
        String* arguments = argumentsOf(node, fileLevel_);
        String* name = method.name();
        PrintWriter& out = beginLine("MTHD ");
        name && !name->empty() ? out.writeString(name) : out.write("<unknown>");
        out.write(" (").writeString(arguments).write(")");
        if (!method.is(MethodInfo::kInterpretOnly))
            out.write(" @ 0x").writeHexWord(uint32_t(reinterpret_cast<uintptr_t>(node.env->impl)));
        out.writeChar('\n');
    });
}

void CallTrace::lineReached(CallStackNode& node) {
    // Several stops on one line of the same frame are told once. The busy test comes first, so
    // lines run by a listener do not replace the remembered place. The node is only compared by
    // address and never read later, so it may be gone by then.
    if (isBusy_ || (lastNode_ == &node && lastLine_ == node.line)) return;
    lastNode_ = &node;
    lastLine_ = node.line;
    alone([&] {
        // Lines carry no arguments, even at level 4.
        if (listener_ && listenerLevel_ >= kLines) tellListener(node, node.line, core_.names.empty);
        if (fileLevel_ < kLines) return;
        beginLine("LINE ").write("   ").writeInt(node.line).write("\t\t ");
        node.file ? core_.console.writeString(node.file) : core_.console.write("??? ");
        core_.console.writeChar('\n');
    });
}

PrintWriter& CallTrace::beginLine(std::string_view kind) {
    // Milliseconds since 1970 do not fit 32 bits, so the time goes through 64 bits and its low
    // half is written, starting over about every 49.7 days.
    return core_.console.writeInt(uint32_t(uint64_t(getTimeSince1970Ms()))).write(" ORKINF: ").write(kind);
}

// Of an interpreted method; others keep theirs where only their own code finds them.
String* CallTrace::argumentsOf(const CallStackNode& node, int32_t level) const {
    const MethodInfo& method = *node.env->method;
    // Must come before the cast below, which holds only for a method that the interpreter runs.
    if (!hasArguments(level) || !method.quickCode) return core_.names.empty;
    const Value* registers = static_cast<const InterpretedFrame&>(node).registers;
    StringBuilder list(core_.gc);
    // Parameters start at register 1, so a method with three reads registers 1 to 3 and gives
    // "a,b,c".
    for (int32_t i = 1; i <= method.paramCount; ++i) {
        if (i > 1) list.append(u',');
        list.append(core_.formatAtom(registers[i].toAtom(core_))->view());
    }
    return list.finish();
}

void CallTrace::tellListener(const CallStackNode& node, int32_t line, String* arguments) {
    String* name = node.env->method->name();
    // The first entry is the receiver and is not counted, so five entries make a call with four
    // arguments. A missing file or name becomes the empty string, as atom() needs an object.
    Atom argv[] = {listener_->atom(), (node.file ? node.file : core_.names.empty)->atom(),
                   core_.intToAtom(line), (name ? name : core_.names.empty)->atom(), arguments->atom()};
    listener_->call(std::size(argv) - 1, argv);
}

// --- What scripts call

namespace {

constexpr int32_t kFile = 1;  // any number up to it

CallTrace* traceOf(const NativeCall& call) {  // null without a debugger
    return call.core.debugger ? &PlayerVmCore::of(call.core).service<CallTrace>() : nullptr;
}

}  // namespace

int32_t TraceNatives::getLevel(NativeCall& call, ClassClosure*, int32_t target) {
    const CallTrace* trace = traceOf(call);
    if (!trace) return 0;
    // Targets 1, 0 and -7 all mean the file; 2 and above mean the listener.
    return target <= kFile ? trace->fileLevel() : trace->listenerLevel();
}

void TraceNatives::setLevel(NativeCall& call, ClassClosure*, int32_t level, int32_t target) {
    if (CallTrace* trace = traceOf(call))
        target <= kFile ? trace->setFileLevel(level) : trace->setListenerLevel(level);
}

Atom TraceNatives::getListener(NativeCall& call, ClassClosure*) {
    const CallTrace* trace = traceOf(call);
    return trace ? Atom::fromObject(trace->listener()) : Atom::null();
}

void TraceNatives::setListener(NativeCall& call, ClassClosure*, Atom listener) {
    CallTrace* trace = traceOf(call);
    if (!trace) return;
    const bool isNone = listener.isNullOrUndefined();
    // Undefined counts as null and removes the listener. Anything else must be a function, and is
    // refused before the current listener is touched.
    if (!isNone && !call.core.istype(listener, call.core.traits.function))
        call.toplevel().throwArgumentError(ErrorId::kInvalidArgument, "Function");
    trace->setListener(isNone ? nullptr : listener.object());
}

}  // namespace ork2
