// The texts of errors, and OrkCore's part in throwing and catching them.
#include "vm2/core/errors.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "memory/script_thread.h"
#include "vm2/core/core.h"
#include "vm2/core/debugger.h"
#include "vm2/exec/env.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {
namespace {

constexpr struct Message {
    ErrorId id;
    std::string_view text;
} kMessages[] = {
#define ERROR(id, Name, text) {ErrorId::k##Name, text},
#include "vm2/core/errors.def"
};
// errorText searches by halves, which finds nothing reliably in an unsorted table.
static_assert(std::ranges::is_sorted(kMessages, {}, &Message::id));

// For errors that nobody can catch: they show a fault in the program's own libraries or in an embedding.
[[noreturn]] void die(std::string_view message) {
    std::fprintf(stderr, "%.*s\n", int(message.size()), message.data());
    std::abort();
}

}  // namespace

std::string_view errorText(ErrorId id) {
    const Message* found = std::ranges::lower_bound(kMessages, id, {}, &Message::id);
    // lower_bound stops at the first id that is not smaller, so an unknown id lands on its
    // successor or the end. It gets an empty text, and getErrorMessage then gives the number
    // without a colon.
    return found != std::end(kMessages) && found->id == id ? found->text : std::string_view();
}

String* ErrorArg::toString(OrkCore& core) const {
    struct {
        String* operator()(String* s) const { return s ? s : core.names.empty; }
        String* operator()(std::string_view utf8) const { return core.newString(utf8); }
        String* operator()(double d) const { return core.doubleToString(d); }
        String* operator()(const Traits* type) const { return core.traitsToErrorString(type); }
        // Unlike a string or a method, a name must not be null here.
        String* operator()(const Multiname* name) const {
            return name->format(core, Multiname::Format::kNameOnly);
        }
        String* operator()(MethodInfo* method) const { return method ? method->format() : core.names.empty; }
        OrkCore& core;
    } const text{core};
    return std::visit(text, value_);
}

String* OrkCore::getErrorMessage(ErrorId id) {
    const std::string_view text = errorText(id);
    return concatStrings({"Error #", int32_t(id), text.empty() ? "" : ": ", text});
}

String* OrkCore::formatErrorMessage(ErrorId id, std::initializer_list<ErrorArg> arguments) {
    const Text pattern = getErrorMessage(id)->view();
    StringBuilder message(gc);
    for (size_t i = 0; i < pattern.size(); ++i) {
        if (pattern[i] != '%') {
            // The digit after % counts from 1: "%2" gives index 1, the second argument. A
            // placeholder without an argument vanishes from the message; "%0" does too, as its
            // index wraps to a huge number.
            message.append(pattern[i]);
        } else if (const size_t index = pattern[++i] - '1'; index < arguments.size()) {
            message.append(arguments.begin()[index].toString(*this));
        }
    }
    return message.finish();
}

String* OrkCore::formatAtom(Atom a) {
    if (a.isObject()) return a.object()->format(*this);
    // The quotes tell the string "5" from the number 5. Objects have been dealt with above, so
    // string() has only primitives to convert here.
    return a.isString() ? concatStrings({"\"", a.string(), "\""}) : string(a);
}

String* OrkCore::traitsToErrorString(const Traits* type) {
    if (!type) return names.asterisk;
    StringBuilder text(gc);
    // The type of a class object is named after its instances: for a class Foo in package a.b this
    // gives "class a.b.Foo". The switch to itraits must precede the lines below, which read
    // namespace and name from it.
    if (type->base == traits.classType && type->itraits) {
        text.append("class ");
        type = type->itraits;
    }
    if (type->ns && type->ns != publicNamespace) text.append(type->ns->uri()).append(".");
    return text.append(type->name ? type->name->view() : u"(null)").finish();
}

void OrkCore::throwErrorV(ClassClosure* errorClass, ErrorId id, ErrorArg a, ErrorArg b, ErrorArg c) {
    throwErrorMessage(errorClass, id, formatErrorMessage(id, {a, b, c}));
}

void OrkCore::throwErrorMessage(ClassClosure* errorClass, ErrorId id, String* message) {
    if (!errorClass) {
        console.writeString(message).write("\n");
        die(message->toUTF8());
    }
    // The first element is the receiver's place, which the count of 2 leaves out; the constructor
    // gets the message and the id.
    Atom argv[] = {Atom::null(), message->atom(), intToAtom(int32_t(id))};
    Exception* const exception = Exception::make(*this, errorClass->construct(2, argv));
    exception->codeContext = currentCodeContext(*this);
    throwException(exception);
}

void OrkCore::throwVerifyError(Toplevel* toplevel, ErrorId id, ErrorArg a, ErrorArg b) {
    // Without a toplevel there is no class to construct, so the message ends the program in
    // throwErrorMessage.
    throwErrorV(toplevel ? toplevel->builtinClass(CoreClass::kVerifyError) : nullptr, id, a, b);
}

void OrkCore::throwOutOfMemory() {
    if (Toplevel* toplevel = runningToplevel(*this)) toplevel->throwError(ErrorId::kOutOfMemory);
    throwAtom(getErrorMessage(ErrorId::kOutOfMemory)->atom());  // only native code can catch it
}

void throwOutOfMemory(GC* gc) {
    // Before a core is attached there is no script to throw to.
    if (!gc->core) die(errorText(ErrorId::kOutOfMemory));
    gc->core->throwOutOfMemory();
}

void OrkCore::interrupt(MethodEnv* env) {
    env->toplevel().throwError(ErrorId::kScriptTimeout);
}

void OrkCore::stackOverflow(MethodEnv* env) {
    // Making the error runs its constructor, which needs some of the stack that lies below the limit.
    constexpr uintptr_t kRoomForError = 128 * 1024;
    const uintptr_t lowered = script_thread::stackLimit() - kRoomForError;
    // The limit is already lowered when the stack runs out again while the first error is being
    // made. A bare string is thrown then, since constructing another error would need still more
    // stack.
    if (stackLimit == lowered) throwAtom(getErrorMessage(ErrorId::kStackOverflow)->atom());
    // Remembers the old limit before it is lowered; left low, the next overflow would be taken for
    // a nested one and have no reserve.
    const Finally restore([this, limit = stackLimit] { stackLimit = limit; });
    stackLimit = lowered;
    throwErrorV(stackOverflowClass(env->toplevel()), ErrorId::kStackOverflow);
}

ClassClosure* OrkCore::stackOverflowClass(Toplevel& toplevel) {
    return toplevel.builtinClass(CoreClass::kError);
}

void OrkCore::throwAtom(Atom value) {
    throwException(Exception::make(*this, value));
}

void OrkCore::throwException(Exception* exception) {
    // A rethrown exception passes here again, and `reported` keeps the debugger from hearing of it
    // twice. The debugger is asked before any jump, while the stack still shows where the throw
    // happened.
    if (debugger && !exception->reported) {
        const bool caught = willBeCaught(exception);
        if (!caught || passAllExceptionsToDebugger) {
            exception->reported = true;  // also for what the debugger runs meanwhile
            exception->reported = debugger->filterException(exception, caught);
        }
    }
    // With no frame to jump to the program ends. formatAtom runs no script, so making this text
    // cannot start another script-made throw.
    if (!exceptionFrame) die(formatAtom(exception->atom)->toUTF8());
    // A landing found for the innermost frame takes the exception first; otherwise control jumps
    // to the frame itself.
    if (const Landing landing = Landing::find(*this, *exceptionFrame, exception)) landing.enter(exception);
    exceptionFrame->jumpTo(exception);
}

// Foretells the outcome without jumping, from the innermost frame outwards. A frame that swallows
// counts as catching, while one that reports ends the search as uncaught, whatever frames lie
// further out. Its landing is tried before that.
bool OrkCore::willBeCaught(Exception* exception) {
    for (const ExceptionFrame* frame = exceptionFrame; frame; frame = frame->prevFrame) {
        if (frame->kind == Catch::kSwallow || Landing::find(*this, *frame, exception)) return true;
        if (frame->kind == Catch::kReport) return false;
        if (frame->protectedCode && frame->protectedCode->catches(exception)) return true;
    }
    return false;
}

ExceptionHandler* OrkCore::findExceptionHandler(MethodInfo* method, uint32_t offset, Exception* exception) {
    if (exception->uncatchable || !method->exceptions) return nullptr;
    for (ExceptionHandler& handler : method->exceptions->handlers()) {
        // The range includes `from` but not `to`: one from 10 to 20 protects offsets 10 to 19. The
        // first match wins, so the order of the handlers matters where ranges overlap.
        if (offset < handler.from || offset >= handler.to || !istype(exception->atom, handler.type)) continue;
        if (verbose) console.format("enter %m catch ", method).writeTraits(handler.type).write("\n");
        return &handler;
    }
    return nullptr;
}

ExceptionHandler* OrkCore::findHandlerOrRethrow(MethodInfo* method, uint32_t offset, Exception* exception) {
    ExceptionHandler* handler = findExceptionHandler(method, offset, exception);
    // Does not return, so callers never see null. The exception goes through throwException once
    // more, to be offered to the current exceptionFrame.
    if (!handler) throwException(exception);
    return handler;
}

}  // namespace ork2
