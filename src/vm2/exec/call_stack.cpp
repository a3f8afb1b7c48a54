/*
 * Keeps the chain of what is running and answers questions by walking it from the innermost node
 * outward. A PseudoFrame links itself in when it is made and out when it is destroyed, and takes a
 * sample that is due before either change. The searches differ in the nodes they pass over. A
 * stack trace copies what it needs out of the nodes, since these live in the native stack, and
 * becomes text only when asked.
 */
#include "vm2/exec/call_stack.h"

#include "vm2/core/core.h"
#include "vm2/exec/dynamic_profiler.h"
#include "vm2/exec/env.h"
#include "vm2/exec/sampler.h"

namespace ork2 {
namespace {

// Compilers separate the parts of a source file's name with ";".
void appendFileName(StringBuilder& out, Text name) {
    // One backslash anywhere decides for the whole name: `C:\a;b;C.as` becomes `C:\a\b\C.as`, but
    // `/a;b;C.as` becomes `/a/b/C.as`.
    const char16_t separator = name.find(u'\\') != Text::npos ? u'\\' : u'/';
    bool afterSeparator = false;
    for (const char16_t unit : name) {
        if (unit != u';') {
            // A `;` right after another separator adds nothing, so `a;;C.as` gives `a/C.as`.
            out.append(unit);
        } else if (!afterSeparator) {
            out.append(separator);
        }
        afterSeparator = unit == u';' || unit == u'/' || unit == u'\\';
    }
}

}  // namespace

MethodInfo* CallStackNode::method() const {
    return env ? env->method.get() : static_cast<const PseudoFrame*>(this)->verified;
}

// `CallStackNode()` zeroes the node's fields; the null env is what marks it as a PseudoFrame for
// everyone who walks the chain.
PseudoFrame::PseudoFrame(OrkCore& core, const char* label, CodeContext* context)
    : CallStackNode(), label(label), context(context), core_(core) {
    push();
}

PseudoFrame::PseudoFrame(OrkCore& core, MethodInfo& verified)
    : CallStackNode(), verified(&verified), core_(core) {
    push();
}

PseudoFrame::PseudoFrame(OrkCore& core, Call, CodeContext& context)
    : CallStackNode(), context(&context), isOfCall(true), core_(core) {
    push();
}

// A sample that is due belongs to the work that has been going on until now.
void PseudoFrame::push() {
    if (core_.attention & OrkCore::kSampleDue) core_.sampler->sample();
    next = core_.callStack;
    core_.callStack = this;
}

PseudoFrame::~PseudoFrame() {
    // Before the unlinking, so that the sample still shows this frame.
    if (core_.attention & OrkCore::kSampleDue) core_.sampler->sample();
    core_.callStack = next;
    if (!next && core_.dynamicProfiler) core_.dynamicProfiler->mark(Op{});  // back in the player
}

void CallObserver::attach(OrkCore& core) {
    next = core.hooks;
    core.hooks = this;
}

void CallObserver::detach(OrkCore& core) {
    // Following the links rather than the observers lets the head go like any other; one that is
    // not in the list changes nothing.
    CallObserver** link = &core.hooks;
    while (*link && *link != this) link = &(*link)->next;
    if (*link) *link = next;
}

Toplevel* runningToplevel(const OrkCore& core) {
    for (const CallStackNode* node = core.callStack; node; node = node->next) {
        if (node->env) return &node->env->toplevel();
    }
    return nullptr;
}

CodeContext* currentCodeContext(const OrkCore& core) {
    for (const CallStackNode* node = core.callStack; node; node = node->next) {
        CodeContext* context = node->env ? node->env->vtable->poolEnv->codeContext.get()
                                         : static_cast<const PseudoFrame*>(node)->context;
        if (context) return context;
    }
    return nullptr;
}

bool OrkCore::runsVersion10() const {
    const CodeContext* running = currentCodeContext(*this);
    return running ? running->isVersion10() : contentIsVersion10;
}

Namespace* currentDefaultXmlNamespace(const OrkCore& core) {
    for (const CallStackNode* node = core.callStack; node; node = node->next) {
        if (!node->env) continue;
        const MethodInfo& method = *node->env->method;
        if (method.is(MethodInfo::kNative) || method.is(MethodInfo::kBuiltin)) continue;
        // A method without kSetDxns need not have written the node's field, so its scope is asked
        // instead.
        return method.is(MethodInfo::kSetDxns) ? node->defaultXmlNamespace
                                               : node->env->scope->defaultXmlNamespace.get();
    }
    return core.publicNamespace;
}

StackTrace* StackTrace::capture(OrkCore& core) {
    // Counted first, because the frames lie directly behind the trace in the same allocation. Of
    // 70 running methods the innermost 64 are kept.
    uint32_t count = 0;
    for (const CallStackNode* node = core.callStack; node && count < kMaxFrames; node = node->next) {
        if (node->method()) ++count;
    }
    auto* trace = gcNew<StackTrace>(core.gc, count * uint32_t{sizeof(Frame)});
    // Needs no test for the chain's end: the count has shown that so many methods are there.
    for (const CallStackNode* node = core.callStack; trace->count_ < count; node = node->next) {
        if (!node->method()) continue;
        Frame& frame = trace->frames()[trace->count_++];
        frame.method = node->method();
        frame.file = node->file;
        frame.line = node->line;
    }
    return trace;
}

String* StackTrace::format(OrkCore& core) {
    if (text_) return text_;
    StringBuilder out(core.gc);
    for (const Frame& frame : std::span(frames(), count_)) {
        if (out.length()) out.append(u'\n');
        out.append("\tat ").append(frame.method->format());
        if (!frame.file) continue;
        appendFileName(out.append(u'['), frame.file->view());
        out.append(u':').appendNumber(frame.line).append(u']');
    }
    return text_ = out.finish();
}

}  // namespace ork2
