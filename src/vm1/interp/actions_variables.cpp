/*
 * Reads, writes, declares, deletes and enumerates variables and members, and builds arrays and
 * objects from the stack. Names and values are popped last one first, and every read pushes one
 * value, undefined if nothing was found. For variables, access to the frame's target is tested
 * before the machine is asked; members go through the object made from their owner. GetVariable
 * and GetMember keep a name in frame.lookupName, so that a later access to a member of nothing can
 * say what was missing. Failed lookups may be repeated without regard to case, just for a warning.
 */
#include <memory>
#include <optional>

#include "display/display_list.h"
#include "display/display_object.h"
#include "player/calls/debug.h"
#include "player/core/messages.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "vm1/author_text.h"
#include "vm1/builtins/library.h"
#include "vm1/clip_properties.h"
#include "vm1/guest_movies.h"
#include "vm1/interp/action_frame.h"
#include "vm1/interp/plain_members.h"
#include "vm1/object/ork1_hashtable.h"

namespace {

void warn(ActionFrame& frame, Message message, Ork1Atom a = {}, Ork1Atom b = {}) {
    // Tested first, so that no texts are made for messages nobody reads.
    if (!areMessagesRead(frame.player)) return;
    const OwnedText first = authorText(frame.machine, a), second = authorText(frame.machine, b);
    frame.player.logMessage(Player::kWarning, message, first.get(), second.get());
}

// A name that only exists in other letters counts as missing, and the author hears of it.
template <class Lookup>
void warnOfOtherCase(ActionFrame& frame, Lookup&& lookup) {
    Movie* movie = frame.player.currentMovie;
    // Only a case-sensitive movie gets past this line, so setting the flag back to true below
    // restores what it was.
    if (!movie || !movie->caseSensitive || frame.player.scriptRun.abortScripts) return;
    movie->caseSensitive = false;
    // The lookup is a repetition for the author's sake, so it is not to raise security warnings of
    // its own.
    const ScopedSecurityWarnings quiet(frame.player, false);
    Ork1Atom ignored;
    const bool found = lookup(&ignored);
    movie->caseSensitive = true;
    if (found) warn(frame, Message::kOtherCase);
}

bool mayUseTarget(const ActionFrame& frame) {
    // Without a target or without its script object there is nothing to refuse, and the answer is
    // true.
    Ork1Object* object = frame.target ? frame.target->scriptObject.get() : nullptr;
    return !object || frame.machine.canAccessObject(object, Access::kUse);
}

// Asked without a message: a frame's code that is refused goes on to look elsewhere.
bool isShutOutOfTarget(const ActionFrame& frame) {
    // Code in a function is not tested here, nor is any code while the domains don't differ.
    if (!frame.machine.domainsDiffer || frame.inFunction()) return false;
    ScopedSecurityWarnings quiet(frame.player, false);
    return !mayUseTarget(frame);
}

// Even a clip that may not be used leads back to the one it stands in.
Ork1Atom parentOf(Ork1Machine& machine, const Timeline& clip) {
    const DisplayObject* parent = clip.displayObject ? parentSeenFrom(*clip.displayObject) : nullptr;
    return parent ? machine.objectAtom(parent->timeline->scriptObject) : Ork1Atom::undefined();
}

bool localsAreMembers(const ActionFrame& frame) {
    // Where this is false, DefineLocal and DefineLocal2 write to the frame's target instead of the
    // activation.
    return frame.inFunction() && frame.context->ownsQueue;
}

}  // namespace

namespace actions {

// --- Variables

void GetVariable(ActionFrame& frame) {
    Ork1Machine& machine = frame.machine;
    const Ork1Atom name = frame.popName();
    Ork1Atom value;
    const bool shutOut = isShutOutOfTarget(frame);
    // Optional, so that the silence is set up under a condition and still lasts until the end of
    // the method.
    std::optional<ScopedSecurityWarnings> quiet;
    if (shutOut) quiet.emplace(frame.player, false);
    if (shutOut && machine.isSameName(name.text(), machine.names.parent)) {
        // The target can't be null here: without one the frame is not shut out.
        value = parentOf(machine, *frame.target);
    } else if (!machine.getVariable(frame.target, name, &value) && !frame.player.scriptRun.settingUpGlobals) {
        warn(frame, Message::kVariableMissing, name);
        warnOfOtherCase(frame, [&](Ork1Atom* out) { return machine.getVariable(frame.target, name, out); });
    }
    frame.stack.push(value);
    // Kept even if the variable was found, because its value may turn out to have no members in
    // the action that follows.
    frame.lookupName = name;
    if (machine.debugging.reportsReads) debug_calls::memberRead(frame.player, nullptr, name, value);
}

void SetVariable(ActionFrame& frame) {
    const Ork1Atom value = frame.stack.pop(), name = frame.popName();
    // With a refused target three cases remain: a name of a clip property, a name that is a path,
    // and a plain name, which stores nothing.
    if (!isShutOutOfTarget(frame)) {
        frame.machine.setVariable(frame.target, name, value);
    } else if (const int32_t property = frame.machine.clipPropertyIndexByName(name); property >= 0) {
        frame.machine.setClipMemberByName(frame.target, property, value);
    } else if (frame.machine.findVariableSeparator(name.text())) {
        frame.machine.setVariable(frame.target, name, value);  // the path's own target is tested there
    } else {
        mayUseTarget(frame);  // says why not
    }
}

void DefineLocal(ActionFrame& frame) {
    // Outside a function with its own locals this is an assignment to a variable of the target.
    // Inside one, nothing is stored if there is no activation.
    const Ork1Atom value = frame.stack.pop(), name = frame.popName();
    if (!localsAreMembers(frame)) {
        if (mayUseTarget(frame)) frame.machine.setVariable(frame.target, name, value);
    } else if (frame.context->activation) {
        frame.context->activation->putMember(name, value, kDontDelete);
    }
}

void DefineLocal2(ActionFrame& frame) {
    const Ork1Atom name = frame.popName();
    if (!localsAreMembers(frame)) {
        Ork1Atom value;
        // A declaration without a value must not wipe out what is there: if x is 5, declaring x
        // again leaves 5.
        if (mayUseTarget(frame) && !frame.machine.getVariable(frame.target, name, &value)) {
            frame.machine.setVariable(frame.target, name, Ork1Atom::undefined());
        }
    } else if (Ork1Object* activation = frame.context->activation;
               activation && !activation->findProperty(name)) {
        activation->putMember(name, Ork1Atom::undefined(), kDontDelete);
    }
}

// --- Members

void GetMember(ActionFrame& frame) {
    Ork1Machine& machine = frame.machine;
    const Ork1Atom name = frame.popName();
    Ork1Atom owner = frame.stack.pop(), value;
    // The length of a plain text is answered without making an object for it: "abc" gives 3.
    if (name == machine.names.length.get() && isPlainText(owner) && hasPlainTextWrappers(machine)) {
        return frame.stack.push(machine.integer(machine.toString(owner)->length()));
    }
    Ork1Object* object = machine.toObject(&owner);
    if (!object) {
        if (frame.target && frame.lookupName.tag() == Ork1Atom::kName) {
            warn(frame, Message::kMemberOfNothing, frame.lookupName, name);
            // For a.b.c with a undefined, the first message names a and b. This line then puts b
            // in place of a, so the next message names b and c.
            frame.lookupName = name;
        }
    } else if (!machine.getMemberOrVariable(object, name, &value)) {
        value = Ork1Atom::undefined();
        // A member that is missing in any spelling is passed over in silence. Both messages, the
        // missing member and the other case, appear only if the repeated lookup finds it.
        warnOfOtherCase(frame, [&](Ork1Atom* out) {
            const bool found = machine.getMemberOrVariable(object, name, out);
            if (found) warn(frame, Message::kMemberMissing, name);
            return found;
        });
    }
    frame.stack.push(value.plain());
    if (machine.debugging.reportsReads) debug_calls::memberRead(frame.player, object, name, value);
}

void SetMember(ActionFrame& frame) {
    Ork1Machine& machine = frame.machine;
    const Ork1Atom value = frame.stack.pop(), name = frame.popName();
    Ork1Atom owner = frame.stack.pop();
    // The rest is a chain in which the first taker wins: the wrapper hook, a clip property, the
    // hook for stored data, and last the object's own members.
    Ork1Object* object = machine.toObject(&owner);
    // A member without a name can't be stored, so the assignment is dropped.
    if (!name.isNonEmptyName()) return;
    if (!object) {
        if (frame.target && frame.lookupName.tag() == Ork1Atom::kName) {
            warn(frame, Message::kMemberOfNothing, frame.lookupName, name);
        }
        return;
    }
    if (machine.setMemberOfWrapper && object->isWrapper() && machine.setMemberOfWrapper(*object, name, value))
        return;
    if (Timeline* clip = object->getDisplayObject()) {
        if (const int32_t property = machine.clipPropertyIndexByName(name); property >= 0) {
            return machine.setClipMemberByName(clip, property, value);
        }
    }
    // Native functions are named only while the class library is being installed; a later
    // assignment leaves their names alone.
    if (value.isObject() && value.object()->ext->native) {
        if (frame.player.scriptRun.installingClassLibrary) nameNative(*value.object(), name);
    } else if (value.isObject() && value.object()->isFunction()) {
        auto& function = *static_cast<Ork1Function*>(value.object());
        // Functions of the library keep the name from the installation. Others take the name they
        // were stored under last.
        const bool keepsName = isLibraryCode(function.body) && !frame.player.scriptRun.installingClassLibrary;
        if (!keepsName) function.functionName = name;
        // A function stored on another script function also notes that one's name as its owner.
        if (object->isFunction() && !object->ext->native) function.ownerName = object->functionName;
    }
    // With the hook set, the object's own members are not written here; the hook takes over the
    // whole assignment.
    if (machine.onStoredMemberSet && object->kind == kSharedDataObject) {
        return machine.onStoredMemberSet(*object, name, value);
    }
    machine.prepareToStore(object);
    object->putMember(name, value);
}

namespace {

bool deleteFrom(ActionFrame& frame, Ork1Object* object, Ork1Atom name) {
    if (frame.machine.onStoredMemberDeleted && object->kind == kSharedDataObject) {
        frame.machine.onStoredMemberDeleted(*object, name);
        // Deletion through the hook counts as done, whether or not the member was there.
        return true;
    }
    return object->deleteMember(name);
}

}  // namespace

void Delete(ActionFrame& frame) {
    const Ork1Atom name = frame.popName();
    Ork1Atom owner = frame.stack.pop();
    Ork1Object* object = frame.machine.toObject(&owner);
    const int32_t version = getMovieVersion(frame.target ? frame.target->movie : frame.player.currentMovie);
    // If the owner is no object, movies before version 7 try the name as a variable path from the
    // target; later ones answer false.
    const bool deleted = object ? deleteFrom(frame, object, name)
                                : version < 7 && frame.machine.deleteVariableByPath(frame.target, name);
    frame.stack.push(Ork1Atom::boolean(deleted));
}

void Delete2(ActionFrame& frame) {
    const Ork1Atom name = frame.popName();
    frame.stack.push(Ork1Atom::boolean(frame.machine.deleteVariableByPath(frame.target, name)));
}

// --- Enumeration: an end mark, then the names, the last one on top

namespace {

// These names are pushed before the members of the clip and so lie beneath them. Children without
// a name are left out.
void pushChildNames(ActionFrame& frame, const Timeline& clip) {
    if (!clip.displayObject) return;
    for (DisplayObject* child = clip.displayObject->firstChild; child; child = child->nextSibling) {
        if (child->name.get().tag() == Ork1Atom::kName && !hasPassedOnName(*child))
            frame.stack.push(child->name);
    }
}

bool isEnumerated(const Ork1Property& record) {
    return !record.isEmpty() && !(record.attributes() & kDontEnumerate);
}

// The caller has pushed the end mark already, so returning early at any point leaves a list that
// ends properly.
void enumerate(ActionFrame& frame, Ork1Atom value) {
    Ork1Machine& machine = frame.machine;
    if (!value.isObject() && !value.isClip()) return;
    if (value.isClip()) {
        Timeline* clip = machine.clipOf(value);
        if (!clip || !clip->scriptObject || !machine.canAccessObject(clip->scriptObject, Access::kUse))
            return;
        pushChildNames(frame, *clip);
    }
    // Where case counts, the names of one object differ: those of the first are looked up there.
    const bool caseSensitive = machine.caseSensitive();
    Ork1Object* const first = machine.toObject(&value);
    auto* seen = gcNew<Ork1Hashtable<Ork1String>>(frame.player.gc, 0);
    auto isNew = [&](Ork1String* name) {
        // Names of the first object are not entered in the table when case counts, so those of its
        // prototypes are compared with its records directly. Without case they all go through the
        // table, the first object's too, since two of them may differ in case alone.
        const Ork1Property* const own =
            caseSensitive ? first->findRecordCaseSensitive(Ork1Atom::name(name)) : nullptr;
        // A member of the first object that is kept out of enumeration does not hide one of the
        // same name further along the chain.
        if ((own && isEnumerated(*own)) || seen->find(name, caseSensitive)) return false;
        return seen->put(name, name, caseSensitive);
    };
    uint32_t steps = 0;
    // If the table could not be allocated, no member names are pushed.
    for (Ork1Object* object = first; object && seen; object = object->getProto()) {
        // Prototypes may form a circle, so the walk is limited by a count of steps.
        if (steps++ > Ork1Object::kMaxChain) return machine.reportEndlessChain();
        // The first object that may not be used ends the walk; names pushed up to then remain.
        if (!machine.canAccessObject(object, Access::kUse)) return;
        const bool allDiffer = caseSensitive && object == first;
        object->nameElements();
        for (uint32_t i = 0; i < object->count; ++i) {
            const Ork1Property& record = object->records[i];
            if (!isEnumerated(record)) continue;
            Ork1String* name = record.name();
            if (allDiffer || isNew(name)) frame.stack.push(Ork1Atom::name(name));
        }
    }
}

}  // namespace

void Enumerate(ActionFrame& frame) {
    const Ork1Atom name = frame.popName();
    // The end mark goes in before the lookup, so it is there even if the variable is missing.
    frame.stack.push(Ork1Atom::undefined());
    Ork1Atom value;
    if (frame.machine.getVariable(frame.target, name, &value)) {
        enumerate(frame, value);
    } else if (!frame.player.scriptRun.settingUpGlobals) {
        warn(frame, Message::kNothingToEnumerate, name);
    }
}

void Enumerate2(ActionFrame& frame) {
    // Takes the value itself from the stack, where Enumerate takes a name and looks it up.
    const Ork1Atom value = frame.stack.pop();
    frame.stack.push(Ork1Atom::undefined());
    enumerate(frame, value);
}

// --- Literals

// The top of the stack becomes the first element or member.
void InitArray(ActionFrame& frame) {
    const int32_t count = frame.machine.toInt32(frame.stack.pop());
    if (count < 0) return frame.stack.push(Ork1Atom::undefined());
    // The count is limited by what the stack holds, so a huge one reserves no memory: with count 5
    // and 3 values, 3 elements are stored.
    const uint32_t there = std::min(uint32_t(count), frame.stack.count());
    Ork1Object* array = frame.machine.newArray(there);
    if (!array) return frame.stack.push(Ork1Atom::undefined());
    for (uint32_t i = 0; i < there; ++i) {
        array->putElement(int32_t(i), frame.stack.pop().plain());
    }
    // The length still follows the count: in the case of 5 and 3 it becomes 5.
    if (there < uint32_t(count)) array->setLength(count);
    frame.stack.push(Ork1Atom::rawObject(array));
}

void InitObject(ActionFrame& frame) {
    const int32_t count = frame.machine.toInt32(frame.stack.pop());
    if (count < 0) return frame.stack.push(Ork1Atom::undefined());
    // Each pair takes two values, and an odd one still makes a pair: with 5 on the stack (5 + 1) /
    // 2 = 3, where the last pair has a value but finds no name left.
    const uint32_t there = std::min(uint32_t(count), (frame.stack.count() + 1) / 2);
    Ork1Object* object = frame.machine.newPlainObject(there);
    if (!object) return frame.stack.push(Ork1Atom::undefined());
    for (uint32_t i = 0; i < there; ++i) {
        // The value lies above its name, so it has to be popped first.
        const Ork1Atom value = frame.stack.pop();
        object->putMember(frame.popName(), value.plain());
    }
    frame.stack.push(Ork1Atom::rawObject(object));
}

// --- Trace

void Trace(ActionFrame& frame) {
    trace(frame.machine, frame.stack.pop());
}

}  // namespace actions
