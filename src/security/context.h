#pragma once

#include <cstdint>

#include "foundation/url.h"
#include "memory/member.h"
#include "security/domain_record.h"

enum class Message : int;
class Player;
class SecurityManager;

// The answer of a check. The second script machine turns each refusal into an error of its own.
enum class AccessStatus : int32_t {
    kNone = 0,  // refused without a word
    kAllowed = 1,
    kDomainNotAllowed = 2,  // the target could call allowDomain
    kPolicyNotLoaded = 3,
    kPolicyRefuses = 4,
    kLocalTargetRefused = 5,
    kNetworkRefused = 6,
    kForbiddenProtocol = 7,
    kNetworkingDisabled = 8,
    kForbiddenPort = 9,
    kBrowserScripting = 10,
    kNeedsUserAction = 11,
};

// The rights of one movie, or of a loaded image or sound: every script, load and stored object is checked
// against one. SecurityManager makes them; a movie gets its context with its header, before any of its tags
// runs.
//
// Rights::asker is that of the code that runs. Null there means the player's own work, which may do
// everything: callers test for that before they ask. A refusal is a value; it is logged unless the caller has
// turned that off (scoped_context.h).
//
// A context for several is that of a function of one movie's class library that works on the call of another
// movie (SecurityManager::contextForWork). All checks ask each of them, so it reaches what is open to both;
// what is made meanwhile is open to each. Its record and sandbox are its own: whoever compares sites finds
// none that it belongs to. Its address is that of the movie in whose name it asks for data, or empty:
// nobody's.
class SecurityContext : public GCFinalizable {
  public:
    SecurityContext(SecurityManager* manager, const Url& url, int32_t version, bool usesOrk2);
    ~SecurityContext() override;

    // --- context.cpp
    const Url& urlRecord() const { return url_; }  // under which it is registered
    const Url& rootUrl() const;                    // of a movie made from bytes: that of its loader
    const Url& url() const;                        // the one for loads, policies and messages

    bool isTrusted() const { return exactRecord->trusted; }  // the player's own content, never a user's file
    bool usesExactDomain() const { return version > 6 || isTrusted() || isForSeveral(); }
    DomainRecord* domainRecord() const { return record_; }  // the one that counts
    DomainRecord::SandboxType sandboxType() const { return record_->sandboxType; }
    const char* sandboxTypeName() const;
    // After a change of `version` too. Without a legacy record the exact one counts.
    void setRecords(DomainRecord* exact, DomainRecord* legacy);

    // Are stored objects and settings kept by exact domain? That can be changed until it is locked.
    bool exactSettings() const;
    void setExactSettings(bool value);
    bool isExactSettingsLocked() const;
    void lockExactSettings();
    // The domain by which they are kept, which locks that. An imported movie has its loader's: they share all
    // rights.
    CharBuffer settingsDomain();

    bool isForSeveral() const { return caller; }
    bool asks(const DomainRecord& site) const;  // the movies of that site, perhaps among others
    DomainRecord* libraryRecord() const {       // whose built-in classes the code uses
        return owner ? owner->domainRecord() : domainRecord();
    }

    // Lets the movies of a domain in; "*": all. The text is a host or a URL.
    void allowDomain(const char* domain, bool insecure);

    // --- access.cpp: may code with these rights use what belongs to `target`?
    bool canAccess(SecurityContext* target) { return target == this || canAccessOther(target); }
    bool sharesWith(SecurityContext& other) { return canAccess(&other) && other.canAccess(this); }
    // The first machine's movies up to version 8 always may, among themselves.
    bool canAccessRelaxed(SecurityContext* target);
    bool canAccessStageOwner();        // canAccessRelaxed() with the movie in the window
    bool canAccessStageOwnerStrict();  // and that is not of the second machine while this one is of the first
    bool mayStart(const SecurityContext& loaded) const;    // a movie that this one has asked for
    bool isTrustedBy(const SecurityContext& other) const;  // not merely let in: this one may speak for it
    AccessStatus checkAccess(SecurityContext* target);  // to read pixels and samples: policy files count, too

    Member<DomainRecord> exactRecord;
    Member<DomainRecord> legacyRecord;  // up to version 6
    Member<SecurityContext> origin;     // itself; for a clone, what it was cloned from
    Member<SecurityContext> parent;     // of a movie made from bytes: its loader's
    Member<SecurityContext> owner;      // for several: whose function works
    Member<SecurityContext> caller;     // and on whose call; perhaps for several, too
    Url alternateUrl;                   // of a movie imported into its loader's domain: where it came from
    SecurityManager* manager;           // null once that has gone
    AllowList allowList;
    int32_t version;                                  // of the movie
    AccessStatus forcedAccess = AccessStatus::kNone;  // any other is the answer of every check on it
    bool usesOrk2;                                    // it runs on the second script machine
    bool dataOnly = false;                            // loaded media, which have no code
    bool isClone = false;                             // of the built-in classes in one _global

  private:
    friend class SecurityManager;

    const SecurityContext& root() const;
    const DomainRecord& recordBeside(const SecurityContext& other) const;
    bool canAccessOther(SecurityContext* target);
    bool canAccessOneOf(SecurityContext& several);
    bool refuse(Message reason, const SecurityContext& target) const;

    const Url url_;
    Member<DomainRecord> record_;
    bool exactSettings_;
    bool exactSettingsLocked_ = false;
};
