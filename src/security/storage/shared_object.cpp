/*
 * Loads, saves and merges the data of shared objects, and keeps the list of those that a player
 * has open. SharedObjects::open() finds the file and hands its content to load(). flush() encodes
 * the data and compares them with saved_; if they must be written and there is room, write()
 * merges them with what the file holds by then. Encoding and reading may run scripts that change
 * the list, so Use holds a record in place and forEach() goes by id. Collections note which
 * records scripts still reach, and service() saves and drops the rest. The functions in the middle
 * decide which folder and file a movie may use.
 */
#include "security/storage/shared_object.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <utility>

#include "foundation/clock.h"
#include "foundation/host_name.h"
#include "foundation/platform_path.h"
#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "memory/root_region.h"
#include "memory/script_thread.h"
#include "net/streaming/shared_object_link.h"
#include "player/core/collections.h"
#include "player/core/devices.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "security/scoped_context.h"
#include "security/storage/object_file.h"
#include "security/storage/storage_state.h"
#include "security/storage/stored_members.h"

// Keeps the script object, which hears the answer.
class SharedObject::Listener final : public GCRootRegion {
  public:
    // The collector scans a root region itself, so holding the object in a member is enough;
    // nothing has to read it.
    explicit Listener(GCRefCounted* object) : GCRootRegion(GC::of(object)), object_(object) {}

  private:
    const Member<GCRefCounted> object_;
};

SharedObject::SharedObject(Player& player, SecurityContext& owner, Machine machine)
    : player(player),
      owner(&owner),
      machine(machine),
      id(StorageState::of(player).nextObjectId++),
      parts_(player.gc) {}

// Defined here because the header only declares Listener, and the unique_ptr to it needs the whole
// type to delete it.
SharedObject::~SharedObject() = default;

// The parts may belong to others, who outlive the movie. They must not keep it in memory.
bool SharedObject::isReached() {
    const auto isMarked = [](const GCFinalizable* object) { return object && GC::isMarked(object); };
    if (isMarked(scriptObject()) || (link && link->isHeard())) return true;
    return isLocal() &&
           (isMarked(dataObject()) || (isMarked(owner) && std::ranges::any_of(parts_, isMarked)));
}

void SharedObject::noteReach() {
    if (isReached()) return setReached();
    // Without a list of the parts, a script may still hold one of them unseen, so the first miss
    // gives only kUnsure. service() then saves, which lists the parts, and asks for another
    // collection. If that one finds none of them marked, the answer is kLost.
    reach_ = knowsParts_ ? Reach::kLost : Reach::kUnsure;
}

bool SharedObject::isLost() const {
    if (!isLocal()) return reach_ != Reach::kReached || !scriptObject();
    // Data without objects inside leave nothing that a script could still hold, so kUnsure is
    // enough to let them go.
    return reach_ == Reach::kLost || (reach_ == Reach::kUnsure && parts_.empty());
}

// --- Saving

// Of one object, while its data are written.
class SharedObject::Encoding final : private UnwindScope {
  public:
    explicit Encoding(SharedObject& object) : object_(object) { object.isEncoding_ = true; }
    ~Encoding() override { object_.isEncoding_ = false; }

  private:
    SharedObject& object_;
};

// A script that was stopped must not keep its movie's data from being saved, and however long they are, they
// are written whole or not at all. Getters of the data may save other objects, which gives them no more time.
std::optional<SharedObject::Image> SharedObject::encodeWhole() {
    // A getter of these data may call flush() or size() on the same object. It gets nothing
    // instead of an endless recursion: flush() fails and size() is 0.
    if (isEncoding_) return std::nullopt;
    // Asked before Encoding sets this object's own flag, which would otherwise make each encoding
    // look like a nested one.
    const bool isWithinOther = StorageState::of(player).objects.isEncoding();
    const Use use(*this);
    const Encoding encoding(*this);
    const CalleeRights rights(player, owner);
    std::optional<ScopedFlag> goesOn;
    const Moment scriptStart = player.scriptRun.scriptStartTime;
    if (!isWithinOther) {
        goesOn.emplace(player.scriptRun.abortScripts, false);
        // The time limit starts anew for the outermost encoding only. A nested one goes on with
        // the time of the outer one, so getters cannot win time by saving further objects.
        player.scriptRun.scriptStartTime = Moment::now();
    }
    std::optional<Image> image = encode();
    player.scriptRun.scriptStartTime = scriptStart;
    // Parts that could not be read count as data. Otherwise a file whose readable part is empty
    // would be removed along with them.
    if (image) image->hasData |= !unread.empty();
    // The flag was cleared above for the outermost encoding, so if it is set here, scripts were
    // stopped meanwhile and the image may be incomplete.
    return player.scriptRun.abortScripts ? std::nullopt : std::move(image);
}

uint32_t SharedObject::size() {
    const std::optional<Image> image = encodeWhole();
    return image && image->hasData ? uint32_t(image->bytes.size()) : 0;
}

SharedObject::Flush SharedObject::flush(bool mayAsk, double neededBytes) {
    assert(script_thread::isCurrent());
    std::optional<Image> image = hasFile() ? encodeWhole() : std::nullopt;
    if (isUnread_ && image && !image->hasData) {  // the movie has put nothing in the place of what is there
        if (const std::optional<Saved> found = readFile()) {
            load(*found);
            image = encodeWhole();
        }
    }
    // Still unread means that a new attempt has failed, or that the movie has put in data without
    // ever seeing the file. Either way the file stays as it is.
    if (!image || isUnread_) return Flush::kFailed;
    const bool hasChanged = mustWrite_ || isDeleted_ || image->bytes != saved_->bytes;
    // Written as a negation so that NaN, for which each comparison is false, counts as no request
    // for room.
    if (!hasChanged && !(neededBytes > 0)) return Flush::kStored;

    SettingsManager& settings = StorageState::of(player).settings;
    const StorageLimit limit = settings.storageLimit(*owner);
    if (!hasChanged && (limit.isUnlimited() || double(limit.bytes) > neededBytes)) return Flush::kStored;
    if (!limit.isUnlimited()) {
        const int64_t used = storageUsed(*player.globals, file.siteFolders, file.existing);
        const double size = image->hasData ? double(image->bytes.size()) : 0;
        // The cap keeps the conversion to an integer defined for an infinite or huge request. With
        // NaN, std::max returns its first argument, so the size alone counts.
        const int64_t needed = int64_t(std::min(std::max(size, std::trunc(neededBytes)), double(INT32_MAX)));
        // With a limit of 102400 bytes and 60000 in use, 50000 more make 110000, so the user is
        // asked. Without data `needed` is 0 and the test is skipped: a cleared object can be
        // removed even where nothing may be stored.
        if (needed > 0 && used + needed > limit.bytes) {
            if (!mayAsk || limit.isFinal) return Flush::kFailed;
            if (GCRefCounted* const object = scriptObject()) listener_ = std::make_unique<Listener>(object);
            settings.requestStorage(*owner, needed, id);
            return Flush::kPending;
        }
    }
    return write(*image) ? Flush::kStored : Flush::kFailed;
}

// Nothing: it cannot be read. Only what is at the path can be newer than this object's own.
std::optional<SharedObject::Saved> SharedObject::readFile() const {
    const std::optional<int64_t> time = storedFileTime(file.path);
    std::optional<std::vector<uint8_t>> bytes =
        readStoredFile(time == saved_->time ? file.existing : file.path);
    if (!time || !bytes) return std::nullopt;
    return Saved{std::move(*bytes), *time};
}

// Nothing: this object's own file is the right one. So it always is for the player's own pages, and when the
// movie has cleared the object.
std::optional<MergedObject> SharedObject::mergedWithFile(const Image& own, const Saved& there) const {
    using Since = ObjectVersions::Since;
    // load() also sets mustWrite_ when a file has to move to its new place. That is no clearing by
    // the movie, so mustMove lets the merge go on.
    if (!isLocal() || owner->isTrusted() || (mustWrite_ && !file.mustMove)) return std::nullopt;
    // The order of the tests matters. If this object last saw time 120 and there is 0 now, the
    // file was removed; at 140 it was replaced. After fileDeleted() the known time is 0, so 0 is
    // untouched and 140 is a file made anew.
    const Since since = there.time == saved_->time ? Since::kUntouched
                        : !there.time              ? Since::kRemoved
                        : isDeleted_               ? Since::kMadeAnew
                                                   : Since::kReplaced;
    return mergeObjectFiles({saved_->bytes, own.bytes, own.leftOut, there.bytes, since, yields_},
                            machine == Machine::kOrk2);
}

void SharedObject::takeOver(const MergedObject& merged) {
    if (merged.changes.empty() && merged.removed.empty()) return;
    const Use use(*this);
    const CalleeRights rights(player, owner);
    for (const std::string& name : merged.removed) removeMember(name);
    if (!merged.changes.empty()) readData(merged.changes);
    // What came from the file is now part of this object's own encoding. Without the new
    // comparison base, the next flush() would take it for a change of the movie.
    if (std::optional<Image> image = encodeWhole()) saved_->bytes = std::move(image->bytes);
}

// The newest goes last: no older one ever comes back in its place.
static bool removeFiles(const StoredFile& file) {
    // all_of stops at the first failure, so the newest file stays as long as an older one could
    // not be removed.
    return std::ranges::all_of(file.olderPaths, removeStoredFile) && removeStoredFile(file.path);
}

bool SharedObject::write(const Image& own) {
    // Held from reading to noting the new time, so that no other window that takes the lock can
    // write in between and have its changes lost.
    std::optional<StoredFolderLock> lock(file.path);
    const std::optional<Saved> there = readFile();
    if (!there) return false;
    const std::optional<MergedObject> merged = mergedWithFile(own, *there);
    const bool hasData = merged ? merged->hasData : own.hasData;
    if (hasData ? !writeStoredFile(file.path, merged ? merged->file : own.bytes) : !removeFiles(file))
        return false;
    // The file at the old place goes only after the new one has been written, so a failed write
    // loses nothing.
    if (std::exchange(file.mustMove, false)) removeStoredFile(file.existing);
    file.existing = hasData ? file.path : "";
    // Not the merged bytes: later changes are found by comparing with what this object encodes
    // itself. takeOver() renews them if the merge brought something in.
    saved_->bytes = own.bytes;
    saved_->time = storedFileTime(file.path).value_or(0);
    for (SharedObject* each : StorageState::of(player).objects.all()) {
        // Other records of this window on the same file move along if they knew the time before
        // this write. If the file goes from 120 to 130 here, a record with 120 gets 130, and
        // saveAll() does not take this write for that of another window.
        if (each->ownTime_ == there->time && equalsNoCase(each->file.path, file.path))
            each->ownTime_ = saved_->time;
    }
    ownTime_ = saved_->time;
    mustWrite_ = isDeleted_ = false;
    // Released first, because taking over the merged members may run scripts, and these may save
    // to the same folder.
    lock.reset();
    if (merged) takeOver(*merged);
    return true;
}

SharedObject::Flush SharedObject::saveRest() {
    // flush() always writes after a deletion by the user. So this compares first: data that are
    // the same as when they were deleted do not come back just because the movie ends.
    const std::optional<Image> image = isDeleted_ ? encodeWhole() : std::nullopt;
    return image && image->bytes == saved_->bytes ? Flush::kStored : flush(false);
}

void SharedObject::fileDeleted() {
    // Remembers the data as they are at the deletion, for the comparison in saveRest().
    if (std::optional<Image> image = encodeWhole()) saved_->bytes = std::move(image->bytes);
    saved_->time = ownTime_ = 0;
    file.existing.clear();
    isDeleted_ = true;
    mustWrite_ = isUnread_ = false;
}

void SharedObject::clear() {
    assert(script_thread::isCurrent());
    createData();
    unread.clear();
    serverVersion = 0;
    memberStates.clear();
    if (isUnread_) return;  // the movie has not seen what it would delete
    // Empty data may equal what was last saved, so the flag forces the write. It stays set if the
    // write fails, and the next flush() tries again.
    mustWrite_ = true;
    flush(false);
}

void SharedObject::reloadIfReplaced() {
    // After clear(), the movie's decision stands until it has been carried out; a reload would
    // bring the old data back.
    if (mustWrite_ || (!isUnread_ && storedFileTime(file.path) == saved_->time)) return;
    const std::optional<Saved> found = readFile();
    if (!found) return;
    // Taking out the saved members one by one keeps the data object that scripts may hold. A new
    // one is made only when the names are not fully known or the file was never read.
    if (isUnread_ || !removeSavedMembers()) createData();
    load(*found);
}

// Scripts may hold the data, and go on to change them. False: the file does not tell the names of all
// members.
bool SharedObject::removeSavedMembers() {
    // Only names from the last saved state are removed, so members that the movie has added since
    // then stay.
    const std::optional<ObjectFile> known = parseObjectFile(saved_->bytes);
    if (!known) return false;
    const StoredMembers members(known->data);
    if (!members.isWhole) return false;
    const Use use(*this);
    const CalleeRights rights(player, owner);
    for (const StoredMember& each : members.all) removeMember(each.name);
    return true;
}

void SharedObject::reopen() {
    // Reloading replaces members, so changes are saved first, and if that fails the data stay as
    // they are. An unread object has nothing it could save and just tries to read again.
    if (isUnread_ || saveRest() == Flush::kStored) reloadIfReplaced();
}

void SharedObject::load(const Saved& there) {
    const Use use(*this);
    // readFile() has taken a new time from the path itself, so the data already lie in the right
    // place and need no move.
    if (there.time != saved_->time) {
        file.existing = file.path;
        file.mustMove = false;
    }
    saved_->time = ownTime_ = there.time;
    isUnread_ = isDeleted_ = false;
    const std::optional<ObjectFile> found = parseObjectFile(there.bytes);
    unread.clear();
    // A file that names another object is not taken in: the data stay without its members.
    if (found && equalsNoCase(withoutIdleParts(std::string(found->name)), withoutIdleParts(request.name))) {
        const CalleeRights rights(player, owner);
        serverWord = found->serverWord;
        // If the third of five members cannot be read, this is 2. The bytes are then kept with
        // that number, and encode() can write them back for a machine that understands them.
        const std::optional<uint32_t> readMembers = readData(found->data);
        // These come after the main data and add only members that are still missing, so they do
        // not replace what was just read.
        for (const UnreadData& each : found->unread) {
            if (const auto failedAt = readData(each.data, each.readMembers))
                unread.push_back({*failedAt, each.data});
        }
        if (readMembers) unread.push_back({*readMembers, {found->data.begin(), found->data.end()}});
    }
    // The base is what this machine writes for the data, not the bytes of the file. Another writer
    // may encode the same data differently, which must not look like a change.
    std::optional<Image> image = encodeWhole();
    if (!image) return;
    saved_->bytes = std::move(image->bytes);
    if (!file.mustMove || !image->hasData) return;  // what this machine cannot read stays where it is
    // The encoding equals the base just set, so without the flag flush() would see no reason to
    // write the file to its new place.
    mustWrite_ = true;
    flush(true);
}

// --- Whose objects

static bool isLocalMovie(const SecurityContext& context) {
    return context.rootUrl().scheme == Url::kLocal;
}

static StorageSite siteOf(SecurityContext& context) {
    const Url& url = context.rootUrl();
    PlatformPath path;
    // A file address that gives no path is handled like that of a host.
    if (!isLocalMovie(context) || !Url::fileUrlToPath(url.text.text(), path)) {
        const std::string movie = url.path.text();
        return {hostStorageFolder(context.settingsDomain().text()), movie.substr(0, movie.find('?'))};
    }
    const bool usesNetwork = context.sandboxType() == DomainRecord::kLocalWithNetwork;
    return {storageSiteOfUrl(usesNetwork ? "file:///localWithNet" : "file:///local").folder, path.utf8(),
            url.text.text()};
}

std::vector<std::string> storageSites(const std::string& url) {
    if (url != "file:///") return {storageSiteOfUrl(url).folder};
    return {storageSiteOfUrl("file:///local").folder, storageSiteOfUrl("file:///localWithNet").folder};
}

std::vector<std::string> storageSites(SecurityContext& context) {
    return isLocalMovie(context) ? storageSites("file:///") : std::vector{siteOf(context).folder};
}

std::string serverUriIn(const std::string& text) {
    std::string found = text;
    // Looks for an address within the query of the one found before, and the innermost wins. The
    // letters e, s and t after "rtmp" cover its variants, such as "rtmps" and "rtmpte". Without
    // any match the text itself is used up to its query.
    for (size_t at = text.find("rtmp"); at != text.npos; at = text.find("rtmp", at)) {
        const size_t end = text.find_first_not_of("est", at + 4);
        if (end == text.npos || text.compare(end, 3, "://")) break;
        found = text.substr(at);
        at = text.find('?', at);
        if (at == text.npos) break;
    }
    return found.substr(0, found.find('?'));
}

// Of the application, from "rtmp://host/application" or "rtmp:/application". Empty: it names none.
static std::string serverPathOf(const std::string& uri) {
    if (!matchPrefixNoCase(uri.c_str(), "rtmp")) return {};
    const size_t host = uri.find("://");
    const size_t start = host == uri.npos ? uri.find(":/") : uri.find('/', host + 3);
    if (start == uri.npos) return {};
    const std::string path = uri.substr(uri.find('/', start));
    return isStorageName(path.substr(1)) ? path : "";
}

static std::optional<StoragePlace> placeFor(Player& player, SecurityContext& context,
                                            const SharedObjectRequest& request) {
    if (context.isForSeveral()) return std::nullopt;  // none of them speaks for the others
    const bool isOffline = player.permissions.allowNetworkingMode == Permissions::kNoNetworking;
    if (isOffline && !(request.isLocal() && context.isTrusted())) return std::nullopt;
    // Both the code that asks and the movie at the root must have come over https, or one of them
    // could pass secure data on to the other.
    const bool isSecure = isHttps(context.url().text.text()) && isHttps(context.rootUrl().text.text());
    if (request.isSecure && !isSecure) return std::nullopt;
    const StorageSite site = siteOf(context);
    const std::string serverPath = serverPathOf(request.serverUri.value_or(""));
    if (!request.isLocal() && serverPath.empty()) return std::nullopt;
    std::optional<StoragePlace> place =
        storagePlace(site, {request.name, request.localPath, serverPath, request.isSecure});
    // The player's own settings belong to no movie, whatever its address.
    const auto isOfPlayer = [&](const std::string& path) { return isInSettings(*player.globals, path); };
    const bool isRefused = !context.isTrusted() && (isOfPlayer(joinPath(site.folder, site.moviePath)) ||
                                                    (place && isOfPlayer(place->olderFile)));
    return isRefused ? std::nullopt : std::move(place);
}

// --- The list

SharedObjects::SharedObjects(Player& player) : GCObserver(player.gc), player_(player) {}

// The data lead to the classes of their movie, and these often back to the script object. So the records are
// no roots. One that scripts cannot reach any more stays until it is saved.
void SharedObjects::keepAlive() {
    for (SharedObject* each : objects_) each->noteReach();
    // A second loop, because all records must be judged before one is marked: what a record keeps
    // alive would otherwise look as if scripts had reached it.
    for (SharedObject* each : objects_) player_.gc->markOrQueue(nullptr, each);
}

void SharedObjects::drop(SharedObject& object) {
    object.link = nullptr;
    object.listener_ = nullptr;
    object.detach();
    std::erase(objects_, &object);
}

SharedObject* SharedObjects::find(SecurityContext& context, const SharedObjectRequest& request,
                                  SharedObject::Machine machine) {
    SharedObjectRequest wanted = request;
    if (!request.isLocal()) wanted.localPath.reset();
    const std::optional<StoragePlace> place = placeFor(player_, context, wanted);
    if (!place) return nullptr;
    const auto isWanted = [&](const SharedObject* each) {
        const SharedObjectRequest& has = each->request;
        return each->machine == machine && equalsNoCase(each->key, place->key) &&
               has.isLocal() == request.isLocal() &&
               equalsNoCase(has.serverUri.value_or(""), request.serverUri.value_or("")) &&
               has.isKeptByServer == request.isKeptByServer && has.isSecure == request.isSecure;
    };
    if (std::ranges::none_of(objects_, isWanted)) return nullptr;
    // Script objects whose count has fallen to zero go now, so that isLost() does not take one of
    // them for living.
    player_.gc->reapZeroCountTable();
    SharedObject& found = **std::ranges::find_if(objects_, isWanted);
    if (!found.isLocal() && found.isLost()) {
        // Closes the connection and drops the record if it is free to go. The caller gets null and
        // makes a new one.
        service();
        return nullptr;
    }
    // What an unloaded movie has left behind is of its classes. The next one reads it with its own.
    const bool mustReopen =
        found.reach_ != SharedObject::Reach::kReached && !found.uses_ && found.hasOtherClasses();
    // Only a record whose changes are safely stored is dropped. If saving fails, the movie gets
    // the old record with its data, though they are of other classes.
    if (mustReopen && (found.isUnread_ || found.saveRest() == SharedObject::Flush::kStored)) {
        drop(found);
        return nullptr;
    }
    found.setReached();
    return &found;
}

bool SharedObjects::isEncoding() const {
    return std::ranges::any_of(objects_, &SharedObject::isEncoding_);
}

SharedObject* SharedObjects::withId(uint32_t id) const {
    const auto found = std::ranges::find(objects_, id, &SharedObject::id);
    return found == objects_.end() ? nullptr : *found;
}

bool SharedObjects::open(SharedObject& opened, const SharedObjectRequest& request) {
    assert(script_thread::isCurrent());
    opened.request = request;
    const bool isPlayersOwn = opened.owner->isTrusted();
    const std::optional<StoragePlace> place = placeFor(player_, *opened.owner, request);
    const auto refuse = [&] {
        opened.detach();
        return false;
    };
    if (!place && !isPlayersOwn) return refuse();
    if (place) opened.key = place->key;
    if (place && (request.isLocal() || request.localPath)) {
        // Runs a second time if another record uses the same file, since saving that one may have
        // created or moved it.
        const auto findFile = [&] {
            std::optional<StoredFile> file = isPlayersOwn ? findSettingsFile(*player_.globals, *place)
                                                          : findStoredFile(*player_.globals, *place);
            if (file) opened.file = std::move(*file);
            return opened.hasFile();
        };
        if (!findFile() && !isPlayersOwn) return refuse();
        bool isOpenElsewhere = false;
        forEach([&](SharedObject& each) {  // by the other machine, which may make the file only now
            if (!opened.hasFile() || !equalsNoCase(each.file.path, opened.file.path)) return;
            isOpenElsewhere = true;
            each.saveRest();
        });
        if (isOpenElsewhere) findFile();
    }
    // Listed before load(), because isEncoding() and keepAlive() know only listed records, and
    // load() already encodes. Standing in front, the newest record is also the one that find()
    // meets first.
    objects_.insert(objects_.begin(), &opened);
    opened.createData();
    if (!opened.hasFile()) return true;
    std::optional<SharedObject::Saved> found = opened.readFile();
    if (!found) found = opened.readFile();  // most network folders fail once
    // The object opens empty, but flush() does not write over the file until it could be read.
    opened.isUnread_ = !found;
    if (found) opened.load(*found);
    return true;
}

// Which gets the last changes.
static void leaveServer(SharedObject& object) {
    if (!object.link) return;
    const SharedObject::Use use(object);
    object.link->close();
}

void SharedObjects::service() {
    assert(script_thread::isCurrent());
    if (isEncoding())
        return;  // a getter of stored data asks: what goes now must have its own time to be saved
    // A record in use is in the middle of work on its data further up the stack, so its turn comes
    // in a later frame.
    forEach([&](SharedObject& object) {
        if (object.uses_) return;
        const bool wasReached = object.reach_ == SharedObject::Reach::kReached;
        if (std::exchange(object.mustSave_, false) || !wasReached) object.saveRest();
        if (wasReached && object.isLocal()) return;
        if (!object.isLost()) {
            // Saving has shown the parts. The next collection tells whether a script holds one of them.
            object.knowsParts_ = object.reach_ != SharedObject::Reach::kReached;
            if (object.knowsParts_) collections::ask(player_, Collection::kSparing);
            return;
        }
        leaveServer(object);
        drop(object);
    });
}

void SharedObjects::saveAll() {
    assert(script_thread::isCurrent());
    // Many movies set back what they store as they begin. A window that nobody has used must not win with
    // that over what other windows have saved.
    if (!player_.devices.windowIsUsed) {
        forEach([](SharedObject& object) {
            // If this window wrote the file last at 120 and finds 120, the changes are its own. At
            // 130 another window has saved since, and this one gives way in the merge.
            object.yields_ = storedFileTime(object.file.path) != object.ownTime_;
        });
    }
    forEach([](SharedObject& object) {
        object.saveRest();
        leaveServer(object);
    });
    while (!objects_.empty()) drop(*objects_.back());
}

void SharedObjects::finishFlush(uint32_t id, int64_t neededBytes) {
    SharedObject* const found = withId(id);
    if (!found) return;
    SharedObject& object = *found;
    // Taken out of the record but alive to the end, so the script object lasts until it has its
    // status. If the handler asks for room again, the new listener has its place free.
    const auto listener = std::move(object.listener_);
    const StorageLimit limit = StorageState::of(player_).settings.storageLimit(*object.owner);
    // The limit is checked here because flush(false) reports unchanged data as stored, even when
    // the room wanted for later was refused.
    const bool isStored = (limit.isUnlimited() || limit.bytes >= neededBytes) &&
                          object.flush(false) == SharedObject::Flush::kStored;
    object.sendStatus(isStored ? SharedObject::Status{"SharedObject.Flush.Success", false}
                               : SharedObject::Status{"SharedObject.Flush.Failed", true});
}

int64_t SharedObjects::bytesUsed(const std::vector<std::string>& sites) {
    int64_t used = 0;
    for (const std::string& site : sites) {
        // An empty name stands for no site and adds nothing.
        if (!site.empty()) used += storageUsed(*player_.globals, siteFolders(*player_.globals, site).current);
    }
    return used;
}

void SharedObjects::deleteSites(const std::vector<std::string>& sites) {
    assert(script_thread::isCurrent());
    for (const std::string& site : sites) {
        const SiteFolders folders = siteFolders(*player_.globals, site);
        if (site.empty() || folders.current.empty()) continue;
        deleteStorage(*player_.globals, folders.older);
        for (const std::string& folder : folders.current) deleteStorage(*player_.globals, folder);
        forEach([&](SharedObject& object) {
            const auto isSame = [](const std::string& a, const std::string& b) { return equalsNoCase(a, b); };
            const std::vector<std::string>& its = object.file.siteFolders;
            // The record stays open and scripts keep their data; only its link to the file is
            // reset. Sites are compared by folder, so each open object with a file in one of them
            // is told.
            if (std::ranges::find_first_of(its, folders.current, isSame) != its.end()) object.fileDeleted();
        });
    }
}
