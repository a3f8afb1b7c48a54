#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "memory/collected_list.h"
#include "memory/gc_observer.h"
#include "memory/unwind_scope.h"
#include "net/amf/stream.h"
#include "security/context.h"
#include "security/storage/object_file.h"
#include "security/storage/object_merge.h"
#include "security/storage/stored_files.h"

class Player;
class SharedObjectLink;
struct ClientCall;

// What a movie asks for.
struct SharedObjectRequest {
    bool isLocal() const { return !serverUri; }

    std::string name;
    std::optional<std::string> localPath = {};
    std::optional<std::string> serverUri =
        {};  // of the application that shares it; none: it lives on this machine
    bool isKeptByServer = false;
    bool isSecure = false;
};

// A named bag of script data that outlives its movie: in a file of this user, at a server, or both. Each
// script machine derives its own, with the data as its objects.
//
// It keeps the data alive, but not the script object that shows them: many movies keep only the data, or one
// object in them, and change that until they end. When the collector finds that scripts can reach nothing of
// it any more, the data are saved and the record goes. An object at a server goes with its script object,
// which lives at least as long as it is connected.
// What has changed is found by comparing encodings. Only that is written: the file may have changed, too, by
// another window, by the other script machine or by a newer movie, and may hold what this one cannot read.
class SharedObject : public GCFinalizable {
  public:
    enum class Machine { kOrk1, kOrk2 };

    SharedObject(Player& player, SecurityContext& owner, Machine machine);
    ~SharedObject() override;

    // Writes the file if something has changed. `neededBytes`: room that is wanted for later. With `mayAsk`
    // the user is asked for more room, and a status event brings the answer.
    enum class Flush { kFailed, kStored, kPending };
    Flush flush(bool mayAsk, double neededBytes = 0);
    uint32_t size();          // of the file; 0 without data
    void clear();             // the file goes, too
    void reloadIfReplaced();  // by another player
    void reopen();            // the data have a new script object
    bool isLocal() const { return request.isLocal(); }
    bool hasFile() const { return !file.path.empty(); }

    struct Status {
        const char* code;
        bool isError;
    };
    virtual void sendStatus(const Status& status) = 0;
    virtual GCRefCounted* scriptObject() const = 0;  // null: it has been collected

    Player& player;
    const Member<SecurityContext> owner;  // of the movie that has opened it
    const Machine machine;
    const uint32_t id;
    SharedObjectRequest request;
    std::string key;  // what it is found by
    StoredFile file;

    // Around work on the data that may run scripts, which may have the records cleared up: this one stays.
    class Use final : private UnwindScope {
      public:
        explicit Use(SharedObject& object) : object_(object) { ++object.uses_; }
        ~Use() override { --object_.uses_; }

      private:
        SharedObject& object_;
    };

    // Of an object at a server.
    uint32_t serverVersion = 0;                                              // of its data
    uint32_t serverWord = 0;                                                 // that the server wants back
    enum MemberState : uint8_t { kConfirmed = 0, kChanged = 1, kSent = 2 };  // the last two also together
    std::unordered_map<std::string, uint8_t> memberStates;  // of those that are not confirmed
    Member<SharedObjectLink> link;                          // null: it was never connected

    // What the link asks of the data. Values are AMF0, as in messages.
    virtual void noteChangedObjects() = 0;            // what lies deeper in a member has changed
    virtual std::vector<uint8_t> writeChanges() = 0;  // as requests; they are sent from now on
    virtual void takeFromServer(const std::string& name, std::span<const uint8_t> value,
                                const char* code) = 0;
    virtual void confirmChange(const std::string& name) = 0;
    virtual bool removeFromServer(const std::string& name) = 0;  // false: there is no such member
    virtual void clearFromServer() = 0;
    virtual void callHandler(const ClientCall& call) = 0;
    virtual void tellSync(bool mustNotify) = 0;  // "onSync", with all that these have brought about

  protected:
    struct Image {
        std::vector<uint8_t> bytes;  // of the file
        bool hasData;
        std::vector<std::string> leftOut = {};  // members that could not be written; the file keeps them
    };
    virtual GCRefCounted* dataObject() const = 0;
    virtual bool hasOtherClasses() const { return false; }  // than the code that runs
    virtual void detach() = 0;                  // from the script object, which is closed from now on
    virtual std::optional<Image> encode() = 0;  // nothing: the data cannot be written whole
    virtual void createData() = 0;
    // Answers how many members came before one that could not be read; nothing: it has read all. With
    // `missingFrom` it stores only those from that number on that the data have not got.
    virtual std::optional<uint32_t> readData(std::span<const uint8_t> data,
                                             std::optional<uint32_t> missingFrom = {}) = 0;
    virtual void removeMember(const std::string& name) = 0;
    std::optional<Image> encodeWhole();  // however long it takes

    std::vector<UnreadData> unread;  // encode() writes it, too

    void scriptObjectGone() { mustSave_ = true; }
    // For encode(): what the writer has met.
    template <class Writer>
    void noteParts(const Writer& writer) {
        if (reach_ == Reach::kReached) return;
        parts_.clear();
        writer.forEachObject([this](GCRefCounted* object) {
            if (object != dataObject()) parts_.add(object);
        });
    }

  private:
    friend class SharedObjects;

    class Encoding;
    class Listener;
    bool isReached();  // by scripts, in the collection that is going on
    void noteReach();  // in each collection
    void setReached() {
        reach_ = Reach::kReached;
        knowsParts_ = false;
    }
    bool isLost() const;
    struct Saved {
        std::vector<uint8_t> bytes;  // as the file has them
        int64_t time = 0;            // of the file
    };
    std::optional<Saved> readFile() const;
    void load(const Saved& there);
    bool removeSavedMembers();
    bool write(const Image& image);
    Flush saveRest();  // what the movie has not saved itself
    void fileDeleted();
    std::optional<MergedObject> mergedWithFile(const Image& own, const Saved& there) const;
    void takeOver(const MergedObject& merged);

    std::unique_ptr<Listener> listener_;  // while the user is asked
    uint32_t uses_ = 0;
    bool isEncoding_ = false;
    // In plain memory: half of the time can look like the address of a collected block.
    const std::unique_ptr<Saved> saved_ = std::make_unique<Saved>();
    bool mustWrite_ = false;  // though nothing differs, and whatever the file holds
    bool isDeleted_ = false;  // by the user: it comes back with something new, or when the movie saves it
    bool isUnread_ = false;   // the file could not be read: it stays as it is, and nothing is saved
    bool mustSave_ = false;   // what has changed, with the next frame
    bool yields_ = false;     // to what other windows have saved
    int64_t ownTime_ = 0;     // of the file, while only this window has written it since it was read

    // What the last collection has found. One that did not know the parts of the data cannot tell the end.
    enum class Reach : uint8_t { kReached, kUnsure, kLost };
    Reach reach_ = Reach::kReached;
    bool knowsParts_ = false;                    // since it was last reached
    CollectedList<Member<GCRefCounted>> parts_;  // the objects in the data, as they were then
};

// The open objects of a player.
class SharedObjects : GCObserver {
  public:
    explicit SharedObjects(Player& player);

    // For the movie of these rights: what it asks for, if its machine has that open. Its script object may
    // have gone, and then needs a successor and reopen(). Null: it has not, or the movie may not have it.
    SharedObject* find(SecurityContext& context, const SharedObjectRequest& request,
                       SharedObject::Machine machine);
    // Makes the new record that object. False: the movie may not have it. The player's own objects live
    // without a file when there can be none.
    bool open(SharedObject& object, const SharedObjectRequest& request);

    std::span<SharedObject* const> all() const { return objects_; }
    void service();                                      // once a frame
    void saveAll();                                      // at the end of the movie
    void finishFlush(uint32_t id, int64_t neededBytes);  // the user has answered

    // Of whole sites, by the names of their folders.
    int64_t bytesUsed(const std::vector<std::string>& sites);
    void deleteSites(
        const std::vector<std::string>& sites);  // what is open is written again when the movie saves it

    // Scripts that `work` runs may open others, or have some cleared up.
    template <class Work>
    void forEach(const Work& work) {
        std::vector<uint32_t> ids;
        for (const SharedObject* each : objects_) ids.push_back(each->id);
        for (const uint32_t id : ids) {
            if (SharedObject* const object = withId(id)) work(*object);
        }
    }

    bool isEncoding() const;  // the data of one of them

  private:
    void keepAlive() override;
    SharedObject* withId(uint32_t id) const;  // null: it is gone
    void drop(SharedObject& object);

    Player& player_;
    std::vector<SharedObject*> objects_;
};

// The folders of the movie's site, or of the site at a URL: local movies have two.
std::vector<std::string> storageSites(SecurityContext& context);
std::vector<std::string> storageSites(const std::string& url);

// The "rtmp:" address in a text, without its query.
std::string serverUriIn(const std::string& text);
