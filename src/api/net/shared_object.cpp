/*
 * Keeps the members of a script's data object in a file and in step with a server. getLocal() and
 * getRemote() fill a request, for which findOrOpen() returns the record already open or opens a
 * new one. encode() and readData() carry the members to the file image and back. Towards a server
 * all rests on comparison: noteChangedObjects() holds the data against what was last seen and
 * marks differences in memberStates, writeChanges() sends the marked ones, and incoming changes
 * update data and seen values together so that they are not sent back. Getters and constructors of
 * scripts can run in the midst of this, which is why much of it is guarded.
 */
#include "api/net/shared_object.h"

#include <algorithm>

#include "api/events/raise.h"
#include "api/integration/enter.h"
#include "api/net/shared_object.natives.h"
#include "memory/word.h"
#include "net/amf/ork2_attempt.h"
#include "net/amf/ork2_reader.h"
#include "net/amf/ork2_writer.h"
#include "net/streaming/shared_object_link.h"
#include "security/storage/object_file.h"
#include "security/storage/storage_state.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/core/domain.h"
#include "vm2/exec/exception.h"

namespace ork2 {

// The record and the script's object point at each other, by object_ and openRecord. showIn() sets
// both; detach() and the object's destructor undo them. The record can stay open without an
// object, so each use of object_ has to allow for null.
class Ork2SharedObject final : public SharedObject {
  public:
    Ork2SharedObject(SharedObjectObject& object, SecurityContext& owner)
        : SharedObject(PlayerToplevel::of(&object).player(), owner, Machine::kOrk2),
          top_(&PlayerToplevel::of(&object)),
          movie_(&top_->codeContext()) {
        // Makes the table of seen values, which is null until then and is used elsewhere without a
        // check.
        forgetSeen();
        showIn(object);
    }
    void showIn(SharedObjectObject& object) {
        object.openRecord = this;
        object_.set(&object);
    }
    SharedObjectObject* scriptObject() const override { return object_.get(); }
    ScriptObject* data() const { return data_; }
    void forgetScriptObject() {
        // Cleared first, because this runs from the destructor of the object: nothing that
        // scriptObjectGone() sets off may reach it any more.
        object_.set(nullptr);
        scriptObjectGone();
    }

    void sendStatus(const Status& status) override {
        const auto level = status.isError ? NetStatus::Level::kError : NetStatus::Level::kStatus;
        // Without a script's object there is nobody to listen, and the status is dropped.
        if (SharedObjectObject* const object = object_.get())
            object->dispatchNetStatus({.code = status.code, .rule = level});
    }

    // --- At a server
    void noteChangedObjects() override;
    std::vector<uint8_t> writeChanges() override;
    void takeFromServer(const std::string& name, std::span<const uint8_t> value, const char* code) override;
    void confirmChange(const std::string& name) override;
    bool removeFromServer(const std::string& name) override;
    void clearFromServer() override;
    void callHandler(const ClientCall& call) override {
        if (SharedObjectObject* const object = object_.get()) object->callClient(call);
    }
    void tellSync(bool mustNotify) override;

    uint32_t objectEncoding = DataFormat::kAmf3;
    bool isEncodingChosen = false;      // by a script; else a file in AMF0 goes on in AMF3 when it needs that
    uint32_t messageEncoding() const {  // a connection in AMF0 reaches peers that know nothing else
        // With an object encoding of AMF3, a connection in AMF0 gives 0 here, and one in AMF3, or
        // no link at all, gives AMF3. The file keeps to objectEncoding in each case.
        const NetConnection* const connection = link ? link->connection() : nullptr;
        return connection && connection->objectEncoding() < DataFormat::kAmf3 ? 0 : objectEncoding;
    }

  private:
    // The way a script would read it, so a getter may run. The functions that take keyOf() go to
    // the object's table directly.
    Atom memberOf(const std::string& name) const {
        return top_->getPublicProperty(data_->atom(), top_->core().internStringUTF8(name));
    }
    Atom keyOf(const std::string& name) const {  // as a table has it
        const String* const text = top_->core().internStringUTF8(name);
        // Names that are array indices are stored under integers: "7" is looked up as the number
        // 7, "a7" as a string. With the string "7" the table would not find the member.
        return text->hasCachedIndex() ? Atom::fromSmallInt(int32_t(text->cachedIndex())) : text->atom();
    }
    bool hasMember(const std::string& name) const { return data_->hasAtomProperty(keyOf(name)); }
    void noteValue(Atom name, Atom value);
    void noteContent(Atom name);
    void noteDeletions();
    // For an object just a marker is kept, since the same object can hold other contents later.
    // Those are compared by their bytes in encodings_.
    void takeAsSeen(Atom name, Atom value) { seen_->add(name, value.isObject() ? kSomeObject : value); }
    void forgetSeen() {
        // Both tables describe the same members and have to be emptied together. Bytes left over
        // would make a new object with equal content look as if it had been sent.
        seen_ = gcNew<HeapHashtable>(top_->gc(), 0);
        encodings_.clear();
    }
    std::vector<uint8_t> encodingOf(Atom value) const {
        // Uses the encoding of messages, not that of the file, so that the bytes kept for
        // comparison can be sent as they are. Getters of the value run.
        return writeMessageValues(*top_, messageEncoding(), {&value, 1});
    }
    void addSyncInfo(const char* code, const std::string* name, Atom oldValue = Atom::undefined());
    // Errors of getters and constructors end here. How values are written and read depends on the version of
    // the movie whose code runs: that is the one to which the data belong, whoever sets the work off.
    template <class Body>
    Exception* guarded(Body body) {
        // Has to stand before the body starts, as it makes movie_ the calling code for everything
        // that runs inside.
        const PseudoFrame frame(top_->core(), nullptr, movie_);
        // Null means that the body came to its end. Otherwise it stopped at the error, and what it
        // had done up to there stays done, so bodies should do what can fail before they change
        // anything.
        return tryScript(top_->core(), Catch::kSwallow, body);
    }

    GCRefCounted* dataObject() const override { return data_; }
    bool hasOtherClasses() const override { return movie_->domainEnv != &top_->currentDomainEnv(); }
    void detach() override {
        if (SharedObjectObject* const object = object_.get()) object->openRecord = nullptr;
        object_.set(nullptr);
    }
    // Puts a new object in place of the old one and does not empty that. A script that has kept
    // the earlier `data` holds an object that is no longer stored or sent.
    void createData() override { data_ = top_->newPlainObject(Shape::kUsualRoom); }
    std::optional<Image> encode() override;
    Image encodeWithout(const std::vector<std::string>& leftOut, String*& current);
    std::optional<uint32_t> readData(std::span<const uint8_t> data,
                                     std::optional<uint32_t> missingFrom) override;
    void removeMember(const std::string& name) override { data_->deleteAtomProperty(keyOf(name)); }

    bool isAmf0() const { return objectEncoding < DataFormat::kAmf3; }
    uint8_t stateOf(String* name) const {
        // Asking for emptiness first spares the conversion to UTF-8 for objects that have no
        // states at all. A member without an entry counts as confirmed.
        const auto state = memberStates.empty() ? memberStates.end() : memberStates.find(name->toUTF8());
        return state == memberStates.end() ? uint8_t(kConfirmed) : state->second;
    }

    Member<PlayerToplevel> top_;
    Member<PlayerCodeContext> movie_;  // that has opened it
    // Does not keep the script's object alive; the object's destructor clears it.
    HiddenRef<SharedObjectObject> object_;
    Member<ScriptObject> data_;
    Member<ArrayObject> syncList_;  // for the next event; null: nothing

    // At a server: the members' values as last seen, and what the objects among them held.
    static constexpr Atom kSomeObject = Atom::nullNamespace();  // which no script has
    // Keyed as the data's own table is, so integers stand for index names. Simple members have
    // their value here, objects kSomeObject.
    Member<HeapHashtable> seen_;
    // The message bytes of members that are objects, by name. noteValue() drops the entry when a
    // simple value takes the object's place.
    std::unordered_map<std::string, std::vector<uint8_t>> encodings_;
};

// Getters may run. A member that cannot be written is left out, and the author is told.
std::optional<SharedObject::Image> Ork2SharedObject::encode() {
    std::vector<std::string> leftOut;
    // At the end of a movie no script has run for long.
    if (PlayerVmCore& core = top_->vm(); !core.isRunning()) startScriptTimer(core);
    // Each failure names one member, which the next round leaves out. With members a, b and c, and
    // a getter in b that throws, the first round stops with current at b, and the second writes a
    // and c. The image then lists b as left out.
    for (;;) {
        std::optional<Image> image;
        String* current = nullptr;
        const Exception* const error = guarded([&] { image = encodeWithout(leftOut, current); });
        if (!error) {
            image->leftOut = std::move(leftOut);
            return image;
        }
        // No image comes of an error that scripts may not catch, nor of one before the first
        // member, when there is no name that could be left out.
        if (error->uncatchable || !current) return std::nullopt;
        tellError(top_->core(), *error);
        leftOut.push_back(current->toUTF8());
    }
}

SharedObject::Image Ork2SharedObject::encodeWithout(const std::vector<std::string>& leftOut,
                                                    String*& current) {
    Unwound<AmfWriter> writer(*top_, objectEncoding);
    writer->outlivesErrors = true;
    writer->dates = AmfDates::kNumbered;
    beginObjectFile(writer->stream, serverWord, request.name);
    writer->stream.writeU32(objectEncoding);
    // readData() does the same for AMF0. The two have to agree, or references within the data
    // would be resolved differently from how they were written.
    if (isAmf0()) writer->beginWithin(data_);
    // The members begin here, right behind the encoding. Both uses below count on that: whether
    // there are any data, and where the number of the form lies.
    const size_t start = writer->stream.bytes.size();
    CollectedList<AtomField> names(top_->gc());  // getters may change the object
    for (int32_t i = 0; (i = data_->nextNameIndex(i, &i));) names.add(data_->nextName(i));
    for (const Atom each : names) {
        // Set before anything of this member can throw, since encode() blames whichever name
        // stands here.
        current = top_->core().string(each);
        if (!leftOut.empty() && std::ranges::count(leftOut, current->toUTF8())) continue;
        const Atom value = top_->getPublicProperty(data_->atom(), current);
        if (writer->isLeftOut(value)) continue;
        writer->writeName(current);
        writer->writeValue(value);
        // Each member ends with its state, so a change that the server has not confirmed is still
        // known after the file is read again.
        writer->stream.writeU8(stateOf(current));
    }
    // The image is thrown away and written anew, as it has begun in the wrong encoding. This
    // happens once at most: isAmf0() is false in the inner call.
    if (isAmf0() && writer->needsAmf3() && !isEncodingChosen) {
        objectEncoding = DataFormat::kAmf3;
        return encodeWithout(leftOut, current);
    }
    // Has to be taken before endObjectFile() gets the stream, so that only members count.
    const bool hasData = writer->stream.bytes.size() > start;
    if (writer->hasUnclearReferences()) {
        // Overwrites the encoding word written above, which ends where the members start: with
        // start at 40 and a form of four bytes, bytes 36 to 39. Nothing may be written between
        // that word and start.
        writer->stream.replaceNumber(start - sizeof(AmfDataForm), uint32_t(AmfDataForm::kAmf0OfSecondMachine),
                                     sizeof(AmfDataForm));
    }
    endObjectFile(writer->stream, file.shortened, unread);
    noteParts(*writer);
    return {std::move(writer->stream.bytes), hasData};
}

// Behind an object that writes itself, and cannot be read, nothing else can be.
std::optional<uint32_t> Ork2SharedObject::readData(std::span<const uint8_t> data,
                                                   std::optional<uint32_t> missingFrom) {
    // Counts members that were read whole. If reading fails in the fourth, 3 is returned. A call
    // with missingFrom at 3 then reads the first three again without storing them, and adds from
    // the fourth on those that the data do not have yet.
    uint32_t readMembers = 0;
    Exception* const error = guarded([&] {
        Unwound<AmfReader> reader(*top_, data);
        reader->outlivesConstructors = reader->readsAllVersions = true;
        const auto form = AmfDataForm(DataIO::read<uint32_t>(*top_, *reader));
        // Any form below kAmf3 is read as AMF0, so the encoding of the file decides and not the
        // one the object had.
        const uint32_t encoding = form >= AmfDataForm::kAmf3 ? DataFormat::kAmf3 : 0;
        reader->areDatesCounted = form != AmfDataForm::kAmf0OfFirstMachine;
        // It is kept as it was written.
        objectEncoding = missingFrom ? std::max(objectEncoding, encoding) : encoding;
        if (encoding < DataFormat::kAmf3) reader->beginWithin(data_);
        for (; reader->bytesAvailable(); ++readMembers) {
            String* const name = reader->readName(encoding);
            const Atom value = reader->readValue(encoding);
            // The state byte has to be read for local objects, too, so it comes first in the
            // condition. Were isLocal() asked before it, the byte would stay unread and be taken
            // for the start of the next name.
            if (DataIO::read<uint8_t>(*top_, *reader) && !isLocal()) memberStates[name->toUTF8()] = kChanged;
            // Skipped only after name, value and state have been read, because the next member
            // begins behind them. Members that the script has set meanwhile win over the file.
            if (missingFrom && (readMembers < *missingFrom || hasMember(name->toUTF8()))) continue;
            data_->setAtomProperty(name->atom(), value);
        }
    });
    if (!error) return std::nullopt;
    tellError(top_->core(), *error);
    // A second reading may fail earlier than the first. If it gets through 2 members where 3 were
    // known, the answer stays 3.
    return std::max(readMembers, missingFrom.value_or(0));
}

// --- At a server

// Nothing tells of a store into the data. Simple values show by themselves that they are others; anything may
// have changed in an object.
void Ork2SharedObject::noteChangedObjects() {
    guarded([&] {
        CollectedList<AtomField> objects(top_->gc());  // their getters may change the data
        for (int32_t i = 0; (i = data_->nextNameIndex(i, &i));) {
            const Atom name = data_->nextName(i), value = data_->nextValue(i);
            value.isObject() ? void(objects.add(name)) : noteValue(name, value);
        }
        for (const Atom name : objects) noteContent(name);
        // Comes last, so that members which a getter has just removed are noticed in the same
        // pass.
        noteDeletions();
    });
}

void Ork2SharedObject::noteValue(Atom name, Atom value) {
    const Hashtable::Pair* const pair = seen_->find(name);
    // A name not seen before is treated like one that held an object. The value here is simple and
    // so differs from the marker, and both cases count as a change, even if the value is
    // undefined.
    const Atom seen = pair ? pair->value.get() : kSomeObject;
    // Atoms can differ though the values are equal, as with 5 held as an integer and as a double;
    // strict equality settles that. From 5 to "5" is a change. The marker is no script value and
    // is kept out of that comparison.
    if (seen == value || (seen != kSomeObject && top_->core().stricteq(seen, value))) return;
    const std::string text = top_->core().string(name)->toUTF8();
    // The bit is added to the state, so what was known about an earlier change is not lost.
    memberStates[text] |= kChanged;
    encodings_.erase(text);
    takeAsSeen(name, value);
}

void Ork2SharedObject::noteContent(Atom name) {
    const Atom value = data_->getAtomProperty(name);
    Unwound<std::string> text(top_->core().string(name)->toUTF8());
    // Getters run here and may throw, so this comes before the tables are touched. An object that
    // cannot be written leaves its entries as they were.
    Unwound<std::vector<uint8_t>> bytes(encodingOf(value));
    // An object seen for the first time gets an empty entry here. Its encoding is not empty, so it
    // counts as changed.
    std::vector<uint8_t>& known = encodings_[*text];
    if (known != *bytes) memberStates[*text] |= kChanged;
    known = std::move(*bytes);
    takeAsSeen(name, value);
}

void Ork2SharedObject::noteDeletions() {
    for (int32_t i = 0; (i = seen_->nextIndex(i, &i));) {
        const Atom name = seen_->keyAt(i);
        if (data_->hasAtomProperty(name)) continue;
        const std::string text = top_->core().string(name)->toUTF8();
        // A deletion is marked like any other change. writeChanges() finds no such member in the
        // data and makes a removal of it.
        memberStates[text] |= kChanged;
        encodings_.erase(text);
        // Without this the same deletion would be marked again in each later pass.
        seen_->remove(name);
    }
}

std::vector<uint8_t> Ork2SharedObject::writeChanges() {
    enum : uint8_t { kRequestChange = 3, kRequestRemoval = 10 };
    // Must come first: it sets the states the loop goes by, and brings encodings_ up to date for
    // the objects sent below.
    noteChangedObjects();
    Unwound<AmfDataWriter> events;
    for (auto& [name, state] : memberStates) {
        // Compares with kChanged exactly and does not test for the bit. A member whose state holds
        // other bits as well is not sent in this call.
        if (state != kChanged) continue;
        state = kSent;
        const Atom value = hasMember(name) ? memberOf(name) : Atom::undefined();
        // A member set to null or undefined is sent as a removal, the same as one that has been
        // deleted.
        const bool isThere = !value.isNullOrUndefined();
        Unwound<AmfDataWriter> content;
        content->writeString(name);
        // Objects go out with the very bytes that the comparison has kept, so what is sent and
        // what counts as seen cannot differ. For simple values none are kept, and they are encoded
        // now.
        if (isThere) content->writeBytes(value.isObject() ? encodings_[name] : encodingOf(value));
        events->writeU8(isThere ? kRequestChange : kRequestRemoval);
        // The length stands before the content, which is why that has a writer of its own. Content
        // of 9 bytes makes an event of 1 + 4 + 9 = 14.
        events->writeU32(uint32_t(content->bytes.size()));
        events->writeBytes(content->bytes);
    }
    return std::move(events->bytes);
}

void Ork2SharedObject::addSyncInfo(const char* code, const std::string* name, Atom oldValue) {
    // The list begins with its first entry and grows until tellSync() takes it, so several changes
    // can share one event.
    if (!syncList_) syncList_ = ArrayObject::make(*top_);
    ScriptObject* const info = top_->newObject();
    auto add = [&](const char* member, Atom value) {
        info->setAtomProperty(top_->core().internStringUTF8(member)->atom(), value);
    };
    if (name) add("name", top_->toAtom(std::string_view(*name)));
    add("code", top_->toAtom(code));
    // Left out when undefined, so a script cannot tell a member that was undefined from one that
    // was not there.
    if (!oldValue.isUndefined()) add("oldValue", oldValue);
    syncList_->push(info->atom());
}

void Ork2SharedObject::takeFromServer(const std::string& name, std::span<const uint8_t> value,
                                      const char* code) {
    guarded([&] {
        Unwound<AmfReader> reader(*top_, value);
        reader->readsAllVersions = true;
        // Reading comes first because it can fail, and then neither the data nor the list has
        // changed.
        const Atom taken = reader->readAmf0();
        // The old value has to be fetched before the store overwrites it. If hp goes from 10 to 7,
        // the entry says oldValue 10, and 7 becomes both the member and the value last seen. The
        // next comparison thus finds nothing to send.
        addSyncInfo(code, &name, hasMember(name) ? memberOf(name) : Atom::undefined());
        data_->setAtomProperty(keyOf(name), taken);
        takeAsSeen(keyOf(name), taken);
        // For an object the marker in seen_ is not enough. Without its bytes noteContent() would
        // find a difference and send the server's own value back.
        if (taken.isObject()) encodings_[name] = encodingOf(taken);
    });
}

void Ork2SharedObject::confirmChange(const std::string& name) {
    // Only adds to the list for the event; the member's state is not touched here.
    guarded([&] { addSyncInfo("success", &name); });
}

// What a script has deleted is gone here already.
bool Ork2SharedObject::removeFromServer(const std::string& name) {
    // False when the name is unknown both to the data and to the states. A member that the script
    // has deleted itself still has its state, so the server's answer to that is reported, too.
    if (!hasMember(name) && !memberStates.contains(name)) return false;
    encodings_.erase(name);
    guarded([&] {
        // Forgotten along with the member, or noteDeletions() would take the server's removal for
        // one by the script and send it again.
        seen_->remove(keyOf(name));
        data_->deleteAtomProperty(keyOf(name));
        addSyncInfo("delete", &name);
    });
    return true;
}

void Ork2SharedObject::clearFromServer() {
    createData();
    // Otherwise all members of the old object would look deleted by the script in the next
    // comparison.
    forgetSeen();
    guarded([&] { addSyncInfo("clear", nullptr); });
}

void Ork2SharedObject::tellSync(bool mustNotify) {
    SharedObjectObject* const object = object_.get();
    if (!object || (!syncList_ && !mustNotify)) return;
    // When an event is due without any changes, listeners get an empty list and not null.
    ArrayObject* const list = syncList_ ? syncList_.get() : ArrayObject::make(*top_);
    // Let go before the event is dispatched: what its listeners set off starts a new list and does
    // not grow the one they are reading.
    syncList_ = nullptr;
    dispatchSyncEvent(*object, list);
}

// --- The class

SharedObjectObject::SharedObjectObject(VTable* vtable, ScriptObject* prototype)
    : NetEndpointObject(vtable, prototype) {
    // Objects of this class come from findOrOpen(), by constructInternal(). This refuses
    // construction in other ways.
    PlayerToplevel::of(this).requireInternalConstruction(traits());
}

SharedObjectObject::~SharedObjectObject() {
    if (openRecord) openRecord->forgetScriptObject();
}

Ork2SharedObject& SharedObjectObject::record() {
    // Null once the record has been detached. A script can still hold the object then, and gets an
    // error from its members.
    if (!openRecord) toplevel().throwError(ErrorId::kInvalidSharedObject);
    return *openRecord;
}

// Asking again for what is open gives the same object, so two parts of a movie share one set of
// data.
static SharedObjectObject* findOrOpen(NativeCall& call, const SharedObjectRequest& request) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    SecurityContext& context = top.currentSecurityContext();
    SharedObjects& objects = StorageState::of(top.player()).objects;
    if (SharedObject* const found = objects.find(context, request, SharedObject::Machine::kOrk2)) {
        auto& record = static_cast<Ork2SharedObject&>(*found);
        // The record is open but its script object is gone. A new one is shown before reopen(), so
        // that a status sent from there finds a listener.
        if (!record.scriptObject()) {
            record.showIn(*top.constructInternal<SharedObjectObject>(SharedObjectNatives::kClass));
            record.reopen();
        }
        // Whether there is a file was settled when the record was opened. If that was without one
        // and the request now names a local path, the caller gets the open object all the same,
        // along with an error status.
        if (record.hasFile() != (request.isLocal() || request.localPath))
            record.sendStatus({"SharedObject.BadPersistence", true});
        return record.scriptObject();
    }
    // The object is made before the record, whose constructor ties the two together.
    auto* const object = top.constructInternal<SharedObjectObject>(SharedObjectNatives::kClass);
    if (!objects.open(*gcNew<Ork2SharedObject>(top.gc(), 0, *object, context), request))
        top.throwError(ErrorId::kSharedObjectCreateFailed);
    return object;
}

SharedObjectObject* SharedObjectNatives::getLocal(NativeCall& call, ClassClosure*, String* name,
                                                  String* localPath, bool secure) {
    PlayerToplevel::of(call).checkNullArgument(name, "name");
    Unwound<SharedObjectRequest> request;
    request->name = name->toUTF8();
    // Null leaves the path unset, which is not the same as an empty path.
    if (localPath) request->localPath = localPath->toUTF8();
    request->isSecure = secure;
    return findOrOpen(call, *request);
}

SharedObjectObject* SharedObjectNatives::getRemote(NativeCall& call, ClassClosure*, String* name,
                                                   String* remotePath, Atom options, bool secure) {
    PlayerToplevel::of(call).checkNullArgument(name, "name");
    Unwound<SharedObjectRequest> request;
    request->name = name->toUTF8();
    request->serverUri = remotePath ? serverUriIn(remotePath->toUTF8()) : "";
    if (options.isString()) request->localPath = call.core.string(options)->toUTF8();
    // A string asks for both, a copy at the server and a file under that path. The value true asks
    // for the server alone. Anything else means neither, also 1, since nothing is converted to a
    // boolean.
    request->isKeptByServer = options.isString() || options == Atom::fromBool(true);
    request->isSecure = secure;
    return findOrOpen(call, *request);
}

Atom SharedObjectNatives::get_data(NativeCall&, SharedObjectObject* self) {
    return self->record().data()->atom();
}

Atom SharedObjectNatives::get_client(NativeCall&, SharedObjectObject* self) {
    return self->client;
}

void SharedObjectNatives::set_client(NativeCall&, SharedObjectObject* self, Atom value) {
    self->setClient(value);
}

uint32_t SharedObjectNatives::get_objectEncoding(NativeCall&, SharedObjectObject* self) {
    return self->record().objectEncoding;
}

void SharedObjectNatives::set_objectEncoding(NativeCall& call, SharedObjectObject* self, uint32_t value) {
    // 0 and AMF3 are the whole choice; 1, for example, throws and leaves the encoding as it was.
    if (value != 0 && value != DataFormat::kAmf3)
        call.toplevel().throwArgumentError(ErrorId::kNotAcceptedValue, "objectEncoding");
    self->record().objectEncoding = value;
    // From now on encode() keeps to AMF0 if that was chosen, and no longer changes to AMF3 for
    // values that need it.
    self->record().isEncodingChosen = true;
}

void SharedObjectNatives::setDirty(NativeCall& call, SharedObjectObject* self, String* name) {
    PlayerToplevel::of(call).checkNullArgument(name, "name");
    Ork2SharedObject& record = self->record();
    // Marks the member even if the comparison finds no difference, so it is sent once more. A
    // local object has no server and needs no mark.
    if (!record.isLocal()) record.memberStates[name->toUTF8()] |= SharedObject::kChanged;
}

Atom SharedObjectNatives::flush(NativeCall& call, SharedObjectObject* self, int32_t minDiskSpace) {
    const SharedObject::Flush result = self->record().flush(true, minDiskSpace);
    if (result == SharedObject::Flush::kFailed) call.toplevel().throwError(ErrorId::kSharedObjectFlushFailed);
    // Three outcomes reach the script: an error for a failed flush, the string "pending" for one
    // that is not decided yet, and true for the rest.
    return result == SharedObject::Flush::kPending ? PlayerVmCore::of(call.core).name<"pending">()->atom()
                                                   : Atom::fromBool(true);
}

void SharedObjectNatives::close(NativeCall&, SharedObjectObject* self) {
    // The data are written before the link is closed. The object keeps its record, so `data` can
    // be read afterwards.
    self->record().flush(true);
    if (self->record().link) self->record().link->close();
}

void SharedObjectNatives::connect(NativeCall& call, SharedObjectObject* self, NetConnectionObject* connection,
                                  String* parameters) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(connection, "connection");
    Ork2SharedObject& record = self->record();
    // Keeps null apart from an empty string: only a string that was given fills the optional.
    Unwound<std::optional<std::string>> parameter;
    if (parameters) *parameter = parameters->toUTF8();
    // Saves what the file should hold before the server gets to change the data.
    if (record.hasFile()) record.flush(true);
    if (!SharedObjectLink::of(record, &top.currentMovie()).connect(*connection->record, *parameter)) {
        top.throwError(ErrorId::kSharedObjectConnectFailed);
    }
}

// The first argument is the handler's name, which is AMF0 as in all messages.
void SharedObjectNatives::send(NativeCall& call, SharedObjectObject* self, Rest arguments) {
    Ork2SharedObject& record = self->record();
    // Without a link, or without a handler's name, the call does nothing and throws no error.
    if (!record.link || arguments.empty()) return;
    Unwound<AmfDataWriter> data;
    data->writeStringValue(call.core.string(arguments[0])->toUTF8());
    data->writeBytes(*Unwound<std::vector<uint8_t>>(
        writeMessageValues(PlayerToplevel::of(call), record.messageEncoding(), arguments.subspan(1))));
    record.link->send(data->bytes);
}

void SharedObjectNatives::setFps(NativeCall& call, SharedObjectObject* self, double fps) {
    // Takes the link by SharedObjectLink::of(), as connect() does, and does not ask for an
    // existing one like send(). The rate can thus be set before the object is connected.
    SharedObjectLink::of(self->record(), &PlayerToplevel::of(call).currentMovie()).setFps(fps);
}

uint32_t SharedObjectNatives::getSize(NativeCall&, SharedObjectObject* self) {
    return self->record().size();
}

void SharedObjectNatives::clear(NativeCall&, SharedObjectObject* self) {
    self->record().clear();
}

}  // namespace ork2
