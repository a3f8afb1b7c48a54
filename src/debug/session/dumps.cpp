// What a debugger asks to see as a whole: an object, the variables of a call, the constants of the code.
#include <array>

#include "debug/session/evaluation.h"
#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "vm1/clip_properties.h"
#include "vm1/interp/action_frame.h"

using debugger::Notice;

// --- Registers, and the names that the function's parameters or the debug information give them

struct DebuggerSession::Registers {
    // The value points at the live register, not at a copy, so a write through it changes the
    // running function, and it must not be kept beyond the call.
    struct Named {
        std::string name;
        Ork1Atom* value;
        bool isParameter;
    };
    std::vector<Named> named;
};

// Parameters are added first and the debug information's names second; a register keeps the first
// name it gets, so a parameter's name wins and no register is listed twice. Registers without a
// name are left out.
DebuggerSession::Registers DebuggerSession::registersOf(const Ork1ActionContext* context) const {
    Registers found;
    const Ork1Function* function = functionOf(context);
    const ActionFrame* frame = machine().runningFrame;
    while (frame && frame->context != context) frame = frame->outer;
    const bool hasOwn = context && context->registerCount;
    // A context that has registers of its own uses those; otherwise they come from the action
    // frame that belongs to the context, or there are none.
    Ork1Atom* const first = hasOwn ? context->registers : frame ? frame->registers : nullptr;
    const uint32_t count = hasOwn ? context->registerCount : frame ? frame->registerCount : 0;
    if (!first || !count) return found;

    std::array<bool, 256> isTaken{};
    auto add = [&](uint32_t number, const std::string& name, bool isParameter) {
        if (number >= count || std::exchange(isTaken[number], true)) return;
        found.named.push_back({name, &first[number], isParameter});
    };
    for (const Ork1Function::Parameter& parameter :
         function ? std::span(function->parameters, function->parameterCount)
                  : std::span<Ork1Function::Parameter>()) {
        if (parameter.registerNumber) add(parameter.registerNumber, parameter.name.text()->utf8(), true);
    }
    const uint8_t* const code = function ? function->body : nullptr;
    for (const MovieDebugData* data : movies_) {
        if (!data || !code || !data->movie.containsAddress(code)) continue;
        // The key is the offset of the function's body from the start of the movie's bytes, which
        // has a meaning only in the movie that contains the address.
        const auto* names = data->registersAt(uint32_t(code - data->movie.bytes->data()));
        if (!names) continue;
        for (const auto& [number, name] : names->names) add(number, name, false);
    }
    return found;
}

Ork1Atom* DebuggerSession::findRegister(const char* name) const {
    if (!player_.scriptRun.scriptDepth) return nullptr;
    for (const Registers::Named& entry : registersOf(player_.displayList.actions.currentContext).named) {
        if (entry.name == name) return entry.value;
    }
    return nullptr;
}

// --- Objects and variables

bool DebuggerSession::findTarget(int32_t id, const char* name, uint32_t flags, Ork1Atom* target) {
    const Ork1Atom atom = machine().makeName(name);
    // Id 0 stands for a bare name: a register of the running function wins over a variable, which
    // is looked up from the frame's target, or from the root movie when there is no frame.
    if (!id) {
        if (const Ork1Atom* place = findRegister(name)) return *target = *place, true;
        ExactRights rights(
            player_, stoppedIn_ ? stoppedIn_->movie.securityContext.get() : player_.securityContextOfRoot());
        const ActionFrame* frame = player_.scriptRun.scriptDepth ? machine().runningFrame : nullptr;
        return machine().getVariable(frame ? frame->target : player_.rootMovie.get(), atom, target);
    }
    Ork1Object* object = objectOf(id);
    if (!object) return false;
    if (!*name) return *target = Ork1Atom::rawObject(object), true;
    // If getters are not asked for, or this lookup fails, the value stored in the object's own
    // record is used.
    if ((flags & debugger::kByGetters) && machine().getMemberOrVariable(object, atom, target)) return true;
    const Ork1Property* record = object->findProperty(atom);
    if (record) *target = record->value;
    return record;
}

void DebuggerSession::writeMembers(ByteWriter& out, Ork1Object& object, uint32_t flags, int32_t parent) {
    object.nameElements();
    // The count and the record are read anew in each round, since a getter called while a member
    // is written can change the object.
    for (uint32_t i = 0; i < object.count; ++i) {
        const Ork1Property& record = object.records[i];
        // Decided for each member: once a getter has used up the time, the rest are still listed,
        // but their getters are not asked.
        const bool asksGetters =
            (flags & debugger::kByGetters) && !player_.scriptRun.abortScripts;  // there is still time
        if (!record.isEmpty()) writeProperty(out, record, asksGetters ? &object : nullptr, parent);
    }
}

// What a clip shows besides its members: the clips in it, its properties and its surroundings.
void DebuggerSession::writeClipProperties(ByteWriter& out, Timeline& clip, int32_t parent) {
    const DisplayObject* object = clip.displayObject;
    if (!object) return;
    auto write = [&](const char* name, Ork1Atom value) { writeMember(out, parent, name, 0, value); };
    auto isClip = [](const DisplayObject* o) { return o && o->timeline && o->timeline->scriptObject; };
    for (const DisplayObject* child = object->firstChild; child; child = child->nextSibling) {
        if (isClip(child) && child->name.get().isText())
            write(child->name.get().text()->utf8(), machine().objectAtom(child->timeline->scriptObject));
    }
    for (uint32_t property = 0; property < kClipPropertyCount; ++property) {
        Ork1Atom value;
        if (machine().getClipProperty(&clip, property, &value)) write(clipPropertyName(property), value);
    }
    if (isClip(object->parent))
        write("_parent", machine().objectAtom(object->parent->timeline->scriptObject));
}

void DebuggerSession::sendDump(int32_t id, const char* name, uint32_t flags) {
    // The body is gathered aside rather than with a Writer, because getters may run here and no
    // script may run while a Writer is open.
    ByteWriter out;
    Ork1Atom target;
    const Evaluation evaluation(*this);
    if (findTarget(id, name, flags, &target)) {
        writeMember(out, id, name, 0, target);
        Ork1Object* object = flags & debugger::kWithMembers ? objectOf(idOfValue(target)) : nullptr;
        // The members go out under the id that was asked about, even when a name led to another
        // object.
        if (object) writeMembers(out, *object, flags, id);
        if (Timeline* clip = object ? object->getDisplayObject() : nullptr)
            writeClipProperties(out, *clip, id);
    }
    // Sent even when nothing was found; the empty body is then the answer.
    send(Notice::kMembers, out.bytes());
}

// --- Calls

void DebuggerSession::sendFrameDump(uint32_t index) {
    ByteWriter out;
    const Evaluation evaluation(*this);
    const Ork1ActionContext* context = player_.displayList.actions.currentContext;
    // Index 0 is the current context and 2 the one two before it; an index past the outermost one
    // ends with null.
    for (uint32_t steps = index; context && steps; --steps) context = context->previous;
    if (context) {
        writeFrame(out, index, *context);
    } else {
        out.writeInt32(debugger::kNoObject);
    }
    send(Notice::kLocals, out.bytes());
}

// The registers that hold no parameter, how many arguments there are, the local variables, the parameters.
void DebuggerSession::writeFrame(ByteWriter& out, uint32_t index, const Ork1ActionContext& context) {
    // A call without an activation object gets a new one, so that its registers and arguments
    // still have a parent id to be listed under.
    Ork1Object* const activation = context.activation ? context.activation.get() : machine().newObject();
    if (!activation) return out.writeInt32(debugger::kNoObject);
    const int32_t id = idOf(activation);
    out.writeU32(index);
    out.writeU32(0);
    writeMember(out, id, "frame", 0, Ork1Atom::rawObject(activation));

    const Registers registers = registersOf(&context);
    auto writeRegisters = [&](bool parameters) {
        for (const Registers::Named& entry : registers.named) {
            if (entry.isParameter == parameters) writeMember(out, id, entry.name.c_str(), 0, *entry.value);
        }
    };
    const Ork1Function* function = functionOf(&context);
    // The larger number counts: three declared and one passed give 3, one declared and four passed
    // give 4. Without a script function it is 0.
    const uint32_t count = function ? std::max(function->parameterCount, context.argumentCount) : 0;
    writeRegisters(false);
    writeMember(out, id, "$arguments", 0, machine().integer(count));
    for (uint32_t i = 0; i < activation->count; ++i) {
        const Ork1Property& record = activation->records[i];
        const bool isShown = !record.isEmpty() && record.nameAtom() != machine().names.arguments.get();
        if (isShown) writeProperty(out, record, nullptr, id);
    }
    writeRegisters(true);
}

void DebuggerSession::sendConstantPool(uint32_t index) {
    ByteWriter out;
    const Ork1ActionContext* context = player_.displayList.actions.currentContext;
    // An unknown movie index, no current context or a context without a pool all give a count of
    // 0, and the reply is still sent.
    Ork1ConstantPool* pool = dataAt(index) && context ? context->constantPool.get() : nullptr;
    const uint32_t count = pool ? pool->count : 0;
    out.writeU16(uint16_t(index));
    out.writeU32(count);
    // The position in the pool takes the place of the parent id: entry 5 goes out with id 5 and
    // the name cp.
    for (uint32_t i = 0; i < count; ++i) writeMember(out, int32_t(i), "cp", 0, pool->atoms()[i]);
    send(Notice::kConstantPool, out.bytes());
}
