/*
 * Finds, stores and deletes script variables by name. Each operation splits a path off the name,
 * lists the objects in scope from the innermost outwards and lets the first suitable one settle
 * the matter. Reading has two shortcuts in front of that walk: a search for plain members, and
 * slash paths that name a clip. The scope node of a clip is built once and kept on the clip's
 * object for as long as the global object stays the same.
 */
#include <algorithm>
#include <memory>
#include <string>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/code_place.h"
#include "vm1/interp/plain_members.h"
#include "vm1/object/ork1_hashtable.h"
#include "vm1/ork1_machine.h"

namespace {

// The objects that a lookup searches, innermost first: those of blocks and functions, then a clip, then the
// global one.
class ScopeList {
  public:
    ScopeList(Ork1Machine& machine, Timeline* base) : place_(machine, base) {
        Ork1Object* const clip = objectOf(machine, place_.clip);
        const Ork1ActionContext* context = machine.player.displayList.actions.currentContext;
        if (context && context->legacyRules) {
            // The legacy rules search the clip alone. Marking it as the clip's place lets hides()
            // apply to it.
            placeAt_ = 0;
            add(clip);
            return;
        }
        if (!context || !context->scopeChain) {
            add(clip);
            add(machine.getGlobalObject(true));
            return;
        }
        for (const Ork1ScopeNode* node = context->scopeChain; node; node = node->next()) add(node->resolve());
        // The last entry is the global object and the one before it the timeline. With four
        // entries this points at the third, so the search below covers the first two; max() keeps
        // the pointer inside the array for a chain of one.
        Ork1Object** const timeline = objects + std::max(count, 2u) - 2;
        if (place_.kind == CodePlace::kOwn && !context->targetOverridden &&
            std::find(objects, timeline, clip) != timeline) {
            innerClip = clip;
            return;
        }
        // A chain of two whose first object no longer resolves has lost its clip, and the current
        // one may stand in. A live object in a chain of two keeps its place.
        const bool clipHasGone = count == 2 && !objects[0];
        if ((count >= 3 || clipHasGone) && takesPlaceInScope(&place_.clip)) {
            placeAt_ = count - 2;
            objects[placeAt_] = clip;
        }
    }

    // Written as a sum because `count - 2` would wrap for a list of one. With four entries, 0 and
    // 1 are in front.
    bool isInFrontOfClip(uint32_t index) const { return index + 2 < count; }
    bool hides(uint32_t index, Ork1Atom name) const { return index == placeAt_ && !place_.lends(name); }
    bool givesThis(uint32_t index, Ork1Atom function) const {
        return isInFrontOfClip(index) || place_.lendsThis(function);
    }

    Ork1Object* objects[Ork1ScopeNode::kMaxLength + 1];  // null: gone
    uint32_t count = 0;
    // Of a function that was made within `with (clip)`, and so has that clip for its own. Its timeline stays
    // behind it, but new variables are the clip's.
    Ork1Object* innerClip = nullptr;

  private:
    // No index reaches this value, so hides() is false for every entry until a place is set.
    static constexpr uint32_t kNone = ~0u;
    const CodePlace place_;
    uint32_t placeAt_ = kNone;  // which of them is its clip

    // What the clip's reference leads to: its own object while the clip is there.
    static Ork1Object* objectOf(Ork1Machine& machine, Timeline& clip) {
        const Ork1Atom reference = machine.clipAtom(&clip);
        return reference.isClip() ? reference.clipHandle()->resolve() : nullptr;
    }
    void add(Ork1Object* object) { objects[count++] = object; }
};

// A variable's name, with the path in front of it, if there is one.
struct VariableName {
    // The name must be a text atom. With the separator at index 3, "a/b:c" gives the path "a/b"
    // and the name "c".
    VariableName(Ork1Machine& machine, Ork1Atom whole) : name(whole) {
        Ork1String* text = whole.text();
        const char16_t* separator = machine.findVariableSeparator(text);
        if (!separator) return;
        hasPath = true;
        const int32_t at = int32_t(separator - text->chars());
        OwnedText bytes = text->substring(0, at)->toCStringCopy();
        if (bytes) path = bytes.get();
        name = machine.internString(text->substring(at + 1, -1));
    }

    // Where the path leads from an object of the scope.
    Ork1Object* find(Ork1Machine& machine, Ork1Object* scope) const {
        // The path is resolved afresh from each object of the scope, so the same name can lead to
        // different places during one walk.
        return hasPath && scope ? machine.resolveTargetPath(scope, path.c_str()) : scope;
    }

    Ork1Atom name;
    std::string path;
    bool hasPath = false;
};

// Does a prototype have a setter for the member?
bool inheritsSetter(Ork1Machine& machine, Ork1Object* object, Ork1Atom name) {
    uint32_t steps = 0;
    for (Ork1Object* proto = object->getProto(); proto; proto = proto->getProto()) {
        // Scripts can link prototypes into a ring; the step limit ends the walk, and the answer is
        // then no.
        if (++steps > Ork1Object::kMaxChain) {
            machine.reportEndlessChain();
            return false;
        }
        if (!(proto->flags & Ork1Object::kHasAccessors) || !proto->findProperty(name)) continue;
        Ork1PropertyHooks* hooks = proto->findHooks(name);
        // A plain member or one with a getter alone does not end the search: a setter further up
        // still counts.
        if (hooks && !hooks->setter.get().isUndefined()) return true;
    }
    return false;
}

// True for "a/b", but not for "a", "a.b" or "a/b:c".
bool isClipPath(Ork1String* name) {
    bool slash = false;
    for (const char16_t* unit = name->chars(); *unit; ++unit) {
        if (*unit == u':' || *unit == u'.') return false;
        slash |= *unit == u'/';
    }
    return slash;
}

}  // namespace

// Its own object in front of the global one. A clip keeps this for all its code.
Ork1ScopeNode* Ork1Machine::scopeOfClip(Timeline* clip) {
    Ork1Object* const global = getGlobalObject(true);
    Ork1Object* const object = clip ? clip->scriptObject.get() : nullptr;
    auto* keeper =
        global && object && object->getDisplayObject() ? static_cast<Ork1ClipObject*>(object) : nullptr;
    // next() needs no null check here, since only a scope with a second node is ever kept. A
    // different global object makes the kept scope stale, and a new one is built.
    if (keeper && keeper->scope && keeper->scope->next()->plainObject() == global) return keeper->scope;

    Ork1ScopeNode* scope = global ? Ork1ScopeNode::create(global, nullptr) : nullptr;
    if (object) scope = Ork1ScopeNode::create(object, scope);
    if (keeper && scope && scope->next()) keeper->scope = scope;
    return scope;
}

// On failure `thisValue` is left as it was.
bool Ork1Machine::getVariable(Timeline* base, Ork1Atom name, Ork1Atom* value, Ork1Atom* thisValue) {
    *value = Ork1Atom::undefined();
    const Ork1ActionContext* context = player.displayList.actions.currentContext;
    Ork1String* const text = name.text();
    const Ork1String::NameInfo& info = text->nameInfo(player);
    if (context && info.isPlain) {
        const uint16_t obstacles = obstaclesToReading(context->version);
        PlainMember found = findPlainVariable(*this, *context, base, text, obstacles, text->recordHint);
        if (!found) found = findPlainGlobal(*this, found, text, obstacles, text->recordHint);
        if (found) {
            *value = found.record->value.get().plain();
            if (thisValue) *thisValue = objectAtom(found.object);
            return true;
        }
    }
    // "a/b" means the clip itself if there is one; otherwise it goes on as a variable's name with
    // a path.
    if (info.hasSeparator && !(context && context->legacyRules) && isClipPath(text)) {
        OwnedText path = name.text()->toCStringCopy();
        if (Timeline* clip = findTarget(base, path.get())) {
            if (thisValue) *thisValue = Ork1Atom::undefined();
            *value = clipAtom(clip);
            return true;
        }
    }

    const VariableName variable(*this, name);
    // A separator at the very start leaves an empty path, which reading refuses. setVariable has
    // no such check.
    if (variable.hasPath && variable.path.empty()) return false;
    const ScopeList scope(*this, base);
    for (uint32_t i = 0; i < scope.count; ++i) {
        Ork1Object* object = variable.find(*this, scope.objects[i]);
        // A hidden name ends the whole search, so the global object is not asked either.
        if (!variable.hasPath && scope.hides(i, variable.name)) return false;
        if (!object || !getMemberOrVariable(object, variable.name, value)) continue;
        if (thisValue) *thisValue = scope.givesThis(i, *value) ? objectAtom(object) : Ork1Atom::undefined();
        return true;
    }
    return false;
}

// If no object in scope accepts the variable, the value is dropped without a report.
void Ork1Machine::setVariable(Timeline* base, Ork1Atom name, Ork1Atom value) {
    const VariableName variable(*this, name);
    const ScopeList scope(*this, base);
    for (uint32_t i = 0; i < scope.count; ++i) {
        Ork1Object* object = variable.find(*this, scope.objects[i]);
        if (!object || !canAccessObject(object, Access::kName)) continue;
        if (!variable.hasPath && scope.hides(i, variable.name)) return;

        // The hook may decline by returning false, and the value is then stored in the ordinary
        // way.
        if (setMemberOfWrapper && object->isWrapper() && setMemberOfWrapper(*object, variable.name, value))
            return;
        Timeline* clip = object->getDisplayObject();
        const int32_t property = clip && !variable.hasPath ? clipPropertyIndexByName(variable.name) : -1;
        if (property >= 0) return setClipMemberByName(clip, property, value);
        prepareToStore(object);
        // Only the clip's scope and the global object get new variables.
        const auto hasVariable = [&] {
            return object->findProperty(variable.name) || inheritsSetter(*this, object, variable.name);
        };
        // With four entries, 0 and 1 are passed over unless they have the variable or inherit a
        // setter for it; entry 2 takes it even if it is new.
        if (scope.isInFrontOfClip(i) && !hasVariable()) continue;
        // A variable that the found object already has is changed there; only a new one moves to
        // the inner clip.
        if (scope.innerClip && !hasVariable()) object = scope.innerClip;
        object->putMember(variable.name, value);
        return;
    }
}

bool Ork1Machine::deleteVariableByPath(Timeline* base, Ork1Atom name) {
    const VariableName variable(*this, toName(name));
    const ScopeList scope(*this, base);
    for (uint32_t i = 0; i < scope.count; ++i) {
        Ork1Object* object = variable.find(*this, scope.objects[i]);
        // The first object with the member decides, even if it refuses the deletion; objects
        // further out are not tried.
        if (object && object->findProperty(variable.name)) return object->deleteMember(variable.name);
    }
    return false;
}
