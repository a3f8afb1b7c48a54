// Values on their way to the debugger and back.
#include <cmath>

#include "debug/session/class_names.h"
#include "debug/session/evaluation.h"
#include "debug/vm2/player_debugger.h"
#include "display/display_object.h"
#include "foundation/numbers.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/number_text.h"
#include "memory/gc_object.h"
#include "memory/heap_walk.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "vm1/interp/action_frame.h"

using debugger::Notice;
using debugger::ValueType;

namespace {

// Values are tested in their plain form, and whatever matches none of the tests comes out as
// undefined. kNamespace and kTypeHeader are therefore never answered here.
ValueType typeOf(Ork1Atom value) {
    value = value.plain();
    if (value.isNumber()) return ValueType::kNumber;
    if (value.isText()) return ValueType::kText;
    if (value.isObject()) return ValueType::kObject;
    if (value.isClip()) return ValueType::kClip;
    if (value.isNull()) return ValueType::kNull;
    return value.type() == Ork1Atom::kBoolean ? ValueType::kBoolean : ValueType::kUndefined;
}

// A name that is not text gives the empty string, so callers can write the result without a test.
const char* textOfName(Ork1Atom name) {
    return name.isText() ? name.text()->utf8() : "";
}

}  // namespace

// --- Objects by their numbers. The debugger may send any number

int32_t DebuggerSession::idOf(const Ork1Object* object) const {
    if (!object) return debugger::kNoObject;
    SecurityContext* context = object->securityContext;
    // The global object of any context gets the one fixed number kGlobalObject. objectOf turns
    // that number back into the global object of the root's context.
    const bool isGlobal = context && context->domainRecord()->globalObject == object;
    return isGlobal ? debugger::kGlobalObject : int32_t(toWord(object));
}

// Turns a number from idOf back into its object. Null means that the number leads to no
// Ork1Object, or that the root has no context yet, so each caller has to test the result.
Ork1Object* DebuggerSession::objectOf(int32_t id) const {
    if (id == debugger::kGlobalObject) {
        SecurityContext* root = player_.securityContextOfRoot();
        return root ? static_cast<Ork1Object*>(root->domainRecord()->globalObject.get()) : nullptr;
    }
    // The number is looked up in the heap and not simply used as a pointer. The cast then gives
    // null for a managed object of another class.
    return dynamic_cast<Ork1Object*>(heap_walk::objectAt(*player_.gc, uint32_t(id)));
}

// A clip is known by the number of its script object. Plain values, and clips that the machine
// can't resolve to a timeline, give kNoObject.
int32_t DebuggerSession::idOfValue(Ork1Atom value) const {
    value = value.plain();
    if (value.isObject()) return idOf(value.object());
    const Timeline* clip = value.isClip() ? machine().clipOf(value) : nullptr;
    return clip ? idOf(clip->scriptObject) : debugger::kNoObject;
}

// --- Encoding

std::string DebuggerSession::textOf(Ork1Atom value) const {
    // Objects and clips become their numbers in decimal and are not passed to toString: one with
    // the number 4660 gives "4660".
    if (value.isObject() || value.isClip()) return std::to_string(idOfValue(value));
    Ork1String* text = machine().toString(value.plain());
    return text ? text->utf8() : "";
}

// Writes parent, name, type and flags, then a part whose shape depends on the type. The reader has
// to go by the type to know how much follows, so the order and widths of the writes must stay as
// they are.
void DebuggerSession::writeMember(ByteWriter& out, int32_t parent, const char* name, uint32_t flags,
                                  Ork1Atom value) {
    out.writeInt32(parent);
    out.writeCString(name);
    out.writeU16(uint16_t(typeOf(value)));
    out.writeU32(flags);
    switch (typeOf(value)) {
        case ValueType::kBoolean:
            return out.writeU8(value.isTrue());
        case ValueType::kNumber:
        case ValueType::kText:
            // Numbers travel as text here, 1.5 as "1.5", while reportVariable sends them as binary
            // doubles.
            return out.writeCString(textOf(value).c_str());
        case ValueType::kNull:
        case ValueType::kUndefined:
        case ValueType::kNamespace:
        case ValueType::kTypeHeader:
            return;
        case ValueType::kObject:
        case ValueType::kClip:
            break;
    }
    const int32_t id = idOfValue(value);
    out.writeInt32(id);
    Ork1Object* object = objectOf(id);
    // For a value whose number leads to no object the record ends after that number, without kind,
    // function mark or class name.
    if (!object) return;
    out.writeU32(object->kind);
    // The function mark is 1 only for a value that is itself an object; a clip gets 0.
    out.writeU16(value.isObject() && object->isFunction());
    out.writeU16(0);
    out.writeCString(classNameOf(*object).c_str());
}

// With a holder the getter is asked; without one it is shown itself.
void DebuggerSession::writeProperty(ByteWriter& out, const Ork1Property& property, Ork1Object* holder,
                                    int32_t parent) {
    const Ork1Atom name = property.nameAtom();
    // Copied before the getter below gets to run, so that the name to be written doesn't depend on
    // what the script does.
    const std::string text = textOfName(name);
    uint32_t flags = property.attributes();
    Ork1Atom value = property.value;
    // Without a holder no hooks are looked up, and the stored value goes out with the property's
    // own attributes.
    const Ork1PropertyHooks* hooks = holder ? holder->findHooks(name) : nullptr;
    const Ork1Atom getter = hooks ? hooks->getter.get() : Ork1Atom(),
                   setter = hooks ? hooks->setter.get() : Ork1Atom();
    // When the getter answers, the member is sent as an ordinary value, without kHasGetter. When
    // it can't be read, control falls through and the accessor itself is shown.
    if (getter.isObject() && machine().getMemberOrVariable(holder, name, &value))
        return writeMember(out, parent, text.c_str(), flags, value);
    if (getter.isObject() || setter.isObject()) {
        flags |=
            (getter.isObject() ? debugger::kHasGetter : 0) | (setter.isObject() ? debugger::kHasSetter : 0);
        // With both hooks the flags name both, but the value is the getter; the setter is shown
        // only when it stands alone.
        value = getter.isObject() ? getter : setter;
    }
    writeMember(out, parent, text.c_str(), flags, value);
}

// --- Reports of what has changed

void DebuggerSession::reportVariable(int32_t id, const char* name, Ork1Atom value, uint32_t flags) {
    // While squelched, nothing but $version gets through.
    if (!isAttached() || (squelch_ && !equalsNoCase(name, "$version"))) return;
    if ((flags & kDontEnumerate) && !options_.enumerateOverride) return;
    const ValueType type = typeOf(value);
    const bool isText = type == ValueType::kText;
    // Text and object number are worked out before the writer is opened, which leaves only plain
    // writes while the notice is being built.
    const std::string text = isText ? textOf(value) : "";
    const int32_t object = std::max(idOfValue(value), debugger::kGlobalObject);
    Writer out(*this, isText ? Notice::kTextVariable : Notice::kVariable);
    out->writeInt32(id);
    out->writeCString(name);
    out->writeU16(uint16_t(type));
    out->writeU32(flags);
    // Null and undefined end after the flags, as their type says everything.
    if (type == ValueType::kNumber) out->writeF64(value.number());
    if (type == ValueType::kBoolean) out->writeU8(value.isTrue());
    if (type == ValueType::kObject || type == ValueType::kClip)
        out->writeInt32(object == debugger::kNoObject ? 0 : object);
    if (isText) out->writeCString(text.c_str());
}

void DebuggerSession::reportMember(Ork1Object& object, Ork1Atom name, Ork1Atom value, uint16_t attributes) {
    if (player_.scriptRun.installingClassLibrary) return;
    // The watch is checked before the report, so it also works for members that reportVariable
    // holds back, such as those with kDontEnumerate.
    checkWatch(&object, name, value, debugger::kWrites);
    reportVariable(idOf(&object), textOfName(name), value, attributes);
}

void DebuggerSession::reportMembers(Ork1Object& object) {
    const int32_t id = idOf(&object);
    object.nameElements();
    for (uint32_t i = 0; i < object.count; ++i) {
        const Ork1Property& record = object.records[i];
        // Records may have gaps, so count is the range to walk and not the number of members.
        if (record.isEmpty()) continue;
        const uint16_t attributes = record.attributes();
        const Ork1Atom name = record.nameAtom(), value = object.records[i].value;
        reportVariable(id, textOfName(name), value, attributes);
    }
}

// What getters answer. They may make objects with getters, which are not reported in turn.
void DebuggerSession::reportAccessors(Ork1Object& object) {
    // Getters are not run while another evaluation or report is under way, nor while the class
    // library is being installed.
    if (!isAttached() || squelch_ || reporting_ || isEvaluating() || player_.scriptRun.installingClassLibrary)
        return;
    const auto hasAccessors = [](const Ork1Object* at) { return at->flags & Ork1Object::kHasAccessors; };
    uint32_t steps = 0;
    // Looks along the prototype chain for accessors first, so that an object without them costs no
    // evaluation. The step limit ends the walk even if the chain runs in a circle.
    const Ork1Object* found = &object;
    while (found && !hasAccessors(found) && ++steps < Ork1Object::kMaxChain) found = found->protoObject;
    if (!found || !hasAccessors(found)) return;

    reporting_ = true;
    // Lives to the end of the method and so covers each getter called below.
    Evaluation evaluation(*this);
    steps = 0;
    for (Ork1Object* at = &object; at && ++steps < Ork1Object::kMaxChain; at = at->protoObject) {
        // The count is read anew each round because a getter may add or remove members. An abort
        // of the scripts ends the calls on this object and on the rest of the chain.
        for (uint32_t i = 0; i < at->count && !player_.scriptRun.abortScripts; ++i) {
            const Ork1Property& record = at->records[i];
            const uint16_t attributes = record.attributes();
            // One that is newer than the movie stays what it is.
            const bool isHidden = attributes & attributesHiddenFromCode(machine().version());
            if (record.isEmpty() || !(attributes & kHasHooks) || isHidden) continue;
            // Name and attributes are copied out of the record, which is not touched again once
            // the getter has run and perhaps changed the table.
            const Ork1Atom name = record.nameAtom();
            const Ork1PropertyHooks* hooks = at->findHooks(name);
            const Ork1Atom getter = hooks ? hooks->getter.get() : Ork1Atom();
            if (!getter.isObject()) continue;
            // The getter may sit on a prototype, but it runs with the original object as its
            // receiver, and its answer is reported as a member of that object.
            const Ork1Atom value = machine().callObject(getter.object(), &object, nullptr, 0);
            reportVariable(idOf(&object), textOfName(name), value, attributes);
        }
    }
    reporting_ = false;
}

void DebuggerSession::memberDeleted(Ork1Object& object, Ork1Atom name) {
    // Attributes play no part here: the deletion of a member that reportVariable would hold back
    // is announced too.
    if (squelch_ || player_.scriptRun.installingClassLibrary) return;
    const std::string text = textOfName(name);
    Writer out(*this, Notice::kVariableGone);
    out->writeInt32(idOf(&object));
    out->writeCString(text.c_str());
}

// --- Values that the debugger sets

Ork1Atom DebuggerSession::typedValue(const char* text, const char* type) const {
    // Type names are compared without regard to case. One that is not known gives a default atom
    // and no error.
    if (equalsNoCase(type, "string")) return machine().text(text);
    // Only "true", in any case, is true; "1" and "yes" give false.
    if (equalsNoCase(type, "boolean")) return Ork1Atom::boolean(equalsNoCase(text, "true"));
    if (equalsNoCase(type, "null")) return Ork1Atom::null();
    if (!equalsNoCase(type, "number")) return {};
    // Starts as NaN, which remains the answer if the parser stores nothing. The two infinities are
    // compared by name before the parser is asked.
    double number = makeNaN();
    if (equalsNoCase(text, "Infinity")) {
        number = makeInfinity();
    } else if (equalsNoCase(text, "-Infinity")) {
        number = -makeInfinity();
    } else {
        parseNumberString(text, &number, true);
    }
    return machine().number(number);
}

void DebuggerSession::setVariable(int32_t id, const char* name, const char* value, const char* type) {
    // Code of the second machine that is stopped takes the assignment over completely, and the
    // number is then its own to interpret.
    if (ork2::PlayerDebugger* code = stoppedCode())
        return code->setVariable(uint32_t(id), name, {value, type});
    // Its setters run in any case; whether they may be stopped is the user's choice.
    std::optional<Evaluation> evaluation;
    // With no script running the evaluation is set up whatever the option says. It lasts to the
    // end of the method, so its limit covers setters reached through putMember and through
    // setVariable.
    if (options_.invokeSetters || !player_.scriptRun.scriptDepth)
        evaluation.emplace(*this, Evaluation::kSetterLimit);
    const Ork1Atom atom = typedValue(value, type);
    if (id) {
        // A number that leads to no object is ignored without an answer.
        if (Ork1Object* object = objectOf(id)) object->putMember(machine().makeName(name), atom);
    } else if (Ork1Atom* place = findRegister(name)) {
        *place = atom;
        // Storing into the register directly passes no code that reports, so the new value is
        // announced here, under number 0.
        reportVariable(0, name, atom, 0);
    } else {
        ExactRights rights(player_, player_.securityContextOfRoot());
        const ActionFrame* frame = machine().runningFrame;
        // Inside a script the name is resolved from the clip that the running frame targets,
        // otherwise from the root movie.
        Timeline* clip = player_.scriptRun.scriptDepth && frame ? frame->target : player_.rootMovie.get();
        machine().setVariable(clip, machine().makeName(name), atom);
    }
}
