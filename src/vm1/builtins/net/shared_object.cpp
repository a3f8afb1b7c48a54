/*
 * Gives the first machine its shared objects: the data object that scripts see, its way to and
 * from the stored bytes, and the script methods. open() makes a native object or gives a known one
 * a new script object, and find() hands out the script object of a known one. Data leave through
 * encode() and come in through readData(), both with the owner's rights. If the object is not
 * local, createData() sets hooks in the machine, and what scripts store or delete in the data is
 * noted in memberStates. Local data that came as AMF3 are kept as original_, so that saving can
 * put changes into them.
 */
#include "vm1/builtins/net/shared_object.h"

#include <cmath>

#include "net/amf/ork1_reader.h"
#include "net/amf/ork1_writer.h"
#include "net/streaming/shared_object_link.h"
#include "player/core/player.h"
#include "security/scoped_context.h"
#include "security/storage/object_file.h"
#include "security/storage/storage_state.h"
#include "security/storage/stored_members.h"
#include "vm1/builtins/native_call.h"
#include "vm1/builtins/net/streams.h"
#include "vm1/ork1_machine.h"
#include "vm1/requester.h"

// SharedObject: data that outlive their movie.

Ork1SharedObject::Ork1SharedObject(Ork1Object& object, SecurityContext& owner)
    : SharedObject(object.player(), owner, Machine::kOrk1), originalObjects_(object.player().gc) {
    showIn(object);
}

void Ork1SharedObject::showIn(Ork1Object& object) {
    // Called when the script object goes. The native object may live on without one, so its
    // pointer is cleared before the base is told; open() can later give it another.
    object.setNativeData(this, [](Ork1Object*, void* record) {
        auto& self = *static_cast<Ork1SharedObject*>(record);
        self.object_.set(nullptr);
        self.scriptObjectGone();
    });
    object.kind = kSharedObject;
    object_.set(&object);
    // A reopened object has its data already and shows them at once. For a new one data_ is still
    // null here, and createData() does it.
    if (data_) showData();
}

// Read-only and undeletable, so that a script cannot put another object in place of data_, which
// is the one that gets saved. kForceWrite lets the player itself replace the member when new data
// are created.
void Ork1SharedObject::showData() {
    object_.get()->setMemberByName("data", Ork1Atom::rawObject(data_), kForceWrite | kReadOnly | kDontDelete);
}

void Ork1SharedObject::detach() {
    if (Ork1Object* const object = object_.get()) {
        // Without the hook, the end of the script object no longer reaches this one. The kind
        // stays, but sharedObjectOf() then finds null data and gives null.
        object->ext->nativeHook = nullptr;
        object->ext->nativeData = nullptr;
    }
    object_.set(nullptr);
}

// --- The data

void Ork1SharedObject::createData() {
    Ork1Machine& machine = *player.ork1;
    data_ = machine.newPlainObject();
    // The original and its objects belong to the former data; kept, they would be compared with
    // the new ones.
    original_ = nullptr;
    originalObjects_.clear();
    if (!data_) return;
    // Only data shared through a server need their changes noted one by one. The hooks belong to
    // the machine and not to this object, which is why they must search for the owner of the data
    // they are given.
    if (!isLocal()) {
        data_->kind = kSharedDataObject;
        machine.onStoredMemberSet = storeSharedMember;
        machine.onStoredMemberDeleted = deleteSharedMember;
    }
    if (object_) showData();
}

std::optional<SharedObject::Image> Ork1SharedObject::encode() {
    if (!data_) return std::nullopt;
    const CalleeRights rights(player, owner);
    Ork1Machine& machine = *player.ork1;
    Ork1AmfWriter writer(machine);
    const bool hasData = writer.writeSharedObjectData(*data_, serverVersion, [&](Ork1Atom name) {
        // A name without an entry counts as confirmed. The test for an empty map comes first and
        // saves turning each name into bytes when nothing has been noted.
        const auto state =
            memberStates.empty() ? memberStates.end() : memberStates.find(bytesOf(machine, name));
        return state == memberStates.end() ? uint8_t(kConfirmed) : state->second;
    });
    // Overwrites the number at the very start of the data, which tells their form. It has to be
    // done before the bytes are compared with the original or copied into the file.
    if (isLocal() && writer.hasUnclearReferences())
        writer.stream.replaceNumber(0, uint32_t(AmfDataForm::kAmf0OfFirstMachine), sizeof(AmfDataForm));
    noteParts(writer);
    AmfDataWriter out;
    beginObjectFile(out, serverWord, request.name);
    // With an original, the stored form with its changes is written; without one, the AMF0 just
    // made.
    out.writeBytes(original_ ? asStored(writer) : writer.stream.bytes);
    endObjectFile(out, file.shortened, unread);
    return Image{std::move(out.bytes), hasData};
}

std::vector<uint8_t> Ork1SharedObject::asStored(const Ork1AmfWriter& writer) {
    StoredOriginal::Image image{.data = writer.stream.bytes, .objects = {}};
    writer.forEachObject([&](Ork1Object* object) { image.objects.push_back(object); });
    // On the first pass the data are still as they were read, so this image shows how the
    // untouched original looks in AMF0. Later passes are compared with it, and what differs is a
    // change.
    if (!original_->isShown()) {
        // Copied before the next line adds to the same list; otherwise the objects written would
        // be counted among those read.
        const std::vector<const void*> read(originalObjects_.begin(), originalObjects_.end());
        writer.forEachObject([this](Ork1Object* object) { originalObjects_.add(object); });
        original_->setShown(read, image);
    }
    // If the changes cannot be put into the original, the plain AMF0 is stored instead.
    return original_->withChanges(image).value_or(writer.stream.bytes);
}

// Where the second machine has written AMF3, this one sees what AMF0 can say of it. Only whole files come so:
// what is taken over from other windows is AMF0.
std::optional<uint32_t> Ork1SharedObject::readData(std::span<const uint8_t> data,
                                                   std::optional<uint32_t> missingFrom) {
    if (missingFrom) return missingFrom;  // only the other machine leaves such data
    const CalleeRights rights(player, owner);
    std::unique_ptr<StoredOriginal> original;
    std::optional<uint32_t> unreadAfter;
    // Only a local object keeps an original. One that is not whole is still shown as far as it
    // goes, and its count of members is returned so that the caller knows after which one reading
    // ended.
    if (isLocal() && formOfData(data) >= AmfDataForm::kAmf3) {
        original = std::make_unique<StoredOriginal>(data);
        if (!original->isWhole()) unreadAfter = original->memberCount();
        data = original->inAmf0();
    }
    Ork1Machine& machine = *player.ork1;
    Ork1AmfReader reader(machine, data);
    // data may have been replaced by the AMF0 form just above, so the form is asked anew here and
    // is not that of the file.
    reader.areDatesCounted = isLocal() && formOfData(data) == AmfDataForm::kAmf0OfSecondMachine;
    const uint32_t word = reader.readSharedObjectData(*data_, data.size(), [&](Ork1Atom name, uint8_t state) {
        // A member stored with a state other than 0 was not yet confirmed, so it counts as changed
        // again. Local objects have no use for states.
        if (state && !isLocal()) memberStates[bytesOf(machine, name)] = kChanged;
    });
    // The leading number is the server's version for a shared object; for a local one it is the
    // form of the data and is not kept.
    if (!isLocal()) serverVersion = word;
    // Comes last, since it needs the objects the reader has made and encodes data_ as now filled.
    if (original) remember(std::move(original), reader);
    return unreadAfter;
}

// The original and the list of objects read must be in place before encodeWhole(), because
// asStored() looks at both and takes its first image then. If encoding fails there is nothing to
// compare with later, so the original is dropped and the object is saved as AMF0 from then on.
void Ork1SharedObject::remember(std::unique_ptr<StoredOriginal> original, const Ork1AmfReader& reader) {
    original_ = std::move(original);
    originalObjects_.clear();
    reader.forEachObject([this](Ork1Object* object) { originalObjects_.add(object); });
    if (!encodeWhole()) original_ = nullptr;  // else it has seen how the data are shown
}

// Removes the member for good and notes no change, unlike deleteSharedMember(), which leaves a
// hidden record behind.
void Ork1SharedObject::removeMember(const std::string& name) {
    data_->deleteMember(player.ork1->makeName(name.c_str()));
}

void Ork1SharedObject::noteChange(Ork1Atom name) {
    // Or-ed in, so other bits of the state stay; a name not seen before starts from 0.
    memberStates[bytesOf(*player.ork1, name)] |= kChanged;
}

// The hooks get only the data object, so all known shared objects are searched for the one that
// holds it. The machine is compared first because the cast is right only for objects of this one.
// Null if none holds it, for example when a script has kept data that have since been replaced.
static Ork1SharedObject* ownerOfData(Ork1Object& data) {
    for (SharedObject* each : StorageState::of(data.player()).objects.all()) {
        if (each->machine != SharedObject::Machine::kOrk1) continue;
        auto* const object = static_cast<Ork1SharedObject*>(each);
        if (&object->data() == &data) return object;
    }
    return nullptr;
}

// An object that is there already may hold something else by now: noteChangedObjects() compares what it
// knows.
bool Ork1SharedObject::isChange(Ork1Atom name, Ork1Atom value) const {
    Ork1Machine& machine = *player.ork1;
    const Ork1Property* const record = data_->findProperty(name);
    // A record that is not enumerable is a deleted member, so storing any value there brings it
    // back and is a change, even if the value is undefined.
    if (!record || record->attributes() & kDontEnumerate) return true;
    // Storing 5 over 5 is no change, storing 6 is. Storing the same object again is one only if no
    // encoding of it is known yet; otherwise the later comparison finds what has changed inside
    // it.
    return !machine.strictEquals(record->value, value) ||
           (value.isObject() && !objectEncodings_.contains(bytesOf(machine, name)));
}

void storeSharedMember(Ork1Object& data, Ork1Atom name, Ork1Atom value) {
    Ork1SharedObject* const object = ownerOfData(data);
    // Must be asked before the value is put, for afterwards the record would always equal it.
    const bool isChange = object && object->isChange(name, value);
    // The value is stored in any case; without an owner or a change, only the noting is left out.
    Ork1Property* const record = data.putMember(name, value);
    if (!record || !isChange) return;
    record->setAttributes(record->attributes() & ~kDontEnumerate);  // it may have been deleted before
    object->noteChange(name);
}

void deleteSharedMember(Ork1Object& data, Ork1Atom name) {
    Ork1SharedObject* const object = ownerOfData(data);
    Ork1Property* const record = data.findProperty(name);
    if (!object || !record) {
        // Data without an owner, or a name that is not there, leave nothing to report, so an
        // ordinary deletion will do.
        data.deleteMember(name);
    } else if (!(record->attributes() & kDontEnumerate)) {
        // The record stays, undefined and hidden, so that encode() still meets the name and can
        // write its changed state. Deleting it a second time finds it hidden and does nothing.
        // storeSharedMember() makes it visible again.
        record->setValue(Ork1Atom::undefined());
        record->setAttributes(record->attributes() | kDontEnumerate);
        object->noteChange(name);
    }
}

// --- Events

static void tell(Ork1Object& object, Ork1Object* listener, const SharedObject::Status& status,
                 const char* description = nullptr) {
    Player& player = object.player();
    Ork1Machine& machine = *player.ork1;
    {
        const HandlerScope scope(object);
        Ork1Object* const info = machine.newPlainObject();
        if (!info) return;
        info->setStringMemberByName("code", status.code);
        info->setStringMemberByName("level", status.isError ? "error" : "status");
        if (description) info->setStringMemberByName("description", description);
        // With no listener the system object is told. open() uses this when it fails, as the new
        // script object never became a shared one.
        machine.callHandler(listener ? listener : findSystemObject(machine), "onStatus",
                            {Ork1Atom::rawObject(info)});
    }
    player.runQueuedScripts();
}

// A member onStatus that is no object, such as a text, does not count as hearing.
static bool hearsStatus(Ork1Object& object) {
    const HandlerScope scope(object);
    Ork1Atom handler;
    return object.player().ork1->getMemberByName(&object, "onStatus", &handler) && handler.isObject();
}

// An error that it does not hear goes to its connection.
void Ork1SharedObject::sendStatus(const Status& status) {
    // With no script object left there is nobody to tell, and the status is dropped.
    Ork1Object* const object = object_.get();
    if (!object) return;
    const bool isHeard = hearsStatus(*object);
    NetConnection* const connection = link ? link->connection() : nullptr;
    // Only an error that is not heard goes on, and only if there is a connection. Success is told
    // to the object even without a handler, and so is an error of an object that has never been
    // linked.
    if (isHeard || !status.isError || !connection) return tell(*object, object, status);
    connection->report({.code = status.code, .rule = NetStatus::Level::kError});
}

// --- The class

Ork1SharedObject* sharedObjectOf(Ork1Atom value) {
    const bool isOne = value.isObject() && value.object()->kind == kSharedObject;
    // The cast needs no check of its own: showIn() sets this kind together with the native data.
    return isOne ? static_cast<Ork1SharedObject*>(value.object()->behind().nativeData) : nullptr;
}

namespace {

SharedObjects& objectsOf(const Ork1NativeCall& call) {
    return StorageState::of(call.player).objects;
}

std::string textArgument(Ork1NativeCall& call, uint32_t index) {
    return bytesOf(call.machine(), call.argument(index));
}

// Only the boolean true counts; 1 or the text "true" does not, as nothing is converted.
bool isTrue(Ork1Atom value) {
    return value.type() == Ork1Atom::kBoolean && value.isTrue();
}

// From the name on: name, local path, whether it is secure.
SharedObjectRequest localRequest(Ork1NativeCall& call, uint32_t name) {
    // name is the index of the first argument to read: 0 for findLocal(), 1 for openLocal(), whose
    // argument 0 is the script object.
    SharedObjectRequest request{.name = textArgument(call, name)};
    if (call.argument(name + 1).isText()) request.localPath = textArgument(call, name + 1);
    request.isSecure = isTrue(call.argument(name + 2));
    return request;
}

// Name, address, and how it is kept: true for the server alone, a local path for a copy here, too.
SharedObjectRequest remoteRequest(Ork1NativeCall& call, uint32_t name) {
    SharedObjectRequest request{.name = textArgument(call, name), .serverUri = ""};
    if (call.argument(name + 1).isText()) request.serverUri = serverUriIn(textArgument(call, name + 1));
    const Ork1Atom options = call.argument(name + 2);
    if (options.isText()) request.localPath = textArgument(call, name + 2);
    // So true gives no local path but is kept by the server, a text gives a local path and is kept
    // by the server as well, and anything else gives neither.
    request.isKeptByServer = options.isText() || isTrue(options);
    request.isSecure = isTrue(call.argument(name + 3));
    return request;
}

void find(Ork1NativeCall& call, const SharedObjectRequest& request) {
    SecurityContext* const context = call.asker();
    SharedObject* const found =
        context ? objectsOf(call).find(*context, request, SharedObject::Machine::kOrk1) : nullptr;
    auto* const object = static_cast<Ork1SharedObject*>(found);
    // Null stays the answer if there is no asker, if nothing is found, or if what is found has
    // lost its script object.
    call.result = Ork1Atom::null();
    if (!object || !object->scriptObject()) return;
    Ork1Object& shown = *object->scriptObject();
    // Those of the player's settings were made without any class.
    if (!shown.getProto())
        call.machine().setPrototypeFromClass(&shown, call.machine().makeName("SharedObject"));
    call.result = Ork1Atom::rawObject(&shown);
    // The object is handed out all the same, but is told when it was opened in another way than
    // now asked for: with a file here though no local path is given now, or the other way round.
    if (!request.isLocal() && object->hasFile() != request.localPath.has_value())
        object->sendStatus({"SharedObject.BadPersistence", true});
}

void findLocal(Ork1NativeCall& call) {
    call.result = Ork1Atom::null();
    if (call.argumentCount) find(call, localRequest(call, 0));
}

void findRemote(Ork1NativeCall& call) {
    call.result = Ork1Atom::null();
    if (call.argumentCount < 2 || !call.argument(1).isText()) return;
    SharedObjectRequest request = remoteRequest(call, 0);
    // Secure has a meaning here only for the copy kept on this machine, so it is dropped when no
    // local path is given.
    request.isSecure &= request.localPath.has_value();
    find(call, request);
}

// The first argument is the new script object.
void open(Ork1NativeCall& call, const SharedObjectRequest& request) {
    call.result = Ork1Atom::boolean(false);
    SecurityContext* const context = call.asker();
    Ork1Object* const object = call.openObject(call.arguments[0]);
    // Only a bare plain object is accepted, because showIn() sets the kind and the native data and
    // would overwrite what a function, a display object or another native object keeps there.
    if (!context || !object || object->kind != kPlainObject || object->isFunction() ||
        object->getDisplayObject() || object->ext->nativeHook)
        return;
    SharedObject* const known = objectsOf(call).find(*context, request, SharedObject::Machine::kOrk1);
    // A known object whose script object is gone is used again with its data. showIn() comes
    // first, so that reopen() already finds a script object.
    if (auto* const lone = static_cast<Ork1SharedObject*>(known); lone && !lone->scriptObject()) {
        lone->showIn(*object);
        lone->reopen();
        call.result = Ork1Atom::boolean(true);
        return;
    }
    const bool isOpen =
        objectsOf(call).open(*gcNew<Ork1SharedObject>(call.player.gc, 0, *object, *context), request);
    call.result = Ork1Atom::boolean(isOpen);
    if (!isOpen) tell(*object, nullptr, {"SharedObject.Failed", true}, "Could not create shared object.");
}

void openLocal(Ork1NativeCall& call) {
    // The script object, the name and the next argument must be passed; the last one may be
    // missing and then counts as not secure.
    if (call.argumentCount < 3) {
        call.result = Ork1Atom::boolean(false);
    } else {
        open(call, localRequest(call, 1));
    }
}

void openRemote(Ork1NativeCall& call) {
    if (call.argumentCount < 3) {
        call.result = Ork1Atom::boolean(false);
    } else {
        open(call, remoteRequest(call, 1));
    }
}

void flush(Ork1NativeCall& call) {
    Ork1SharedObject* const object = sharedObjectOf(call.thisValue);
    // An object without a file leaves the result undefined, which a script can tell from false.
    if (!object || !object->hasFile()) return;
    // The space asked for counts only if it is a number; otherwise it is 0.
    const double needed = call.argument(0).isNumber() ? call.argument(0).number() : 0;
    const SharedObject::Flush result = object->flush(true, needed);
    // Three answers: true when stored, the text "pending" while it is not yet decided, false for
    // all else.
    call.result = result == SharedObject::Flush::kPending
                      ? call.machine().text("pending")
                      : Ork1Atom::boolean(result == SharedObject::Flush::kStored);
}

// A connection, and a parameter for the server.
void connect(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(false);
    Ork1SharedObject* const object = sharedObjectOf(call.thisValue);
    if (!object || !call.argumentCount) return;
    NetConnection* const connection = netConnectionOf(call.argument(0));
    // of() is called before the connection is looked at, so the object gets its link even if the
    // argument turns out to be no connection.
    SharedObjectLink& link = SharedObjectLink::of(*object, Requester(call.player, call.clip).movie());
    // Null and undefined both mean no parameter, which stays apart from an empty text.
    const bool hasParameter = !call.argument(1).isUndefined() && !call.argument(1).isNull();
    std::optional<std::string> parameter;
    if (hasParameter) parameter = textArgument(call, 1);
    // A copy kept here is saved in its present state before the link connects or closes.
    if (object->hasFile()) object->flush(true);
    // Anything that is no connection, null for instance, closes the link, and the result stays
    // false.
    if (!connection) return link.close();
    call.result = Ork1Atom::boolean(link.connect(*connection, parameter));
}

// A handler's name and its arguments, for all who use the object.
void send(Ork1NativeCall& call) {
    Ork1SharedObject* const object = sharedObjectOf(call.thisValue);
    // Nothing is sent without a link, and none is made for it; connect() and setFps() are the ones
    // that make it.
    if (object && object->link && call.argumentCount) object->link->send(writeArguments(call, 0));
}

// Makes the link if need be, so a rate can be set before connect().
void setFps(Ork1NativeCall& call) {
    Ork1SharedObject* const object = sharedObjectOf(call.thisValue);
    if (object && call.argumentCount) {
        SharedObjectLink::of(*object, Requester(call.player, call.clip).movie())
            .setFps(call.machine().toNumber(call.arguments[0]));
    }
}

void close(Ork1NativeCall& call) {
    Ork1SharedObject* const object = sharedObjectOf(call.thisValue);
    if (!object) return;
    // The data are saved first, while the link is still open.
    object->flush(true);
    if (object->link) object->link->close();
}

void getSize(Ork1NativeCall& call) {
    if (Ork1SharedObject* const object = sharedObjectOf(call.thisValue))
        call.result = call.machine().integer(object->size());
}

void clear(Ork1NativeCall& call) {
    Ork1SharedObject* const object = sharedObjectOf(call.thisValue);
    if (!object) return;
    // Goes through the script's own close member and not straight to close() above, so a method
    // that a script has put there runs as well.
    if (!object->isLocal()) call.machine().callMethod(call.thisValue.object(), "close");
    object->clear();
}

// --- For the player's own movies

constexpr std::string_view kAnyHost = "http://a.";  // how settings pages write a superdomain

template <bool deletes>
void siteStorage(Ork1NativeCall& call) {
    // A movie that is not the player's own gets no answer at all: the result is left as it is.
    if (!call.isByPlayersOwn() || !call.argument(0).isText()) return;
    std::string url = textArgument(call, 0);
    if (url.starts_with(kAnyHost)) url = "http://" + url.substr(kAnyHost.size());
    const std::vector<std::string> sites = storageSites(url);
    // Deleting comes before counting, so the number returned is what is left afterwards. With
    // deletes false the sites are only counted.
    if (deletes) objectsOf(call).deleteSites(sites);
    call.result = call.machine().integer(objectsOf(call).bytesUsed(sites));
}

constexpr Ork1NativeMethod kMethods[] = {{0, connect},
                                         {1, send},
                                         {2, flush},
                                         {3, close},
                                         {4, getSize},
                                         {5, setFps},
                                         {6, clear},
                                         {202, findLocal},
                                         {203, findRemote},
                                         {204, openLocal},
                                         {205, openRemote},
                                         {206, siteStorage<true>},
                                         {207, siteStorage<false>}};

}  // namespace

const Ork1NativeClass sharedObjectClass{2106, kMethods};
