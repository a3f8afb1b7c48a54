// Script errors, and how to catch them in C++.
//
// A throw jumps to the innermost ExceptionFrame with longjmp. No destructor runs on the way but those of
// UnwindScopes, so whatever a script error can cross must own nothing else: wrap it, as in
// `Unwound<std::string> text(s->toUTF8())`. Every path into scripts has a frame around it.
#pragma once

#include <csetjmp>
#include <cstdint>
#include <utility>

#include "memory/unwind_scope.h"
#include "vm2/core/atom.h"
#include "vm2/core/core.h"

namespace ork2 {

class CodeContext;
class StackTrace;

// A collected record.
class Exception {
  public:
    static Exception* make(OrkCore& core, Atom thrown);

    AtomField atom;
    bool uncatchable = false;  // no handler of a script matches it
    bool reported = false;     // the debugger has been told
    Member<StackTrace> stackTrace;
    Member<CodeContext> codeContext;  // whose code the machine has found at fault; null: a script threw it
};

// What a frame does with an error. It decides whether the debugger hears of a throw as of an uncaught one.
enum class Catch : uint8_t {
    kSwallow,   // ends it
    kReport,    // ends it, and shows it to the user as uncaught
    kHandlers,  // asks the handlers of a method
};

// A running method with handlers, which a throw asks when a debugger wants to know beforehand.
class ProtectedCode {
  public:
    virtual bool catches(Exception* exception) const = 0;

  protected:
    ~ProtectedCode() = default;
};

// Use tryScript. Compiled code has Landings instead.
class ExceptionFrame {
  public:
    void beginTry(OrkCore& owner, Catch what) {
        core = &owner;
        kind = what;
        protectedCode = nullptr;
        prevFrame = owner.exceptionFrame;
        savedCallStack = owner.callStack;
        savedScopes = UnwindScope::top();
        owner.exceptionFrame = this;
    }
    // A frame is left by exactly one of these two.
    void endTry() { core->exceptionFrame = prevFrame; }
    Exception* beginCatch();

    [[noreturn]] void jumpTo(Exception* exception);

    OrkCore* core;
    ExceptionFrame* prevFrame;
    CallStackNode* savedCallStack;
    UnwindScope* savedScopes;
    Catch kind;
    const ProtectedCode* protectedCode;  // set by the owner of a frame of kind kHandlers
    jmp_buf jump;
};

// A compiled method's handler for an exception: where a throw lands unless an ExceptionFrame lies further
// inside.
struct Landing {
    // Searches what runs inside the frame.
    static Landing find(OrkCore& core, const ExceptionFrame& frame, Exception* exception);

    explicit operator bool() const { return node; }
    [[noreturn]] void enter(Exception* exception) const;

    CallStackNode* node = nullptr;
    uint32_t handler = 0;  // its index
};

// Null, or what was thrown. setjmp stands here and nowhere else, so callers keep ordinary locals.
template <class Body>
[[gnu::noinline]] Exception* tryScript(OrkCore& core, Catch kind, Body&& body) {
    ExceptionFrame frame;
    frame.beginTry(core, kind);
    if (_setjmp(frame.jump) != 0) return frame.beginCatch();
    body();
    frame.endTry();
    return nullptr;
}

// A local T that is destroyed even when a script error jumps over it.
template <class T>
class Unwound final : UnwindScope {
  public:
    template <class... Arguments>
    explicit Unwound(Arguments&&... arguments) : value_(std::forward<Arguments>(arguments)...) {}

    T& operator*() { return value_; }
    T* operator->() { return &value_; }

  private:
    T value_;
};

// Runs `undo` at the end of the scope, however it ends. It must not run scripts.
template <class Undo>
class Finally final : UnwindScope {
  public:
    explicit Finally(Undo undo) : undo_(std::move(undo)) {}
    ~Finally() override { undo_(); }

  private:
    Undo undo_;
};

}  // namespace ork2
