/*
 * Finds the function that a call means, then either runs a native to its end or prepares a context
 * for a script function. callFunction fills a Callee through findCallee, followSuper and
 * prepareConstruct, and hands it to callNative or enterFunction. Arguments lie on the operand
 * stack with the first on top, and the result takes their place. A true answer means that a pushed
 * context still has to be run; endCall later clears it and keeps it for another call. The entry
 * points for native code go through callAndPop, which does both steps and restores the stack.
 */
#include <algorithm>
#include <initializer_list>
#include <utility>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/clock.h"
#include "foundation/strings/byte_text.h"
#include "memory/script_thread.h"
#include "player/calls/debug.h"
#include "player/core/debugging.h"
#include "player/core/messages.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "vm1/author_text.h"
#include "vm1/builtins/library.h"
#include "vm1/builtins/native_call.h"
#include "vm1/code_place.h"
#include "vm1/guest_movies.h"
#include "vm1/interp/library_calls.h"
#include "vm1/interp/method_holder.h"
#include "vm1/interp/plain_members.h"
#include "vm1/ork1_machine.h"
#include "vm1/requester.h"

// What a call has found out about its function.
struct Ork1Machine::Callee {
    // Until callFunction has checked it, this may be a super object or something that cannot be
    // called.
    Ork1Atom function;
    Ork1Atom thisValue;
    Ork1Object* thisObject = nullptr;  // whose method it is; a super object in calls through one
    Ork1Object* holder = nullptr;      // the object just before the prototype that has the method, or null
    bool throughSuper = false;         // the call is `super(...)`
    bool isMember = true;              // the function was found in the object, or constructs it
};

namespace {

// Handlers for events are optional, so a missing one is no error; neither is a gap while the
// library or the globals are still being set up.
[[gnu::cold, gnu::noinline]] void reportMissingFunction(Ork1Machine& machine, Ork1Atom name) {
    Player& player = machine.player;
    if (player.scriptRun.installingClassLibrary || player.scriptRun.settingUpGlobals ||
        player.eventHandlerIndex(name) >= 0)
        return;
    const OwnedText text = authorText(machine, name);
    player.logMessage(Player::kError, Message::kFunctionNotFound, text.get());
}

// The timeline of the first clip in a scope that the function's movie may use; "_global" is none.
Timeline* firstClip(Ork1Machine& machine, const Ork1ScopeNode* scope) {
    for (; scope; scope = scope->next()) {
        if (scope->plainObject()) continue;
        Ork1Object* object = scope->heldObject();
        // The held object serves directly when it is a clip that needs no access check. In other
        // cases the scope has to resolve it.
        if (!object || !object->getDisplayObject() || !machine.needsNoAccessCheck(object))
            object = scope->resolve();
        Timeline* clip = object ? object->getDisplayObject() : nullptr;
        if (clip && takesPlaceInScope(clip) && (!machine.domainsDiffer || machine.mayWorkFor(*clip)))
            return clip;
    }
    return nullptr;
}

// The end of a scope chain, where a clip and the global object stand.
Ork1ScopeNode* clipScopeIn(Ork1ScopeNode* chain) {
    while (chain->length() > 2) chain = chain->next();
    // In a chain of five nodes this is the fourth, so two remain; a chain of one or two comes back
    // unchanged. The chain must not be null.
    return chain;
}

// Functions of the class library ask for their natives whenever they are called. By then a movie may have put
// something else in the place of what makes these.
bool isNativesOfLibrary(const Ork1Machine& machine, Ork1Atom name) {
    return runsLibrary(machine) && std::u16string_view(name.text()->chars()) == u"ODnative";
}

// Instances get room at once for as many members as their constructor has given the last one.
uint32_t usualMembersOf(const Ork1Object& constructor) {
    return constructor.isFunction() && !constructor.ext->native
               ? static_cast<const Ork1Function&>(constructor).instanceMembers
               : 0;
}

// The count is kept in one byte, so it is capped before the cast: 300 members are noted as 64,
// where the bare cast would give 44. The latest instance counts, even when it has fewer members
// than an earlier one.
void noteInstance(Ork1Function& constructor, Ork1Atom instance) {
    constexpr uint32_t kMost = 64;
    if (instance.isObject()) constructor.instanceMembers = uint8_t(std::min(instance.object()->count, kMost));
}

// The object for which a chain of super objects stands.
Ork1Object* innermost(Ork1Object* object) {
    // The step limit ends the walk even if the wrappers should form a ring. Null gives null.
    for (uint32_t steps = 0; object && steps < Ork1Object::kMaxChain; ++steps) {
        Ork1Object* wrapped = object->wrappedObject();
        if (!wrapped) break;
        object = wrapped;
    }
    return object;
}

}  // namespace

// --- Finding the function

bool Ork1Machine::findCallee(const Call& call, Callee* callee) {
    // There are four ways to name a function: the call brings it, the object itself is it, it is a
    // variable seen from the clip, or it is a member of the object.
    callee->thisObject = call.thisObject;
    if (call.function) {
        // A function that was handed over says nothing about where it was found. makeSuper then
        // has to search for its holder, except in a constructor call.
        callee->isMember = call.construct;
        callee->function = Ork1Atom::rawObject(call.function);
        callee->thisValue = call.thisObject ? objectAtom(call.thisObject) : call.thisText;
        return true;
    }
    // Without a name the object is the function and `this` stays undefined. construct() comes this
    // way, and prepareConstruct then makes the instance.
    if (!call.name.isNonEmptyName()) {
        if (call.thisObject) callee->function = Ork1Atom::rawObject(call.thisObject);
        callee->thisObject = nullptr;
        return call.thisObject;
    }
    bool found;
    if (!call.thisObject && isNativesOfLibrary(*this, call.name)) {
        callee->function = Ork1Atom::rawObject(createNativeFunction(kNativeMakers, 0));
        return true;
    }
    if (!call.thisObject) {
        found = getVariable(call.clip, call.name, &callee->function, &callee->thisValue);
    } else {
        callee->thisValue = objectAtom(call.thisObject);
        // A constructor call needs no holder, because prepareConstruct puts the new instance in
        // the place of the object searched here.
        Ork1Object** holder = call.construct ? nullptr : &callee->holder;
        found = domainsDiffer ? findMethodAcrossDomains(call.thisObject, call.name, &callee->function, holder)
                              : getMemberOrVariable(call.thisObject, call.name, &callee->function, holder);
    }
    if (!found && !call.quiet) reportMissingFunction(*this, call.name);
    return found;
}

// `super(...)` runs the constructor of the class above; `this` goes on to be what it is.
[[gnu::noinline]] bool Ork1Machine::followSuper(Callee* callee) {
    // callFunction comes here for functions whose own value is set. If that value is no wrapped
    // object, the function is called as it stands.
    Ork1Object* super = callee->function.object();
    Ork1Object* wrapped = super->wrappedObject();
    if (!wrapped) return true;
    // The instance itself carries its own class in the hidden constructor, so the search begins
    // one step further, at its prototype. For an instance of B whose prototype was made by A, that
    // finds A. A super object that wraps another one is searched through the inner one.
    Ork1Object* from = wrapped->wrappedObject() ? wrapped : wrapped->getProto();
    Ork1Atom constructor;
    if (!from || !getMemberOrVariable(from, names.hiddenConstructor, &constructor) ||
        !constructor.isObject()) {
        return false;
    }
    callee->function = constructor;
    // The super object stays as the called object, so that makeSuper wraps it once more and a
    // `super(...)` inside that constructor starts higher up. The function itself still gets the
    // innermost object as `this`.
    callee->thisObject = super;
    callee->thisValue = Ork1Atom::rawObject(super);
    callee->throughSuper = callee->isMember = true;
    return true;
}

[[gnu::noinline]] bool Ork1Machine::prepareConstruct(const Call& call, Callee* callee) {
    // A call that brings its function constructs on the object it also brings, as constructOn
    // does; other calls get a new object.
    if (!call.function)
        callee->thisValue = Ork1Atom::rawObject(newObject(usualMembersOf(*callee->function.object())));
    Ork1Object* object = toObject(&callee->thisValue);
    if (!object) return false;
    // A constructor without a prototype member leaves the object's present prototype alone.
    if (Ork1Property* prototype = callee->function.object()->findProperty(names.prototype)) {
        object->setProto(prototype->value);
    }
    if (!caseSensitive()) {
        object->putMember(names.constructor, callee->function, kDontEnumerate | kClearedByStore);
    }
    // followSuper reads this member to find the class above, so it must be there before the
    // constructor's body runs.
    object->putMember(names.hiddenConstructor, callee->function, kDontEnumerate | kHiddenTo5);
    callee->thisObject = object;
    callee->holder = nullptr;
    // For a clip, the construct event and the initial members come before the constructor's own
    // code, which can therefore rely on them.
    if (call.clip) {
        if (call.runConstructEvent) call.clip->runConstructEvent();
        call.clip->applyInitObject();
    }
    return true;
}

// --- The call

[[gnu::flatten]] bool Ork1Machine::callFunction(const Call& call) {
    // True means that a context for a script function was pushed and has still to be run. False
    // means that there is nothing to run; once a function has been looked for, its result or
    // undefined then lies in place of the arguments.
    if (player.scriptRun.abortScripts) return false;
    Callee callee;
    // The code may claim more arguments than the stack holds. With 5 claimed and 3 there, the call
    // has 3.
    const uint32_t argumentCount = std::min(call.argumentCount, operandStack.count());
    if (player.debugging.workerBusy && defersCalls()) return deferCall(call, argumentCount), false;
    bool possible = findCallee(call, &callee);
    if (possible) {
        // Scripts and natives can call each other in turn, so the deeper of the two counts is held
        // against the limit.
        const int32_t depth = std::max(player.displayList.actions.contextDepth, player.scriptRun.nativeDepth);
        if (depth >= player.scriptRun.maxScriptDepth || script_thread::stackExhausted()) {
            player.abortOnRecursionLimit();
            possible = false;
        }
    }
    callee.function = callee.function.plain();
    possible = possible && callee.function.isObject();
    // An own value marks super objects, but also objects that wrap something else; followSuper
    // tells them apart.
    const bool isSuper = possible && callee.function.object()->ownValue.get() != Ork1Atom::undefined();
    if (possible && (!isSuper || followSuper(&callee))) {
        const Ork1Object& called = *callee.function.object();
        const bool worksForOthers = player.rights.asker && isLibrarys(called);
        // This object lives to the end of the block, so it covers the preparation and a native's
        // whole run. A script function is merely entered within it; its body runs after
        // callFunction has returned.
        const CalleeRights rights(player, worksForOthers ? nullptr : called.securityContext.get());
        if (worksForOthers) askAllConcerned(*this, call, called, callee.thisValue);
        if (!call.construct || prepareConstruct(call, &callee)) {
            Ork1Object* function = callee.function.object();
            if (function->ext->native) {
                callNative(call, callee, argumentCount);
                return false;
            }
            // enterFunction takes the arguments after its last step that can fail. On false they
            // are still on the stack, and the lines below replace them with undefined.
            if (function->isFunction() && enterFunction(call, callee, argumentCount)) return true;
        }
    }
    operandStack.drop(argumentCount);
    operandStack.push(Ork1Atom::undefined());
    return false;
}

// Takes the arguments off the stack and leaves one value there, also when memory runs out. Up to
// 16 arguments need no allocation.
[[gnu::noinline]] void Ork1Machine::callNative(const Call& call, const Callee& callee,
                                               uint32_t argumentCount) {
    constexpr uint32_t kOnStack = 16;
    Ork1Atom few[kOnStack];
    Ork1Atom* arguments = few;
    if (argumentCount > kOnStack) {
        arguments = static_cast<Ork1Atom*>(player.gc->calloc(argumentCount, sizeof *arguments, GC::kRecord));
        if (!arguments) {
            operandStack.drop(argumentCount);
            return operandStack.push(Ork1Atom::undefined());
        }
    }
    // The first argument is on top, so popping fills the array in the order in which the native
    // reads it.
    for (uint32_t i = 0; i < argumentCount; ++i) arguments[i] = operandStack.pop();

    const Ork1Extension& ext = *callee.function.object()->ext;
    Ork1NativeCall record{player,           ext.nativeMethod, call.clip,
                          argumentCount,    arguments,        call.construct || callee.throughSuper,
                          callee.thisValue, ext.nativeObject, Ork1Atom::undefined()};
    // A native called through `super` works on the real object and not on its wrapper.
    if (callee.thisObject && callee.thisObject->wrappedObject()) {
        record.thisValue = objectAtom(innermost(callee.thisObject));
    }
    record.name = call.name;
    // Called by the player itself: the time limit holds for it and all the scripts that it calls together.
    if (!player.scriptRun.scriptDepth && !player.scriptRun.nativeDepth)
        player.scriptRun.scriptStartTime = Moment::now();
    // With a limit of 256 and a depth of 255 the call no longer counts: the scripts are told to
    // abort, but this native still runs. The same flag is subtracted below, so the depth comes out
    // even.
    const bool counts = player.scriptRun.nativeDepth + 1 < player.scriptRun.maxScriptDepth;
    if (!counts) player.abortOnRecursionLimit();
    player.scriptRun.nativeDepth += counts;
    // The records form a list through the nested native calls. This one is on the C++ stack, so it
    // must be unlinked before the method returns.
    record.around = std::exchange(nativeCall, &record);
    ext.native(record);
    nativeCall = record.around;
    player.scriptRun.nativeDepth -= counts;
    if (record.construct && debugging.reportsObjects && record.thisValue.isObject())
        debug_calls::accessorsChanged(*record.thisValue.object());
    // `new` and `super(...)` give the object, whatever result the native has set. The value is
    // read after the call, so a native may have replaced it.
    operandStack.push(record.construct ? record.thisValue : record.result);
    if (arguments != few) GC::free(arguments);
}

// --- Functions of scripts

Ork1Object* Ork1ActionContext::ensureActivation() {
    // The result is null when no object can be made.
    if (!activation) activation = player->ork1->newObject();
    return activation;
}

// A method's `super` begins behind the prototype that has the method, so it is wrapped once for each step to
// there.
[[gnu::noinline]] Ork1Atom Ork1Machine::makeSuper(const Callee& callee, const Ork1ActionContext& context) {
    // Say an object's prototype is C's, whose own prototype is B's. A method found in C's has the
    // object as holder and gets one wrapper; a method found in B's has C's prototype as holder and
    // gets two.
    Ork1Atom super = objectAtom(callee.thisObject);
    Ork1Object* at = innermost(callee.thisObject);
    // An object that is already a super object stands one prototype higher for each wrapper, so
    // the walk starts from there.
    for (Ork1Object* wrapped = callee.thisObject->wrappedObject(); wrapped && at;) {
        at = at->getProto();
        wrapped = wrapped->wrappedObject();
    }
    Ork1Object* holder = callee.holder;
    // A function that was handed over brings no holder. From version 7 on it is searched for along
    // the prototypes.
    if (!callee.isMember && at && context.version > 6)
        holder = findMethodHolder(*this, *at, *callee.function.object(), context.previous);
    // The first round runs even when the prototypes have ended, so `super` has at least one
    // wrapper. Without a holder it has just that one.
    for (uint32_t steps = 0; !steps || (at && steps < Ork1Object::kMaxChain); ++steps) {
        Ork1Object* wrapper = newObject();
        if (!wrapper) return Ork1Atom::undefined();
        wrapper->ownValue = super;
        super = Ork1Atom::rawObject(wrapper);
        if (!holder || !at || at == holder) break;
        at = at->getProto();
    }
    return super;
}

// The caller is read from the context below, so the context must be linked, and its arguments
// copied, before this is called.
Ork1Atom Ork1Machine::argumentsOf(const Ork1ActionContext& context) {
    const Ork1ActionContext* caller = context.previous;
    Ork1Object* callerFunction = caller ? caller->function.get() : nullptr;
    Ork1Object* object =
        makeArgumentsObject(context.arguments, context.argumentCount, context.function, callerFunction);
    return object ? Ork1Atom::rawObject(object) : Ork1Atom::undefined();
}

// Contexts of calls that have ended serve again. They wait linked by `previous`, never more than calls were
// nested.
Ork1ActionContext* Ork1Machine::takeCallContext() {
    Ork1ActionContext* context = spareContext;
    if (!context) {
        context = gcNew<Ork1ActionContext>(player.gc, 0, &player);
        return context;
    }
    // `previous` links the waiting contexts here and the running ones below, so the list has to
    // move on before the field is set anew.
    spareContext = context->previous;
    context->previous = player.displayList.actions.currentContext;
    return context;
}

// Gives the context an activation object: the one that its last call has left, or a new one.
bool Ork1Machine::openActivation(Ork1ActionContext& context) {
    if (!context.activationScope) {
        Ork1Object* object = newObject();
        context.activationScope = object ? Ork1ScopeNode::create(object, nullptr) : nullptr;
        if (!context.activationScope) return false;
    }
    context.activation = context.activationScope->plainObject();
    // Set for each call, since a reused object still has the rights of the call before.
    context.activation->securityContext = player.rights.asker;
    // At the greatest length the chain is not extended. The call goes on with an activation object
    // that its scope chain does not contain.
    if (!context.scopeChain || context.scopeChain->length() < Ork1ScopeNode::kMaxLength) {
        context.activationScope->placeBefore(context.scopeChain);
        context.scopeChain = context.activationScope;
    }
    return true;
}

[[gnu::flatten]] void Ork1Machine::endCall(Ork1ActionContext& context) {
    DisplayList& list = player.displayList;
    registerStack.giveBack(context.registers);
    // enterFunction has put the instance on the stack under the body's own values, so it is on top
    // once they are gone. This has to come before the function is cleared below.
    if (context.kind == Ork1ActionContext::kConstruct && operandStack.count())
        noteInstance(*static_cast<Ork1Function*>(context.function.get()), operandStack.end()[-1]);
    // The outermost context has nothing below it; the display list takes it away and it is not
    // kept for reuse.
    if (!context.previous) return list.popActionContext();
    --list.actions.contextDepth;
    list.actions.currentContext = context.previous;

    // A waiting context keeps nothing alive, and has no state that its next call does not set.
    context.scopeChain = nullptr;
    // An activation that cannot be reused, for example because it still holds something, is let
    // go, and openActivation makes another for the next call. A reusable one is taken out of the
    // old chain so that it does not keep that alive.
    if (context.activation && context.activation->emptyForReuse()) {
        context.activationScope->placeBefore(nullptr);
    } else if (context.activation) {
        context.activationScope = nullptr;
    }
    context.activation = nullptr;
    context.function = nullptr;
    context.tryBlocks = nullptr;
    context.constantPool = nullptr;
    context.targetOverride = nullptr;
    context.targetOverridden = context.countsAsFrame = false;
    context.body.timeline = nullptr;
    context.body.codeMovie = nullptr;
    context.body.decoded = nullptr;
    context.body.resumeAt = nullptr;
    // The running context was restored from this field above, so it is free to link the waiting
    // ones.
    context.previous = spareContext;
    spareContext = &context;
}

// Up to version 5 a method of a clip runs in that clip; later a function runs where it was defined.
Timeline* Ork1Machine::clipOfCall(const Call& call, const Callee& callee, int32_t version) {
    // The function must be one of a script, because of the cast. A clip that this code may not
    // work for counts as none, and the next candidate is tried.
    const Ork1ScopeNode* scope = static_cast<Ork1Function*>(callee.function.object())->scopeChain;
    const auto ifOpen = [this](Timeline* each) {
        return each && domainsDiffer && !mayWorkFor(*each) ? nullptr : each;
    };
    Timeline* clip = version > 5                 ? firstClip(*this, scope)
                     : callee.thisValue.isClip() ? ifOpen(clipOf(callee.thisValue))
                                                 : nullptr;
    if (!clip) clip = ifOpen(call.clip);
    // Up to version 5 the order is the clip of `this`, the caller's clip, then the function's
    // scope. Later versions have already tried the scope first.
    return clip || version > 5 ? clip : firstClip(*this, scope);
}

// Takes the arguments from the stack, for the function's parameters and for the object `arguments`.
void Ork1Machine::takeArguments(Ork1ActionContext& context, const Ork1Function& function, uint32_t count) {
    const Ork1Atom* from = operandStack.end();
    // These are copies; the values stay on the stack for the parameters below. The array holds the
    // first argument first.
    for (Ork1Atom& kept : std::span(context.arguments, context.argumentCount)) kept = *--from;
    for (const Ork1Function::Parameter& parameter : std::span(function.parameters, function.parameterCount)) {
        // With three parameters and two arguments the third gets undefined. With three parameters
        // and five arguments the last two remain, and the drop below removes them.
        const Ork1Atom value = count ? (--count, operandStack.pop().plain()) : Ork1Atom::undefined();
        // Register 0 stands for a parameter kept by name, which needs an open activation object. A
        // number beyond the registers loses its value, but the argument is still taken.
        if (!parameter.registerNumber) {
            context.activation->putFirstMember(parameter.name, value, 0);
        } else if (parameter.registerNumber < context.registerCount) {
            context.registers[parameter.registerNumber] = value;
        }
    }
    operandStack.drop(count);
}

bool Ork1Machine::enterFunction(const Call& call, const Callee& callee, uint32_t argumentCount) {
    using Flag = Ork1Function::PreloadFlag;
    auto& function = *static_cast<Ork1Function*>(callee.function.object());
    const int32_t version = this->version();
    const uint16_t flags = function.preloadFlags;
    Timeline* const clip = clipOfCall(call, callee, version);
    Ork1ScopeNode* scope = function.scopeChain;
    // Up to version 5 the scope in which the function was defined is not used as a whole: the call
    // sees the scope of its clip or, without a clip inside a movie, just the end of the old chain.
    if (version <= 5) {
        const bool staysInMovie = !clip && Ork1ScopeNode::movieAround(scope);
        scope = staysInMovie ? clipScopeIn(scope) : scopeOfClip(clip);
    }
    argumentCount = std::min(argumentCount, operandStack.count());  // getters may have taken from the stack

    // Arguments are dropped when they are suppressed and not preloaded as well. With both flags
    // set they are kept, since a register will need them.
    const bool dropsArguments =
        (flags & (Flag::kSuppressArguments | Flag::kPreloadArguments)) == Flag::kSuppressArguments;
    const uint32_t keptArguments = dropsArguments ? 0 : argumentCount;
    Ork1ActionContext* context = takeCallContext();
    // Registers and kept arguments share one block, given back as one by endCall: with 4 registers
    // and 3 arguments it has 7 places, and the arguments start at the fifth.
    Ork1Atom* registers = context ? registerStack.take(function.registerCount + keptArguments) : nullptr;
    if (!registers) return false;
    context->kind = call.construct ? Ork1ActionContext::kConstruct : Ork1ActionContext::kCall;
    context->version = uint8_t(version);
    context->function = &function;
    context->constantPool = function.constantPool;
    context->scopeChain = scope;
    context->registers = registers;
    context->registerCount = function.registerCount;
    context->arguments = registers + function.registerCount;
    context->argumentCount = keptArguments;
    // The context must be pushed before the activation is opened, because endCall, which cleans up
    // after a failure, takes it off again.
    player.displayList.actions.pushActionContext(context);
    if (function.needsActivation && !openActivation(*context)) return endCall(*context), false;
    takeArguments(*context, function, argumentCount);

    // `super` stays undefined when it is suppressed, when there is no object, or up to version 5;
    // no member is made for it then.
    Ork1Atom thisValue = callee.thisValue, super;
    if (callee.thisObject && callee.thisObject->wrappedObject()) {
        thisValue = objectAtom(innermost(callee.thisObject));
    }
    if (!(flags & Flag::kSuppressSuper) && callee.thisObject && version > 5)
        super = makeSuper(callee, *context);
    if (Ork1Object* activation = context->activation) {
        constexpr uint16_t kFixed = kDontEnumerate | kDontDelete;
        if (!(flags & (Flag::kSuppressThis | Flag::kPreloadThis)))
            activation->putFirstMember(names.thisName, thisValue, kFixed);
        if (!(flags & Flag::kPreloadSuper) && !super.isUndefined())
            activation->putFirstMember(names.super, super, kFixed);
        if (!(flags & (Flag::kSuppressArguments | Flag::kPreloadArguments))) {
            // The object `arguments` is not built here, just marked as owed. Its name is added to
            // the name bits although no such member is stored yet.
            activation->flags |= Ork1Object::kOwesArguments;
            activation->nameBits |= names.arguments.get().text()->nameBits();
        }
    }
    // The parameters are already in their registers, so a preloaded value wins where both use the
    // same one.
    if (flags & Flag::kPreloads) preloadRegisters(*context, function, thisValue, super, clip);
    if (debugging.reportsStores && context->activation) debug_calls::membersStored(*context->activation);

    ActionEntry& body = context->body;
    SecurityContext* const own = function.securityContext;
    body.fromClonedContext = body.callersRights = own && own->isClone;
    // A function from a cloned context runs with the rights of whoever asks; others use their own
    // or, lacking these, the rights of the code they belong to.
    if (body.callersRights) {
        body.securityContext = player.rights.asker;
    } else {
        body.securityContext = own ? own : player.displayList.rightsOfCode(own, clip);
    }
    // Without rights the body has no code, although the context is entered.
    body.code = body.securityContext ? function.body : nullptr;
    body.fileOffset = body.startFileOffset = function.bodyPosition;
    body.readOffset = 0;
    body.lengthLimit = function.bodySize;
    body.timeline = clip;
    body.decoded = function.decoded;
    // The instance lies below the recorded stack depth, so that it is what remains as the result
    // of `new`.
    if (call.construct) operandStack.push(callee.thisValue);
    context->stackDepth = operandStack.count();
    return true;
}

[[gnu::noinline]] void Ork1Machine::preloadRegisters(Ork1ActionContext& context, const Ork1Function& function,
                                                     Ork1Atom thisValue, Ork1Atom super, Timeline* clip) {
    // Registers are filled from 1 upwards in the fixed order below, and a value that is not asked
    // for takes no number: with just `this` and the root, these are in 1 and 2. When the registers
    // run out, the remaining values are not even made.
    uint32_t next = 1;
    auto preload = [&](Ork1Function::PreloadFlag flag, auto&& makeValue) {
        if (!(function.preloadFlags & flag) || next >= context.registerCount) return;
        context.registers[next++] = makeValue();
    };
    auto referenceTo = [this](const DisplayObject* object) {
        return objectAtom(object && object->timeline ? object->timeline->scriptObject.get() : nullptr);
    };
    DisplayObject* const place = clip ? clip->displayObject.get() : nullptr;
    preload(Ork1Function::kPreloadThis, [&] { return thisValue; });
    preload(Ork1Function::kPreloadArguments, [&] { return argumentsOf(context); });
    preload(Ork1Function::kPreloadSuper, [&] { return super; });
    preload(Ork1Function::kPreloadRoot, [&] {
        // Without a clip of its own, the function gets the root as seen from the place of the
        // running code.
        DisplayObject* const from = place ? place : CodePlace(*this, nullptr).clip.displayObject.get();
        return referenceTo(from ? rootClipOf(from) : nullptr);
    });
    preload(Ork1Function::kPreloadParent,
            [&] { return referenceTo(place ? parentSeenFrom(*place) : nullptr); });
    preload(Ork1Function::kPreloadGlobal, [&] { return objectAtom(getGlobalObject(true)); });
}

// --- Calls from native code

void Ork1Machine::callFunctionAndRun(const Call& call) {
    if (callFunction(call)) player.runActions(true);
}

// Leaves the operand stack as it was without the arguments, also when the function threw and left no result.
Ork1Atom Ork1Machine::callAndPop(Call&& call, const Ork1Atom* arguments, uint32_t count) {
    // Arguments may already be on the stack, as with callWithStack: with 10 values and 2 of them
    // arguments, the depth to return to is 8.
    const uint32_t depth = operandStack.count() - std::min(call.argumentCount, operandStack.count());
    // Pushed from the last to the first, so that the first is on top. They come before those
    // already on the stack.
    for (uint32_t i = count; i > 0; --i) operandStack.push(arguments[i - 1]);
    call.argumentCount += count;
    // A constructor call gets no clip here, because prepareConstruct would run the construct event
    // and the initial members on it.
    if (!call.clip && !call.construct && call.thisObject) call.clip = call.thisObject->getDisplayObject();
    Ork1Atom result;
    if (!player.scriptRun.abortScripts) {
        callFunctionAndRun(call);
        // A call that threw may have left nothing above the depth; popping then would take a value
        // of the calling code.
        if (operandStack.count() > depth && !player.scriptRun.abortScripts) result = operandStack.pop();
    }
    operandStack.truncate(depth);
    return result;
}

Ork1Atom Ork1Machine::callMethod(Ork1Object* object, Ork1Atom name, const Ork1Atom* arguments,
                                 uint32_t count) {
    return callAndPop({.thisObject = object, .name = name}, arguments, count);
}

Ork1Atom Ork1Machine::callAccessor(Ork1Object* function, Ork1Object* object, Ork1Atom name,
                                   const Ork1Atom* value) {
    // A guest may have put the setter there.
    const CalledBy by = value ? CalledBy::kPlayer : CalledBy::kScript;
    // A null value means a getter, called without arguments; a setter gets the value as its one
    // argument.
    return callAndPop({.thisObject = object, .name = name, .function = function, .by = by}, value,
                      value ? 1 : 0);
}

Ork1Atom Ork1Machine::callIfPresent(Ork1Object* object, Ork1Atom name, const Ork1Atom* arguments,
                                    uint32_t count, SecurityContext* sender, CalledBy by) {
    // Unlike callMethod, this logs no message when the function is missing.
    return callAndPop({.thisObject = object, .name = name, .sender = sender, .quiet = true, .by = by},
                      arguments, count);
}

void Ork1Machine::callHandler(Ork1Object* object, const char* name,
                              std::initializer_list<Ork1Atom> arguments) {
    // The scope object has to live until the handler has returned.
    const HandlerScope scope(*object);
    callIfPresent(object, makeName(name), arguments.begin(), uint32_t(arguments.size()), nullptr,
                  CalledBy::kEvent);
}

void Ork1Machine::callByMessage(Ork1Object* object, const std::string& name,
                                std::span<const Ork1Atom> arguments) {
    callAndPop({.thisObject = object, .name = makeName(name.c_str()), .by = CalledBy::kMessage},
               arguments.data(), uint32_t(arguments.size()));
}

Ork1Atom Ork1Machine::callObject(Ork1Object* function, Ork1Object* thisObject, const Ork1Atom* arguments,
                                 uint32_t count, Ork1Atom name) {
    return callAndPop({.thisObject = thisObject, .name = name, .function = function, .by = CalledBy::kPlayer},
                      arguments, count);
}

Ork1Atom Ork1Machine::construct(Ork1Object* constructor, const Ork1Atom* arguments, uint32_t count) {
    // The constructor goes in as the object, without a name, which makes findCallee take it as the
    // function.
    return callAndPop({.thisObject = constructor, .construct = true}, arguments, count);
}

void Ork1Machine::constructOn(Ork1Object* object, Ork1Object* constructor) {
    // Since the function is given separately, the existing object becomes `this` and no new one is
    // made.
    callAndPop({.thisObject = object, .construct = true, .function = constructor});
}

// Natives call in this way on behalf of a script: the function sees the clip that it would see in a call by
// the script itself.
Ork1Atom Ork1Machine::callWithStack(Ork1Object* function, Ork1Object* thisObject, uint32_t count) {
    Timeline* clip = thisObject ? thisObject->getDisplayObject() : nullptr;
    // The running context is asked when the object is no clip. An overridden target counts even
    // when it is null.
    if (const Ork1ActionContext* context = clip ? nullptr : player.displayList.actions.currentContext.get())
        clip = context->targetOverridden ? context->targetOverride.get() : context->ownClip();
    return callAndPop({.thisObject = thisObject, .clip = clip, .argumentCount = count, .function = function});
}
