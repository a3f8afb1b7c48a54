// What lies between the domains of a guest and its host.
//
// They share objects, such as the stage, but must not reach each other's classes through them: who can change
// a prototype gives methods to all that inherits from it. So whatever follows names to values along the
// prototypes goes on with one of these functions instead of ScriptObject::delegate. Natives need not care:
// they may return objects of any domain.
#pragma once

#include <optional>

#include "vm2/core/object.h"
#include "vm2/exec/call_stack.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {

// May the running code change what belongs to the object's movie? Then it sees all that the object inherits,
// else only what its own class library has for such a type. Null where there are no movies: it may.
inline bool (*mayScript)(const ScriptObject& foreign) = nullptr;

ScriptObject* foreignDelegate(const ScriptObject& object, const Toplevel& reader);

inline ScriptObject* delegateFor(const ScriptObject& object, const Toplevel& reader) {
    return object.vtable->toplevel == &reader ? object.delegate.get() : foreignDelegate(object, reader);
}
ScriptObject* visibleDelegate(const ScriptObject& object);  // to the running code; natives see all
ScriptObject* prototypeFor(const ClassClosure& type, const Toplevel& reader);

// The player's own work for a movie finds what that does: others choose which methods of a client it calls.
// Null where there are no movies.
inline const Toplevel& (*toplevelOfMovie)(const CodeContext& movie) = nullptr;

// May the function's movie use what belongs to the other object's? Null where there is one class library
// only.
inline bool (*isOpenTo)(const MethodEnv& function, const ScriptObject& object) = nullptr;

// What a function gets as `this` that is called as `object.name()`, out of a list or by a native: what it is
// called for, or its global object where that is null. So it is, too, where code of another site calls it for
// something that is closed to its movie. What is given by name, as to Function.call, it gets in any case.
Atom foreignReceiverOf(const MethodEnv& function, const ScriptObject& given);  // of another class library
inline Atom receiverOf(const MethodEnv& function, Atom given) {
    if (given.isNullOrUndefined()) return function.scope->globalObject();
    const bool isForeign =
        isOpenTo && given.isObject() && given.object()->vtable->toplevel != function.vtable->toplevel;
    return isForeign ? foreignReceiverOf(function, *given.object()) : given;
}

// A library's method that was taken as a value works for whoever has taken it, but only with what is open to
// its caller, too. For a call by the running code this answers the context that stands for both; null: the
// code is of the taker's own site.
inline CodeContext* (*contextWithTaker)(const Toplevel& taker) = nullptr;
CodeContext* contextOfCallFor(const Toplevel& taker, const MethodEnv& method);

// The movies of a site take the same closures of its libraries' methods. Null where there are no movies.
inline bool (*areOfOneSite)(const Toplevel& a, const Toplevel& b) = nullptr;

// Notes that context while the method runs.
class CallForTaker {
  public:
    CallForTaker(OrkCore& core, CodeContext* context) {
        if (context) [[unlikely]]
            frame_.emplace(core, PseudoFrame::Call{}, *context);
    }

  private:
    std::optional<PseudoFrame> frame_;
};

// That of the movie for whose code the class libraries work, else `own`. For errors, and where it matters
// whose classes bytes can become.
Toplevel& callersToplevel(Toplevel& own);

}  // namespace ork2
