/*
 * Takes members out of an object and undoes what storing them had set elsewhere. deleteMember
 * looks the record up, lets removeRecord empty it, then brings the prototype link, event bits and
 * resolve flag into line, and finally has dropAccessors clear the getter and setter.
 */
#include "player/calls/debug.h"
#include "player/core/player.h"
#include "vm1/object/lent_classes.h"
#include "vm1/object/ork1_hashtable.h"
#include "vm1/object/ork1_object.h"
#include "vm1/ork1_machine.h"

void Ork1Object::removeRecord(Ork1Property* record) {
    // The row and the index are told first, while the record still has its key; clear() must
    // follow them.
    if (row != Row::kUnknown && record->isElement()) leaveRow(record);
    if (index) index->remove(index->probe(records, record->key(), true));
    record->clear();
    while (row != Row::kUnknown && count && records[count - 1].isEmpty()) --count;
}

bool Ork1Object::deleteMember(Ork1Atom name) {
    Ork1Property* record = mayChange(*this) ? findProperty(name) : nullptr;
    if (!record || (record->attributes() & kDontDelete)) return false;
    Player& player = this->player();
    Ork1Machine& machine = *player.ork1;
    // Read now, because removeRecord empties the record.
    const bool heldObject = record->value.get().isObject();
    const auto& info = name.text()->nameInfo(player);

    removeRecord(record);

    if (info.isSpecial && machine.isSameName(name.text(), machine.names.proto)) protoObject = nullptr;
    if (info.event >= 0) {
        eventFlags &= ~(1u << info.event);
        if (getDisplayObject()) cacheEventFlags();  // the handler of its class counts again
    }
    if (heldObject && info.isSpecial && machine.isSameName(name.text(), machine.names.resolve)) {
        flags &= ~kMayResolve;
    }
    if (machine.onClipVariable && machine.hasVariables(*this)) {
        machine.onClipVariable(*this, name, Ork1Atom::undefined());
    }
    dropAccessors(name);
    if (machine.debugging.reportsStores) debug_calls::memberDeleted(*this, name);
    return true;
}

void Ork1Object::dropAccessors(Ork1Atom name) {
    Ork1PropertyHooks* hooks = findHooks(name);
    if (!hooks) return;
    hooks->getter = hooks->setter = Ork1Atom::undefined();
    // A watcher outlives the member: its entry stays, and a later store under that name marks the
    // new record with kHasHooks again.
    if (!hooks->watchCallback.get().isUndefined()) return;
    if (Ork1Property* record = findProperty(name)) record->setAttributes(record->attributes() & ~kHasHooks);
    ext->hooks->remove(name.text(), player().ork1->caseSensitive());
}
