/*
 * Applies what a server changes in a shared object's data and gathers what the server is to be
 * told. Changes by scripts are marked in memberStates, and writeChanges encodes the marked
 * members; values, confirmations and deletions from the server go into the data past that marking.
 * Each applied change leaves an entry in syncList_, which tellSync hands to the script's "onSync".
 * The encodings kept in objectEncodings_ show whether an object in the data has changed inside.
 */
#include "net/amf/ork1_reader.h"
#include "net/amf/ork1_writer.h"
#include "security/scoped_context.h"
#include "vm1/builtins/net/shared_object.h"
#include "vm1/builtins/net/streams.h"
#include "vm1/ork1_machine.h"

// What the server of a shared object changes in its data, and what it is told of them.

static std::vector<uint8_t> encodeValue(Ork1Machine& machine, Ork1Atom value) {
    Ork1AmfWriter writer(machine);
    writer.writeValue(value);
    return std::move(writer.stream.bytes);
}

// Scripts also change what lies deeper in the data; that shows in its encoding.
void Ork1SharedObject::noteChangedObjects() {
    // An object met for the first time is just recorded, not marked; from then on, bytes that
    // differ from the last ones mark the member as changed. Hidden members and functions are
    // passed over.
    Ork1Machine& machine = *player.ork1;
    for (uint32_t i = 0; data_ && i < data_->count; ++i) {
        const Ork1Property& record = data_->records[i];
        const Ork1Atom value = record.value;
        if (record.isEmpty() || record.attributes() & kDontEnumerate) continue;
        if (!value.isObject() || value.object()->isFunction()) continue;
        const OwnedText name = machine.toCString(Ork1Atom::name(record.name()));
        std::vector<uint8_t> bytes = encodeValue(machine, value);
        const auto [known, isNew] = objectEncodings_.try_emplace(name.get(), bytes);
        if (!isNew && known->second != bytes) memberStates[name.get()] |= kChanged;
        known->second = std::move(bytes);
    }
}

std::vector<uint8_t> Ork1SharedObject::writeChanges() {
    const CalleeRights rights(player, owner);
    Ork1Machine& machine = *player.ork1;
    // Must come before the writing, as the filter below looks at nothing but memberStates.
    noteChangedObjects();
    Ork1AmfWriter writer(machine);
    // Answering has an effect: the member counts as sent from here on. Its state must be exactly
    // kChanged, so one with further flags is left out and keeps them.
    const auto takeChange = [&](Ork1Atom name) {
        const auto state = memberStates.find(bytesOf(machine, name));
        if (state == memberStates.end() || state->second != kChanged) return false;
        state->second = kSent;
        return true;
    };
    writer.writeDataMembers(*data_, takeChange, true);
    return std::move(writer.stream.bytes);
}

// Without a name the entry speaks of the whole data. hasOldValue is separate because undefined can
// itself be an old value.
void Ork1SharedObject::addSyncInfo(const char* code, const std::string* name, Ork1Atom oldValue,
                                   bool hasOldValue) {
    Ork1Machine& machine = *player.ork1;
    if (!syncList_) syncList_ = machine.newArray();
    Ork1Object* const info = machine.newPlainObject();
    if (!info || !syncList_) return;
    if (name) info->setStringMemberByName("name", name->c_str());
    info->setStringMemberByName("code", code);
    if (hasOldValue) info->setMemberByName("oldValue", oldValue);
    syncList_->arrayPush(Ork1Atom::rawObject(info));
}

void Ork1SharedObject::takeFromServer(const std::string& name, std::span<const uint8_t> value,
                                      const char* code) {
    const CalleeRights rights(player, owner);
    Ork1Machine& machine = *player.ork1;
    Ork1AmfReader reader(machine, value);
    const Ork1Atom taken = reader.readValue(), member = machine.makeName(name.c_str());
    // Nothing has been touched so far, so a value that cannot be read leaves data and list as they
    // were.
    if (reader.stream.failed()) return;
    const Ork1Property* const old = data_->findProperty(member);
    // Before the store, which deletes the old record and its value with it.
    addSyncInfo(code, &name, old ? old->value.get() : Ork1Atom::undefined(), old != nullptr);
    storeQuietly(member, taken);
    // Encoded anew by our own writer, so that the next noteChangedObjects finds equal bytes and
    // does not send the server its own value back.
    objectEncodings_[name] = encodeValue(machine, taken);
}

// Without a look at it as a change by a script.
void Ork1SharedObject::storeQuietly(Ork1Atom name, Ork1Atom value) {
    // While the kind is plain, storeSharedMember and deleteSharedMember are not used; it has to be
    // set back before anything else works on the data.
    data_->kind = kPlainObject;
    data_->deleteMember(name);  // it may be one that scripts no longer see
    data_->putMember(name, value);
    data_->kind = kSharedDataObject;
}

void Ork1SharedObject::confirmChange(const std::string& name) {
    const CalleeRights rights(player, owner);
    const Ork1Atom member = player.ork1->makeName(name.c_str());
    const Ork1Property* const record = data_->findProperty(member);
    if (!record) return;
    addSyncInfo("success", &name);
    // A hidden member is one whose deletion has waited for this confirmation; now it really goes.
    if (record->attributes() & kDontEnumerate) deleteQuietly(member);
}

bool Ork1SharedObject::deleteQuietly(Ork1Atom name) {
    data_->kind = kPlainObject;
    const bool isDone = data_->findProperty(name) && data_->deleteMember(name);
    data_->kind = kSharedDataObject;
    return isDone;
}

bool Ork1SharedObject::removeFromServer(const std::string& name) {
    const CalleeRights rights(player, owner);
    // Forgotten even if the member is gone already, so that a later object of this name starts
    // without old bytes.
    objectEncodings_.erase(name);
    if (!deleteQuietly(player.ork1->makeName(name.c_str()))) return false;
    addSyncInfo("delete", &name);
    return true;
}

void Ork1SharedObject::clearFromServer() {
    const CalleeRights rights(player, owner);
    createData();
    objectEncodings_.clear();
    addSyncInfo("clear", nullptr);
}

void Ork1SharedObject::callHandler(const ClientCall& call) {
    if (Ork1Object* const object = object_.get()) callMethodFromOutside(*object, call);
}

void Ork1SharedObject::tellSync(bool mustNotify) {
    if (!syncList_ && !mustNotify) return;
    Ork1Machine& machine = *player.ork1;
    Ork1Object* const list = syncList_ ? syncList_.get() : machine.newArray();
    // Taken off before the handler runs: what is noted meanwhile starts a new list for the next
    // "onSync".
    syncList_ = nullptr;
    Ork1Object* const object = object_.get();
    if (!object || !list) return;
    machine.callHandler(object, "onSync", {Ork1Atom::rawObject(list)});
    player.runQueuedScripts();
}
