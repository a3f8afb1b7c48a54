// The machine's own record of what is running: a chain of nodes in the native stack, from OrkCore::callStack
// outward.
//
// A call stores as little as it can. Whatever else depends on the running code (its code context, its default
// XML namespace) is found by walking the chain when somebody asks, so nothing has to be put back at a return,
// and a catch only has to reset the chain's head.
#pragma once

#include <cstdint>

#include "memory/member.h"
#include "vm2/core/string.h"

namespace ork2 {

class CodeContext;
class MethodEnv;
class MethodInfo;
class Namespace;
class OrkCore;
class Toplevel;

// Has no constructor: whoever pushes one writes the first five fields.
class CallStackNode {
  public:
    MethodEnv* env;  // null: this is a PseudoFrame
    CallStackNode* next;
    String* file;  // as `debugfile` and `debugline` last said; null and 0 at first
    int32_t line;
    uint32_t landing;                // the code of a CompiledFrame's handlers, or 0
    Namespace* defaultXmlNamespace;  // kept only by a method that may set its own

    MethodInfo* method() const;  // null for a PseudoFrame that verifies nothing
};

// The node of a compiled method. One with handlers arms no ExceptionFrame: a throw finds it on the call
// stack.
struct CompiledFrame : CallStackNode {
    uint32_t position;  // with handlers: an offset in the file's code that the same ones protect as the
                        // running instruction
};

// A node that is no call: work of the machine or the player that samples and stack traces show, or a stretch
// of native code that acts for a movie. A script error may jump over it.
class PseudoFrame : public CallStackNode {
  public:
    PseudoFrame(OrkCore& core, const char* label, CodeContext* context = nullptr);
    PseudoFrame(OrkCore& core, MethodInfo& verified);
    struct Call {};
    PseudoFrame(OrkCore& core, Call call, CodeContext& context);  // around a call by what runs
    ~PseudoFrame();
    PseudoFrame(const PseudoFrame&) = delete;
    PseudoFrame& operator=(const PseudoFrame&) = delete;

    const char* const label = nullptr;  // "[newclass]" and the like; null stays out of samples
    CodeContext* const context = nullptr;
    MethodInfo* const verified = nullptr;
    const bool isOfCall = false;

  private:
    void push();

    OrkCore& core_;
};

// Hears of every call, as a debugger, a profiler or the sampler wants to. OrkCore::hooks is the first of a
// list.
class CallObserver {
  public:
    void attach(OrkCore& core);
    void detach(OrkCore& core);

    virtual void entered(CallStackNode& node) = 0;
    virtual void leaving(CallStackNode& node) = 0;
    virtual void caught(CallStackNode* /*innermost*/) {}  // an error has ended the calls inside this one

    CallObserver* next = nullptr;

  protected:
    ~CallObserver() = default;
};

Toplevel* runningToplevel(const OrkCore& core);  // of the innermost method; null without one

// That of the innermost frame that has one: the class libraries have none. Null when no movie's code runs.
CodeContext* currentCodeContext(const OrkCore& core);

// That of the innermost method that is neither native nor of the core library; the public one without any.
Namespace* currentDefaultXmlNamespace(const OrkCore& core);

// The innermost frames of the call stack, as they were at one moment.
class StackTrace {
  public:
    static constexpr uint32_t kMaxFrames = 64;

    static StackTrace* capture(OrkCore& core);

    String* format(OrkCore& core);  // a line for each frame; made once

    struct Frame {
        Member<MethodInfo> method;
        Member<String> file;
        int32_t line;
    };

  private:
    Frame* frames() { return reinterpret_cast<Frame*>(this + 1); }

    Member<String> text_;
    uint32_t count_ = 0;
};

}  // namespace ork2
