#pragma once

#include "vm1/ork1_machine.h"

// The short way to members and variables, for the usual case that nothing but a record is involved: no
// accessor or watcher, no attribute that hides it, no name with a meaning, no question of rights. No script
// runs on this way. Whoever finds nothing here takes the long one, which knows all the rules.
//
// Nothing is remembered but hints, which are checked, so nothing has to be told when objects change.
struct PlainMember {
    Ork1Property* record = nullptr;  // null: take the long way
    Ork1Object* object = nullptr;    // that has it
    Ork1Object* before = nullptr;    // in the prototype chain, if it is inherited
    const Ork1ScopeNode* beyondClip =
        nullptr;  // where the scope goes on, when a clip does not have the variable

    explicit operator bool() const { return record; }
};

// Attributes that keep code of a version from simply reading a member.
inline uint16_t obstaclesToReading(int32_t version) {
    return kHasHooks | attributesHiddenFromCode(version);
}
// Attributes that keep code from simply storing a member.
inline constexpr uint16_t kObstaclesToStoring = uint16_t(~(kDontEnumerate | kDontDelete));

// The object answers for itself, and the running code may use it.
inline bool isPlainObject(const Ork1Machine& machine, const Ork1Object* object) {
    return object->ownValue.get() == Ork1Atom::undefined() && machine.needsNoAccessCheck(object);
}

// The object that a value names without a conversion or a search, if it is a plain one.
inline Ork1Object* plainObjectOf(const Ork1Machine& machine, Ork1Atom value) {
    Ork1Object* object;
    if (value.tag() == Ork1Atom::kObject) {
        object = payload<Ork1Object>(value.word());
    } else {
        object = value.tag() == Ork1Atom::kClip ? payload<ClipHandle>(value.word())->heldObject() : nullptr;
        if (!object || !object->getDisplayObject()) return nullptr;
    }
    return isPlainObject(machine, object) ? object : nullptr;
}

// The string of a name without a meaning, or null.
inline Ork1String* plainNameOf(Ork1Atom value) {
    Ork1String* name = payload<Ork1String>(value.word());
    return value.tag() == Ork1Atom::kName && name->isKnownAsPlain() ? name : nullptr;
}

// The value is a text that no text field shows.
inline bool isPlainText(Ork1Atom value) {
    return value.tag() == Ork1Atom::kString || value.tag() == Ork1Atom::kName;
}

inline Ork1Property* unlessHindered(Ork1Property* record, uint16_t obstacles) {
    return record && !(record->attributes() & obstacles) ? record : nullptr;
}

inline constexpr uint32_t kUsualChain = 16;  // prototypes

// A member of a plain object or of its prototypes. A clip shows more than it has, so the way ends there.
[[gnu::always_inline]] inline PlainMember findPlainMember(const Ork1Machine& machine, Ork1Object* object,
                                                          Ork1String* name, uint16_t obstacles,
                                                          uint32_t& hint) {
    Ork1Object* before = nullptr;
    for (uint32_t steps = 0; steps < kUsualChain; ++steps) {
        if (Ork1Property* record = object->findRecord(name, hint)) {
            return {unlessHindered(record, obstacles), object, before};
        }
        if (object->getDisplayObject()) break;
        before = object;
        object = machine.plainProtoOf(object);
        if (!object || !machine.needsNoAccessCheck(object)) break;
    }
    return {};
}

// What SetTarget has chosen takes the place of the clip that the code belongs to.
inline bool takesPlaceInScope(const Timeline* base) {
    return base != base->movie || base->movie->levelNumber != Movie::kGlobalLevel;
}

// A variable that an object of the scope has itself, where those before it have neither a prototype nor
// anything else that could answer. The way ends with the clip's scope.
[[gnu::always_inline]] inline PlainMember findPlainVariable(const Ork1Machine& machine,
                                                            const Ork1ActionContext& context, Timeline* base,
                                                            Ork1String* name, uint16_t obstacles,
                                                            uint32_t& hint) {
    constexpr uint32_t kClipScope = 2;  // counted from the outermost
    Ork1Object* const clip = base ? base->scriptObject.get() : nullptr;
    const Ork1ScopeNode* node = context.scopeChain;
    if (!clip || !node || node->length() < kClipScope || !clip->getDisplayObject() ||
        !isPlainObject(machine, clip) || !takesPlaceInScope(base)) {
        return {};
    }
    if (node->length() == kClipScope && node->heldObject() != clip) return {};
    for (; node->length() > kClipScope && !context.legacyRules; node = node->next()) {
        Ork1Object* object = node->plainObject();
        if (!object || !isPlainObject(machine, object)) return {};
        if (Ork1Property* record = object->findRecord(name, hint)) {
            return {unlessHindered(record, obstacles), object};
        }
        if (object->protoObject || (object->flags & Ork1Object::kMayResolve)) return {};
    }
    Ork1Property* const record = clip->findRecord(name, hint);
    return {unlessHindered(record, obstacles), clip, nullptr,
            record || context.legacyRules ? nullptr : node->next()};
}

// For reading: goes on from a variable that was `missed`, to a member of the global object.
PlainMember findPlainGlobal(Ork1Machine& machine, const PlainMember& missed, Ork1String* name,
                            uint16_t obstacles, uint32_t& hint);

// The native method of String that a text would find through its wrapper. Null: only the wrapper can tell.
Ork1Object* findPlainTextMethod(Ork1Machine& machine, Ork1Atom name);
bool hasPlainTextWrappers(Ork1Machine& machine);  // making one runs no script
