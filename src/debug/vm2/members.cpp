/*
 * Lists the members of a value for the debugger and writes them as records. listMembers() goes
 * through the children of XML, the bindings of the types, the enumerated properties, the
 * prototypes and the classes in the scope chain, and hands each member to a MemberVisitor.
 * MemberWriter writes the first member of each name, so the order of the listing decides what
 * hides what; MemberNameMatcher looks for one name. Namespaces and objects are remembered as they
 * are written, which lets parseName() find a namespace again by its number.
 */
#include "debug/vm2/members.h"

#include "debug/session/protocol.h"
#include "debug/vm2/evaluation.h"
#include "foundation/strings/byte_text.h"
#include "vm2/core/own_box.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/toplevel.h"

using debugger::ValueType;

namespace ork2 {

// --- Records

namespace {

ValueType typeOf(Atom value) {
    if (value.isNumber()) return ValueType::kNumber;
    if (value.isBoolean()) return ValueType::kBoolean;
    if (value.isNull()) return ValueType::kNull;
    if (value.isString()) return ValueType::kText;
    if (value.isObject()) return ValueType::kObject;
    return value.isNamespace() ? ValueType::kNamespace : ValueType::kUndefined;
}

// Type headers begin like members do, with the type's name in place of the member's. Names go out
// as C strings, so one that contains a zero byte ends there.
void writeHead(ByteWriter& out, uint32_t parent, const std::string& name, ValueType type, uint32_t flags) {
    out.writeU32(parent);
    out.writeCString(name.c_str());
    out.writeU16(uint16_t(type));
    out.writeU32(flags);
}

void writeReference(ByteWriter& out, uint32_t id, bool isFunction, const std::string& text) {
    out.writeU32(id);
    out.writeU32(0);
    out.writeU16(isFunction);
    out.writeU16(0);
    out.writeCString(text.c_str());
}

}  // namespace

void PlayerDebugger::writeRecord(ByteWriter& out, uint32_t parent, const std::string& name, uint32_t flags,
                                 Atom value) {
    const ValueType type = typeOf(value);
    writeHead(out, parent, name, type, flags);
    // Null and undefined have nothing after the head, as the type says it all. Numbers travel as
    // text.
    if (type == ValueType::kBoolean) out.writeU8(value.boolValue());
    if (type == ValueType::kNumber || type == ValueType::kText)
        out.writeCString(core_.string(value)->toUTF8().c_str());
    if (type == ValueType::kNamespace) {
        // The id sent is the atom's word. It has to be remembered, since knownObject() is what
        // turns such a word back into a value.
        remember(value);
        writeReference(out, value.word(), false, "Namespace@" + core_.toHexString(value.word())->toUTF8());
    }
    if (type != ValueType::kObject) return;
    remember(value);
    const ScriptObject* object = value.object();
    String* const text = isFunction(value)    ? object->traits()->format()
                         : core_.isXML(value) ? core_.string(value)
                                              : object->format(core_);
    writeReference(out, value.word(), isFunction(value), text->toUTF8());
}

void MemberWriter::typeHeader(const std::string& type) {
    writeHead(out_, parent_, type, ValueType::kTypeHeader, 0);
}

void MemberWriter::value(Atom, const std::string& name, uint32_t flags, Atom value) {
    // Functions are turned away before their name enters seen_, so a later member of the same name
    // can still be written.
    if (!withFunctions_ && debugger_.isFunction(value)) return;
    if (seen_.insert(name).second) debugger_.writeRecord(out_, parent_, name, flags, value);
}

void MemberWriter::writeFunction(const std::string& name, uint32_t flags, uint32_t id,
                                 const std::string& text) {
    if (!seen_.insert(name).second) return;
    writeHead(out_, parent_, name, ValueType::kObject, flags);
    writeReference(out_, id, true, text);
}

void MemberWriter::method(Atom, const std::string& name, uint32_t flags, MethodInfo& method) {
    // The id is made from the MethodInfo, not from an atom, and nothing is remembered.
    // withFunctions_ has no say here: it is listType() that leaves methods out.
    writeFunction(name, flags, toWord(&method), method.name()->toUTF8());
}

void MemberWriter::accessor(Atom, const std::string& name, uint32_t flags, Binding binding) {
    // The getter is not run: the record has the binding's word as its id and repeats the name as
    // its text. An accessor without a setter is marked as read-only.
    if (binding.hasGetter()) flags |= kHasGetter;
    flags |= binding.hasSetter() ? kHasSetter : kReadOnly;
    writeFunction(name, flags, binding.word(), name);
}

// --- Names

std::string PlayerDebugger::nameOf(const Namespace* ns, const String* name) {
    const std::string local = name ? name->toUTF8() : "*";
    if (!ns || ns == core_.publicNamespace) return local;
    // Remembered because the name carries the namespace's number, which parseName() looks up when
    // the debugger sends the name back. A URI a.b and a name c give a.b@NUMBER::c, while public
    // names go without a qualifier.
    remember(ns->atom());
    return (ns->uri() ? ns->uri()->toUTF8() : "") + "@" + core_.toHexString(ns->atom().word())->toUTF8() +
           "::" + local;
}

// "URI@NUMBER::name" only names a namespace that the debugger has been sent.
Multiname PlayerDebugger::parseName(const char* text) {
    const std::string_view whole = text;
    // The last "::" counts, so a URI may contain one itself.
    const size_t separator = whole.rfind("::");
    if (separator == whole.npos) return {core_.publicNamespace, core_.internStringUTF8(whole)};
    const std::string_view qualifier = whole.substr(0, separator);
    String* const name = core_.internStringUTF8(whole.substr(separator + 2));
    if (const size_t at = qualifier.rfind('@'); at != qualifier.npos) {
        uint32_t word = 0;
        // Each digit shifts in four bits: 1F gives 1, then 1 << 4 | 15 = 31. With more than eight
        // digits, the first ones are shifted out.
        for (char c : qualifier.substr(at + 1)) word = word << 4 | uint32_t(hexDigitValue(c) & 15);
        // The number is only looked up among remembered values, never used as an address. If it is
        // no known namespace, the whole qualifier becomes a URI below, with the "@" and what
        // follows it.
        if (const Atom known = knownObject(word); known.isNamespace()) return {known.ns(), name};
    }
    return {core_.internNamespace(core_.newNamespace(core_.internStringUTF8(qualifier))), name};
}

void MemberNameMatcher::match(Atom owner, const std::string& name) {
    // The first exact match stays, and takes the place of a qualified one found earlier. Looking
    // for x, a@1::X sets qualified_; a later x sets exact_, and matchedName_ goes along with it,
    // as owner() prefers exact_.
    if (exact_.isUndefined() && equalsNoCase(name.c_str(), name_.c_str()))
        exact_ = owner, matchedName_ = name;
    const size_t separator = name.rfind("::");
    if (separator == name.npos || !qualified_.isUndefined() || !exact_.isUndefined()) return;
    if (equalsNoCase(name.c_str() + separator + 2, name_.c_str())) qualified_ = owner, matchedName_ = name;
}

// --- Listings

namespace {

uint32_t flagsOf(const Namespace* ns) {
    using enum Namespace::Kind;
    if (!ns) return 0;
    switch (ns->kind()) {
        case kPublic:
            // Only the URI tells a package's namespace from the plain public one, whose URI is
            // null or empty.
            return ns->uri() && !ns->uri()->empty() ? MemberVisitor::kInPackage : MemberVisitor::kPlain;
        case kProtected:
        case kStaticProtected:
            return MemberVisitor::kProtected;
        case kInternal:
            return MemberVisitor::kInternal;
        case kPrivate:
            return MemberVisitor::kPrivate;
        case kExplicit:
            break;
    }
    return 0;
}

}  // namespace

void PlayerDebugger::listType(MemberVisitor& visitor, Atom object, const Traits* type, uint32_t flags,
                              bool isStatic) {
    // From the type towards its bases, so members of a subclass arrive first and win in
    // MemberWriter. For statics only the class's own traits are listed, not their bases.
    for (; type; type = isStatic ? nullptr : type->base.get()) {
        if (flags & debugger::kWithHeaders) visitor.typeHeader(type->format()->toUTF8());
        type->bindings.forEach([&](const MultinameHashtable::Entry& entry) {
            if (!core_.finds(entry.since())) return;
            const Binding binding = Binding::fromWord(entry.value);
            const uint32_t memberFlags =
                flagsOf(entry.ns()) | (isStatic ? MemberVisitor::kStatic : MemberVisitor::kPlain);
            const std::string name = nameOf(entry.ns(), entry.name());
            // Slots are read from the object itself, so those of a value that is no object are
            // passed over.
            if (binding.isSlot() && object.isObject()) {
                const Atom value = object.object()->getSlotAtom(binding.index());
                const bool isConstant = binding.kind() == Binding::kConstant;
                // On the static side, slots that hold a class are left out, and so is a constant
                // length. Instances show both.
                const bool isHidden = isStatic && (core_.istype(value, core_.traits.classType) ||
                                                   (isConstant && entry.name() == core_.names.length));
                if (!isHidden)
                    visitor.value(
                        object, name,
                        memberFlags | (isConstant ? MemberVisitor::kConstant : MemberVisitor::kPlain), value);
            } else if (binding.isMethod() && !(flags & debugger::kWithoutMethods)) {
                // The method table is that of the type whose turn it is, not of the object's type,
                // which matters where a subclass overrides a method.
                visitor.method(object, name, memberFlags, *type->methods()[binding.index()]);
            } else if (binding.isAccessor() && (!isStatic || entry.name()->equalsLatin1("prototype"))) {
                visitor.accessor(object, name, memberFlags, binding);
            }
        });
    }
}

// By enumeration, which scripts can answer.
void PlayerDebugger::listValues(MemberVisitor& visitor, Atom object, uint32_t flags, uint32_t memberFlags) {
    constexpr int kMost = 100'000;
    int32_t index = 0;
    // The limit is needed because the answers may come from scripts, which could go on forever.
    // Functions that are skipped count towards it too.
    for (int count = 0; count < kMost; ++count) {
        Atom name = Atom::undefined();
        // The index and the name leave by reference, since the result has room only for the value.
        // Each round is an evaluation of its own, with its own time limit.
        const Result found = evaluate(getterTimeLimit, [&] {
            index = object.object()->nextNameIndex(index, &index);
            if (!index) return Atom::undefined();
            name = object.object()->nextName(index);
            // Names need not be strings. They are made into strings here, inside the evaluation,
            // because name.string() below relies on it.
            if (name.isObject()) name = name.object()->format(core_)->atom();
            name = core_.string(name)->atom();
            return object.object()->nextValue(index);
        });
        // Index 0 is the end. A result with flags ends the listing too, but the members handed
        // over so far stay.
        if (!index || found.flags) return;
        if ((flags & debugger::kWithoutMethods) && isFunction(found.value)) continue;
        visitor.value(object, name.string()->toUTF8(), memberFlags, found.value);
    }
}

void PlayerDebugger::listPrototypes(MemberVisitor& visitor, Atom object, uint32_t flags) {
    // Starts at the prototype, not at the object. The visitor gets the prototype that holds the
    // value as the owner, so a matcher finds the right one to read from.
    for (ScriptObject* at = toplevelOf(object).toPrototype(object); at; at = at->delegate) {
        // Objects without a table of this kind are passed over, but the chain goes on behind them.
        if (!at->isDynamic() || at->traits()->is(Traits::kDictionary)) continue;
        const Hashtable& table = at->getTable();
        for (int32_t i = 1; i <= int32_t(table.capacity()); ++i) {  // also what scripts do not enumerate
            const Atom key = table.keyAt(i), value = takeAtom(table.valueAt(i));
            // A null key marks a free place in the table. The comparison with constructor is one
            // of atoms, not of text.
            if (key.isNull() || key == core_.names.constructor->atom()) continue;
            if ((flags & debugger::kWithoutMethods) && isFunction(value)) continue;
            visitor.value(at->atom(), core_.string(key)->toUTF8(), MemberVisitor::kReadOnly, value);
        }
    }
}

void PlayerDebugger::listMembers(MemberVisitor& visitor, Atom object, uint32_t flags) {
    if (object.isNullOrUndefined() || object.isNamespace()) return;
    const bool isXml = core_.isXML(object);
    if (isXml) {
        const Result children = evaluate(getterTimeLimit, [&] {
            const Toplevel& top = toplevelOf(object);
            return top.getproperty(object, Multiname(), top.toVTable(object));
        });
        // If the evaluation brings no object, the children are left out and the listing goes on
        // with the type.
        if (children.value.isObject()) listValues(visitor, children.value, flags, MemberVisitor::kReadOnly);
    }
    listType(visitor, object, toplevelOf(object).toTraits(object), flags, false);
    if (object.isObject() && !isXml) listValues(visitor, object, flags, MemberVisitor::kDynamic);
    listPrototypes(visitor, object, flags);
    if (!object.isObject() || isXml) return;
    const ScopeChain* scope = object.object()->vtable->scope;
    // From the innermost scope outwards, without entry 0: with 3 entries it visits 2 and 1.
    // Without a scope chain the count is 0 and the loop does not run.
    for (uint32_t i = scope ? scope->size() : 0; i-- > 1;) {
        const Atom entry = scope->at(i);
        const bool isWith = (*scope->types)[i].isWith;
        // A with statement can open any object, even a class, whose statics would then not be
        // those of an enclosing class. Here the owner is the class, not the object being listed.
        if (!isWith && core_.istype(entry, core_.traits.classType))
            listType(visitor, entry, entry.object()->traits(), flags, true);
    }
}

}  // namespace ork2
