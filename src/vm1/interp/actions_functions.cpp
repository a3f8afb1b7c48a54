/*
 * Defines functions, calls them and returns from them. A definition records where the body lies,
 * steps over it and keeps the scope and constant pool of the moment. The calling actions pop the
 * name, the object if there is one, and the argument count into a Call; the arguments stay on the
 * stack for makeCall, which passes the Call to the machine and notes in the frame when a new
 * context has been set up.
 */
#include "display/action_queue.h"
#include "display/display_list.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "vm1/interp/action_frame.h"
#include "vm1/interp/plain_members.h"

namespace {

// The length of the body, which follows the parameters.
uint32_t readBodySize(TagReader& header, bool hasRegisters) {
    constexpr uint32_t kRegisterCountAndFlags = 3;
    uint32_t parameters = header.readU16();
    if (hasRegisters) header.skipBytes(kRegisterCountAndFlags);
    // Stops as soon as the operands run out, so a parameter count of 65535 in a short record does
    // not keep it busy. The caller must check truncated before it trusts the size.
    for (; parameters && !header.truncated; --parameters) {
        if (hasRegisters) header.readU8();
        header.readString();
    }
    return header.readU16();
}

void defineFunction(ActionFrame& frame, bool hasRegisters) {
    TagReader operands = frame.operandReader();
    const char* const name = operands.readString();
    // Points at the parameter count, behind the name. The definition keeps this address together
    // with that of the body.
    const uint8_t* const header = operands.here();
    const uint32_t bodySize = frame.blockSize(readBodySize(operands, hasRegisters));
    if (operands.truncated) return frame.damaged();
    const uint32_t bodyPosition = frame.next;
    // The body must not run now. Stepping over it before anything is allocated means that it is
    // skipped even when an allocation fails.
    frame.next += bodySize;

    Ork1Machine& machine = frame.machine;
    Ork1ActionContext& context = *frame.context;
    Ork1Object* prototype = machine.newPlainObject();
    Ork1Function* function = machine.newFunctionObject();
    if (!prototype || !function) return;
    machine.setPrototypeFromClass(function, machine.names.functionClass, true);
    constexpr uint16_t kFixed = kDontEnumerate | kDontDelete;
    const Ork1Atom value = Ork1Atom::rawObject(function);
    // Function and prototype refer to each other, and scripts can neither list nor delete either
    // link.
    prototype->putMember(machine.names.constructor, value, kFixed);
    function->putMember(machine.names.prototype, Ork1Atom::rawObject(prototype), kFixed);

    Movie* movie = frame.player.scriptRun.codeMovie;
    // The movie of the running code comes first; the timeline's movie serves when there is none.
    if (!movie && frame.entry->timeline) movie = frame.entry->timeline->movie;
    const Ork1Function::Definition definition{
        header,
        frame.data + bodyPosition,
        bodySize,
        frame.entry->startFileOffset + bodyPosition,
        hasRegisters,
        movie,
        context.constantPool,
        context.scopeChain,
        frame.entry->decoded,
    };
    // The definition holds the scope chain, so the activation can be reached after this call has
    // ended. It is flagged before define gets the chain.
    if (context.activation) context.activation->flags |= Ork1Object::kHandedOut;  // with the scope
    if (!function->define(definition)) return;

    // A function without a name is an expression, and its value goes onto the stack. One with a
    // name is bound to it and pushes nothing.
    if (!*name) return frame.stack.push(value);
    const Ork1Atom atom = machine.makeName(name, frame.version);
    function->functionName = atom;
    // From version 6 on, a named function defined inside such a call becomes a local of the
    // activation. Otherwise the name is set as a variable, starting from the frame's target.
    if (frame.version >= 6 && context.function && context.ownsQueue) {
        if (context.activation) context.activation->putMember(atom, value, kDontDelete);
    } else {
        machine.setVariable(frame.target, atom, value);
    }
}

[[gnu::always_inline]] inline uint32_t popCount(ActionFrame& frame) {
    // A negative count is taken as 0.
    return uint32_t(std::max(frame.machine.toInt32(frame.stack.pop()), 0));
}

void makeCall(ActionFrame& frame, const Ork1Machine::Call& call) {
    // True means that the callee has a context of its own, which is by then the current one: the
    // flag below goes to the callee, not to the caller.
    if (frame.machine.callFunction(call)) {
        frame.contextPushed = true;
        ++frame.player.scriptRun.debugFrameDepth;
        frame.player.displayList.actions.currentContext->countsAsFrame = true;
    } else if (!frame.entry->code) {
        frame.listAborted = true;
    }
}

void callByName(ActionFrame& frame, bool construct) {
    Ork1Machine::Call call;
    // The name lies above the count, so the order of these two pops matters.
    call.name = frame.popName();
    call.argumentCount = popCount(frame);
    call.clip = frame.target;
    call.construct = construct;
    makeCall(frame, call);
}

// The methods of String work on the text itself. False: this call needs its wrapper.
bool callTextMethod(ActionFrame& frame, Ork1Atom text, Ork1Atom name) {
    Ork1Machine::Call call;
    // Looked up before the count is popped. On false the stack is untouched, and callMethod can go
    // on with the wrapper.
    call.function = findPlainTextMethod(frame.machine, name);
    if (!call.function) return false;
    call.name = name;
    call.thisText = text;
    call.argumentCount = popCount(frame);
    call.clip = frame.target;
    makeCall(frame, call);
    return true;
}

void callMethod(ActionFrame& frame, bool construct) {
    Ork1Machine& machine = frame.machine;
    const Ork1Atom name = frame.stack.pop();
    Ork1Atom value = frame.stack.pop();
    if (isPlainText(value) && !construct && callTextMethod(frame, value, name)) return;
    Ork1Object* object = machine.toObject(&value);
    Ork1Machine::Call call;
    call.argumentCount = popCount(frame);
    if (!object) {
        // The arguments are removed and undefined stands in for the result, so the stack is as
        // deep as after a call that gave a value.
        frame.stack.drop(call.argumentCount);
        return frame.stack.push(Ork1Atom::undefined());
    }
    if (name.tag() == Ork1Atom::kName) {
        call.name = name;
    } else if (!machine.caseSensitive() || !name.isUndefined()) {
        call.name = machine.toName(name);
    }
    call.thisObject = object;
    // A method of a display object runs with that object as its clip; other objects use the
    // frame's target.
    call.clip = object->getDisplayObject();
    if (!call.clip) call.clip = frame.target;
    call.construct = construct;
    makeCall(frame, call);
}

}  // namespace

namespace actions {

void DefineFunction(ActionFrame& frame) {
    defineFunction(frame, false);
}

void DefineFunction2(ActionFrame& frame) {
    defineFunction(frame, true);
}

void CallFunction(ActionFrame& frame) {
    callByName(frame, false);
}

void NewObject(ActionFrame& frame) {
    callByName(frame, true);
}

void CallMethod(ActionFrame& frame) {
    callMethod(frame, false);
}

void NewMethod(ActionFrame& frame) {
    callMethod(frame, true);
}

// The returned value lies on the stack. Finally blocks around the action run before the function ends.
void Return(ActionFrame& frame) {
    // With try blocks open, the function does not end here: the machine is put into the returning
    // state, and returned stays unset.
    if (frame.context->tryBlocks) {
        frame.machine.unwindState = Ork1Machine::kReturning;
    } else {
        frame.returned = true;
    }
}

}  // namespace actions
