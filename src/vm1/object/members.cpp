/*
 * Reads members for scripts: from the object, then along its prototypes, with clips offering their
 * surroundings and properties as well. getMemberOrVariable tries a short way for plain names
 * first; otherwise it walks the chain, asking each accessible object for a record, read through
 * valueOf, and a clip then through getClipMember. When the walk finds nothing, getMemberOfWrapper
 * and then the resolve function get a turn. startOf settles where the walk begins for super
 * objects. pushMemberNames stands apart and puts an object's enumerable names on the operand
 * stack.
 */
#include <cmath>

#include "display/action_queue.h"
#include "display/clip_names.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/movie/movie.h"
#include "security/context.h"
#include "vm1/clip_properties.h"
#include "vm1/guest_movies.h"
#include "vm1/interp/plain_members.h"
#include "vm1/object/lent_classes.h"
#include "vm1/object/ork1_hashtable.h"
#include "vm1/ork1_machine.h"

namespace {

bool isVisibleTo(const Ork1ActionContext* context, uint16_t attributes) {
    // Without running code there is no version to judge by, so only kClearedByStore hides a
    // record.
    return !(attributes & (context ? attributesHiddenFromCode(context->version) : uint16_t{kClearedByStore}));
}

// A super object stands for the object that it wraps, seen from one prototype further for each wrapper.
// *object becomes the object itself.
Ork1Object* startOf(Ork1Object** object) {
    uint32_t depth = 0;
    while (Ork1Object* wrapped = (*object)->wrappedObject()) {
        *object = wrapped;
        if (++depth > Ork1Object::kMaxChain) return nullptr;
    }
    Ork1Object* start = *object;
    // One wrapper makes two steps: the first leads to the prototype of the object, the second to
    // the one above it. Without a wrapper the walk starts at the object itself.
    for (uint32_t steps = 0; depth && steps <= depth && start; ++steps) start = start->getProto();
    return start;
}

}  // namespace

// What a clip shows as members besides those it has: its surroundings, the clips in it, its properties.
// `isPlayers`: without the clips, which its scripts can name as they like.
bool Ork1Machine::getClipMember(Timeline* clip, Ork1Atom name, Ork1Atom* value, bool isPlayers) {
    DisplayObject* object = clip->displayObject;
    if (!object) return false;
    auto scriptObject = [this, value](DisplayObject* found) {
        const bool isClip = found && found->timeline;
        *value = isClip ? objectAtom(referredTo(*found).timeline->scriptObject) : Ork1Atom::undefined();
        // The name counts as found even when the value is undefined, so the search does not go on.
        return true;
    };
    const bool underscored = name.text()->chars()[0] == u'_';
    if (underscored) {
        const Ork1ActionContext* context = player.displayList.actions.currentContext;
        if (isSameName(name.text(), names.global) && !(context && context->version <= 5)) {
            *value = objectAtom(getGlobalObject(true));
            return true;
        }
        if (isSameName(name.text(), names.parent)) return scriptObject(parentSeenFrom(*object));
        if (isSameName(name.text(), names.root)) return scriptObject(rootClipOf(object));
        if (const int32_t level = player.levelNumber(name.text()->utf8(), true); level >= 0) {
            // A level that cannot be seen falls through, and the name may still be that of a child
            // clip.
            if (DisplayObject* seen = levelSeenFrom(object, level)) return scriptObject(seen);
        }
    }
    // Clips in it come before properties: a child named _x hides the property _x.
    if (DisplayObject* child = isPlayers ? nullptr : childClip(object, name)) return scriptObject(child);
    const int32_t property = underscored ? clipPropertyIndexByName(name) : -1;
    if (property < 0) return false;
    settleSize(*clip, property);
    return getClipProperty(clip, uint32_t(property), value);
}

// The value of a found member: what its getter answers, or what is stored while that runs.
Ork1Atom Ork1Machine::valueOf(Ork1Object* object, Ork1Object* holder, Ork1Property* record) {
    const Ork1Atom stored = record->value.get().plain();
    if (!(record->attributes() & kHasHooks)) return stored;
    Ork1PropertyHooks* hooks = holder->findHooks(record->nameAtom());
    if (!hooks || !hooks->getter.get().isObject() || !hooks->mayEnter()) return stored;
    GCKeep keep(hooks);
    Ork1PropertyHooks::Running running(hooks, version());
    // The getter runs for the object that was asked, though the hooks are those of the holder,
    // which may lie further up the chain.
    return callAccessor(hooks->getter.get().object(), object, record->nameAtom(), nullptr);
}

bool Ork1Machine::getMemberOrVariable(Ork1Object* object, Ork1Atom name, Ork1Atom* value,
                                      Ork1Object** holder) {
    *value = Ork1Atom::undefined();
    const Ork1ActionContext* context = player.displayList.actions.currentContext;
    const int32_t codeVersion = context ? context->version : version();
    Ork1String* const text = name.text();
    if (text->nameInfo(player).isPlain && isPlainObject(*this, object)) {
        const uint16_t obstacles = obstaclesToReading(codeVersion) | kClearedByStore;
        if (const PlainMember found = findPlainMember(*this, object, text, obstacles, text->recordHint)) {
            if (holder && codeVersion > 6) *holder = found.before;
            *value = found.record->value.get().plain();
            return true;
        }
    }

    Ork1Object* const start = startOf(&object);
    Ork1Object* before = nullptr;
    uint32_t steps = 0;
    const bool asksForProto = isSameName(name.text(), names.proto);
    for (Ork1Object* at = start; at;) {
        Timeline* clip = at->getDisplayObject();
        if (canAccessObject(at, Access::kName)) {
            // A guest must not tell others that it is somewhere else.
            const bool isForeign = clip && domainsDiffer && isOfOtherSite(*at);
            // Here the clip's properties come before its records, the reverse of the usual order
            // below.
            if (isForeign && text->chars()[0] == u'_' && getClipMember(clip, name, value, true)) return true;
            Ork1Property* record = at->findProperty(name);
            // A hidden record does not end the search; the clip's properties and the prototypes
            // can still answer.
            if (record && isVisibleTo(context, record->attributes())) {
                // The caller gets the object passed just before the one that has the member, so
                // null when the walk's first object has it. For code up to version 6 the caller's
                // variable is left untouched.
                if (holder && codeVersion > 6) *holder = before;
                *value = valueOf(object, at, record);
                return true;
            }
            if (clip && getClipMember(clip, name, value)) return true;
        }
        // The prototype is not inherited: the first object of the walk answers or nobody does.
        if (asksForProto) {
            Ork1Object* proto = at->getProto();
            *value = proto ? objectAtom(proto) : Ork1Atom::undefined();
            return proto != nullptr;
        }
        if (clip && !at->getProto()) supplyClipPrototype(at);
        if (++steps > Ork1Object::kMaxChain) {
            reportEndlessChain();
            return false;
        }
        before = at;
        at = at->getProto();
    }

    if (getMemberOfWrapper && object->isWrapper() && getMemberOfWrapper(*object, name, value)) return true;
    // Only the object where the walk began is asked, not its prototypes. Whatever its function
    // returns counts as found, undefined included.
    Ork1Property* resolve = start && codeVersion >= 6 ? start->findResolveRecord() : nullptr;
    if (!resolve || !resolve->value.get().isObject()) return false;
    *value = callObject(resolve->value.get().object(), object, &name, 1);
    return true;
}

bool Ork1Machine::getMemberByName(Ork1Object* object, const char* name, Ork1Atom* value,
                                  Ork1Object** holder) {
    return getMemberOrVariable(object, makeName(name), value, holder);
}

// Scripts that run meanwhile can reach down the stack: what is popped again need not be a name any more.
uint32_t Ork1Machine::pushMemberNames(Ork1Object* object) {
    if (!canAccessObject(object, Access::kUse)) return 0;
    uint32_t pushed = 0;
    object->nameElements();
    // Pushed from last to first, so that popping gives the names in the order of the records.
    for (uint32_t i = object->count; i > 0; --i) {
        const Ork1Property& record = object->records[i - 1];
        if (record.isEmpty() || (record.attributes() & kDontEnumerate)) continue;
        operandStack.push(record.nameAtom());
        ++pushed;
    }
    return pushed;
}
