// What a debugger asks while the scripts are stopped.
#include "api/integration/enter.h"
#include "debug/session/debugger_session.h"
#include "debug/vm2/evaluation.h"
#include "debug/vm2/members.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/number_text.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {

// --- Values

Atom PlayerDebugger::knownObject(uint32_t id) const {
    // The id is the word of an atom itself, turned back into one here. Only an atom that stands in
    // the table of what was sent is given out; with no table, or for a foreign id, the answer is
    // undefined.
    const Atom atom = Atom::fromWord(id);
    return known_ && atom.isPointer() && known_->contains(atom) ? atom : Atom::undefined();
}

void PlayerDebugger::remember(Atom value) {
    // Key and value are the same atom, so the table serves as a set. Without a table nothing is
    // noted.
    if (known_) known_->add(value, value);
}

Atom PlayerDebugger::parseValue(TypedText value) {
    // An object comes as a decimal id. It is read in 64 bits and then cut to 32, so "-8" and
    // "4294967288" name the same atom.
    if (equalsNoCase(value.type, "object"))
        return knownObject(uint32_t(std::strtoll(value.text, nullptr, 10)));
    // The session yields a value of the first machine, which is rebuilt here as one of the second.
    // What is neither text, number, null nor boolean becomes undefined.
    const Ork1Atom typed = session().typedValue(value.text, value.type);
    if (typed.isText()) return core_.newString(std::string_view(value.text))->atom();
    if (typed.isNumber()) return core_.doubleToAtom(typed.number());
    if (typed.isNull()) return Atom::null();
    return typed.type() == Ork1Atom::kBoolean ? Atom::fromBool(typed.isTrue()) : Atom::undefined();
}

const Toplevel& PlayerDebugger::toplevelOf(Atom value) const {
    // Values that are no objects carry no toplevel of their own and get that of the running code.
    return value.isObject() ? value.object()->toplevel() : *runningToplevel(core_);
}

// --- Names

PlayerDebugger::Owner PlayerDebugger::findMember(Atom object, const char* name) {
    // The walk that lists members for the debugger is run with a visitor that only looks for the
    // name. When nothing matches, the object and the parsed name are still returned, so that a
    // caller may try them all the same.
    MemberNameMatcher matcher(name);
    listMembers(matcher, object, 0);
    if (matcher.owner().isUndefined()) return {object, parseName(name), false};
    return {matcher.owner(), parseName(matcher.matchedName().c_str()), true};
}

// As the running code would find it, or else wherever somebody who reads the code may think that it is.
PlayerDebugger::Owner PlayerDebugger::lookupName(const DebuggerFrame& frame, const char* name) {
    // Three attempts, the first success wins: the scope search of the frame's environment, then
    // the members of `this`, then those of each scope in turn.
    const Multiname parsed = parseName(name);
    size_t own = 0;
    const std::vector<Atom> scopes = frame.scopes(&own);
    // Takes the first `own` scopes in reverse: with own = 2, the scopes A, B, C, D give B, A.
    const std::vector<Atom> inner(scopes.rend() - ptrdiff_t(own), scopes.rend());
    const Result found =
        evaluate(getterTimeLimit, [&] { return frame.env().findproperty({.values = inner}, parsed, true); });
    // A result with flags counts as no find, like null and undefined, and the search goes on by
    // member lists.
    if (!found.flags && !found.value.isNullOrUndefined()) return {found.value, parsed, true};
    if (const Owner member = findMember(frame.thisObject(), name); member.isFound) return member;
    for (const Atom scope : scopes) {
        if (const Owner member = findMember(scope, name); member.isFound) return member;
    }
    return {};
}

int32_t PlayerDebugger::findRegister(const DebuggerFrame& frame, const char* name) const {
    const MethodInfo& method = *frame.env().method;
    const KobDebugInfo* code = codeOf(method);
    const auto names = code ? code->registerNames(&method) : std::span<const String* const>();
    // Register 0 is passed over, since parameters begin at 1. The two lengths may differ, so the
    // shorter one bounds the loop; without debug information there are no names, and the answer is
    // -1.
    for (size_t i = 1; i < std::min(names.size(), frame.registers().size()); ++i) {
        if (names[i] && names[i]->toUTF8() == name) return int32_t(i);
    }
    return -1;
}

Atom PlayerDebugger::readFrom(const Owner& owner) {
    // Reading a property may run a getter, so callers wrap this in evaluate().
    const Toplevel& top = toplevelOf(owner.object);
    return top.getproperty(owner.object, owner.name, top.toVTable(owner.object));
}

// --- A call

// Its locals, its arguments and its scopes.
void PlayerDebugger::writeFrame(ByteWriter& out, uint32_t index) {
    const std::vector<DebuggerFrame> all = frames();
    // While scripts run there are no frames, so each index ends here and only kNoObject is
    // written.
    if (index >= all.size()) return out.writeInt32(debugger::kNoObject);
    const DebuggerFrame& frame = all[index];
    const MethodInfo& method = *frame.env().method;
    // The frame has no object of its own; its number, as an interned atom, is the parent id under
    // which its variables are written.
    const Atom id = core_.internUint(index)->atom();
    out.writeU32(index);
    out.writeU32(0);
    writeRecord(out, id.word(), "frame", 0, id);  // itself, beside which a variable may have that name
    MemberWriter writer(*this, out, id.word(), true);
    if (const Atom self = frame.thisObject(); !self.isUndefined()) writer.value(id, "this", 0, self);

    const KobDebugInfo* code = codeOf(method);
    const auto names = code ? code->registerNames(&method) : std::span<const String* const>();
    const std::span<Value> registers = frame.registers();
    // With two parameters, registers 1 and 2 hold them and the locals begin at 3. If only two
    // names are known, `end` is 2: no local is written, and of the parameters only register 1.
    const size_t firstLocal = size_t(method.paramCount) + 1, end = std::min(names.size(), registers.size());
    auto writeRegisters = [&](size_t from, size_t to) {
        for (size_t i = from; i < to; ++i) {
            if (names[i]) writer.value(id, names[i]->toUTF8(), 0, registers[i].toAtom(core_));
        }
    };
    // Locals go before "$arguments", parameters between it and "$scopechain", scopes last. These
    // two entries part the groups, so the order must stay.
    writeRegisters(firstLocal, end);
    writer.value(id, "$arguments", 0, core_.intToAtom(registers.empty() ? 0 : method.paramCount));
    writeRegisters(1, std::min(firstLocal, end));

    writer.value(id, "$scopechain", 0, Atom::fromSmallInt(0));
    size_t own = 0;
    const std::vector<Atom> scopes = frame.scopes(&own);
    for (size_t i = 0; i < scopes.size(); ++i) {
        // A scope that is no object is left out, but the others keep their positions as names: if
        // the second is null, "0" is followed by "2".
        if (!scopes[i].isObject()) continue;
        const bool isClass = i >= own && core_.istype(scopes[i], core_.traits.classType);
        writer.value(id, std::to_string(i), isClass ? MemberVisitor::kOuterClass : MemberVisitor::kPlain,
                     scopes[i]);
    }
}

// --- Members

void PlayerDebugger::writeMember(ByteWriter& out, uint32_t id, const char* name, uint32_t flags) {
    const std::vector<DebuggerFrame> all = frames();
    if (all.empty()) return;
    const Atom object = knownObject(id);
    // Stays undefined when no branch below applies, as for an id that was never sent; the record
    // is written even so.
    Result found{Atom::undefined(), 0};
    if (object.isNamespace()) {
        const Namespace& ns = *object.ns();
        if (!*name) found.value = object;
        if (!std::strcmp(name, "uri")) found.value = Atom::fromString(ns.uri());
        if (!std::strcmp(name, "prefix")) found.value = ns.prefix();
    } else if (!id) {
        // Id 0 stands for a bare name in the innermost frame. `this` goes before a register of
        // that name, and registers before the scopes; only the last of these needs evaluate().
        const int32_t number = findRegister(all[0], name);
        if (equalsNoCase(name, "this")) {
            found.value = all[0].thisObject();
        } else if (number >= 0) {
            found.value = all[0].registers()[size_t(number)].toAtom(core_);
        } else if (const Owner owner = lookupName(all[0], name); owner.isFound) {
            found = evaluate(getterTimeLimit, [&] { return readFrom(owner); });
        }
    } else if (object.isObject() && !*name) {
        // An empty name asks for the object itself.
        found.value = object;
    } else if (object.isObject() && (flags & debugger::kByGetters)) {
        // Reached only with kByGetters, because the read may run script; otherwise the value is
        // written as undefined. Whether the member was found is not asked, so the property is
        // tried by its parsed name in any case.
        const Owner owner = findMember(object, name);
        found = evaluate(getterTimeLimit, [&] { return readFrom(owner); });
    }
    writeRecord(out, id, name, found.flags, found.value);
    // A result with flags gets its record but no members.
    if (!(flags & debugger::kWithMembers) || found.flags) return;
    MemberWriter writer(*this, out, id, !(flags & debugger::kWithoutMethods));
    if (found.value.isNamespace()) {
        writer.value(found.value, "uri", 0, Atom::fromString(found.value.ns()->uri()));
        writer.value(found.value, "prefix", 0, found.value.ns()->prefix());
    }
    listMembers(writer, found.value, flags);
}

void PlayerDebugger::setVariable(uint32_t id, const char* name, TypedText text) {
    const std::vector<DebuggerFrame> all = frames();
    const Atom object = knownObject(id), value = parseValue(text);
    // The text "undefined" is not stored in a register or under a bare name; a member of a known
    // object does receive it.
    const bool isNothing = value.isString() && value.string()->equalsLatin1("undefined");
    // Stays -1 for a member of an object or when no frame exists, so the first frame is touched
    // only if there is one.
    const int32_t number = id || all.empty() ? -1 : findRegister(all[0], name);
    if (number >= 0 && !isNothing) {
        evaluate(setterTimeLimit,
                 [&] { return Atom::fromBool(all[0].setRegister(uint32_t(number), value)); });
    } else if (object.isObject() || (!id && !all.empty() && !isNothing)) {
        const Owner owner = id ? findMember(object, name) : lookupName(all[0], name);
        // On a known object the property is set even if no member was found, while a bare name
        // must already exist somewhere.
        if (id || owner.isFound) {
            evaluate(setterTimeLimit, [&] {
                const Toplevel& top = toplevelOf(owner.object);
                top.setproperty(owner.object, owner.name, value, top.toVTable(owner.object));
                return Atom::undefined();
            });
        }
    }
    // Sent on each path, with the value as it was typed and not as read back.
    session().reportVariable(int32_t(id), name, session().typedValue(text.text, text.type), 0);
}

// --- Running code

void PlayerDebugger::callFunction(ByteWriter& out, uint32_t frame, TypedText target, const char* name,
                                  std::span<const TypedText> arguments, bool constructs) {
    const std::vector<DebuggerFrame> all = frames();
    const Atom object = parseValue(target);
    Owner owner;
    // An object is searched for the member itself. For other targets the name is looked up in the
    // given frame.
    if (object.isObject()) {
        owner = findMember(object, name);
    } else if (frame < all.size()) {
        owner = lookupName(all[frame], name);
    }
    // If the search finds nothing, the call is still tried on the target itself; a string or
    // number can be the receiver this way.
    if (!owner.isFound) owner = {object, parseName(name), false};
    Result result{Atom::undefined(), 0};
    if (!all.empty()) {
        // A call gets the time limit of ordinary scripts, not the shorter one meant for getters.
        result = evaluate(core_.player.scriptRun.scriptTimeout, [&] {
            // Slot 0 is the receiver and the arguments follow, so two arguments need three atoms,
            // while argc stays 2.
            auto* argv = static_cast<Atom*>(core_.allocRecord((arguments.size() + 1) * sizeof(Atom)));
            argv[0] = owner.object;
            for (size_t i = 0; i < arguments.size(); ++i) argv[i + 1] = parseValue(arguments[i]);
            const Toplevel& top = toplevelOf(owner.object);
            const auto argc = int32_t(arguments.size());
            VTable* table = top.toVTable(owner.object);
            return constructs ? top.constructprop(owner.name, argc, argv, table)
                              : top.callproperty(owner.object, owner.name, argc, argv, table);
        });
    }
    writeRecord(out, object.word(), name, result.flags, result.value);
}

void PlayerDebugger::evaluateOperator(ByteWriter& out, uint8_t selector, TypedText left, TypedText right) {
    // The order gives the selector numbers the debugger sends: 0 for kIs up to 3 for kAs. Changing
    // it changes the protocol; other numbers yield undefined.
    enum Operator : uint8_t { kIs, kInstanceOf, kIn, kAs };
    const std::vector<DebuggerFrame> all = frames();
    Result result{Atom::undefined(), 0};
    if (!all.empty()) {
        result = evaluate(getterTimeLimit, [&] {
            const MethodEnv& env = all[0].env();
            // The operands are parsed within evaluate(), like the arguments of a call.
            const Atom a = parseValue(left), b = parseValue(right);
            switch (selector) {
                case kIs:
                    return Atom::fromBool(core_.istype(a, env.toClassITraits(b)));
                case kInstanceOf:
                    return Atom::fromBool(env.toplevel().instanceof (a, b));
                case kIn:
                    return Atom::fromBool(env.in(a, b));
                case kAs:
                    // Yields the left operand itself, not a converted copy, or null if the type
                    // does not fit.
                    return core_.istype(a, env.toClassITraits(b)) ? a : Atom::null();
                default:
                    return Atom::undefined();
            }
        });
    }
    // The result belongs to no object, hence parent 0 and an empty name.
    writeRecord(out, 0, "", result.flags, result.value);
}

}  // namespace ork2
