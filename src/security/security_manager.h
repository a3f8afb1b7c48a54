#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "security/context.h"
#include "security/known_sites.h"

class Movie;
class Player;

// Makes the contexts and domain records of one player and finds them again: contexts by the exact text of
// their URL, records by domain. It keeps none of them alive; they take themselves out when they are
// collected.
//
// Every maker gives null when there is no memory, or when the URL is known with other properties: such a
// movie does not run.
class SecurityManager {
  public:
    enum Requested { kNoSandbox = 0, kFileSandbox = 1, kNetworkSandbox = 2 };  // by a local movie

    explicit SecurityManager(Player& player) : player(player) {}
    ~SecurityManager();

    // --- security_manager.cpp
    // Of the player's own content. No address leads to it: what was loaded is never the player's own.
    SecurityContext* builtinContext();
    SecurityContext* contextForOwnMovie();
    SecurityContext* contextForMovie(const Url& url, int32_t version, bool usesOrk2, Requested requested);
    SecurityContext* contextForData(const Url& url, int32_t version = 0);  // of an image or a sound
    // For what joins the domain of its loader: from another site, or from bytes.
    SecurityContext* contextForImportedMovie(SecurityContext& loader, const Url& url, bool dataOnly);
    SecurityContext* contextForDynamicMovie(SecurityContext& loader, bool dataOnly, bool usesOrk2);
    SecurityContext* cloneContext(SecurityContext& source);

    DomainRecord::SandboxType sandboxTypeForUrl(const Url& url, int32_t version, Requested requested);
    bool isUrlTrusted(const char* url);
    DomainRecord* findOrCreateDomainRecord(const Url& url, DomainRecord::SandboxType type, bool exact);
    DomainRecord* domainRecordForHost(const char* hostOrUrl);  // exact and remote; null: it is no site

    // Have scripts of several sites come? The player's own movies are none.
    bool areSitesMixed() const { return areSitesMixed_; }
    DomainRecord* domainWithGlobal(size_t index) const;  // of those that have one, oldest first; else null
    void forgetMovies();  // the player is reset: the next movie starts with nothing of the old ones
    void unregisterContext(SecurityContext* context);
    void unregisterRecord(DomainRecord* record);

    void reportViolation(Message reason, const Url& accessor, const Url& target);

    // --- work_for_others.cpp. For a function of the class library that belongs to `owner` (a movie, or the
    // clone of its site's built-in classes) and works on the call of code with the rights `caller`.
    //
    // That is `caller` itself where the owner's site is asked already. Otherwise it is a context for both: it
    // asks for data in the name of the owner's movie, if that lies no higher than the caller's and is open to
    // it, and else in nobody's. So a page has a section load what is the section's own, while a guest gets
    // from its page's functions only what everybody gets.
    //
    // The same two get the same context, for as long as anybody keeps it. Null: there is no memory, and the
    // function must not run.
    SecurityContext* contextForWork(SecurityContext& owner, SecurityContext& caller);
    // The same for what an object of `owner` does or hears. Where several have made the object, `owner`
    // stands for each of them, and all are asked.
    SecurityContext* everybody(SecurityContext& owner, SecurityContext& caller);
    // A movie of the site that the caller may use. Null: there is none.
    SecurityContext* openMovieOf(const DomainRecord& site, SecurityContext& caller) const;
    // Is the outermost movie of the owner's site no further out than that of the caller's?
    bool liesNoHigher(const SecurityContext& owner, const SecurityContext& caller) const;
    void forgetLatestWork() { latestWork_ = {}; }  // others may be let in by now

    // --- local_trust.cpp: tells the user, once, that a local movie was stopped
    void offerLocalTrust(SecurityContext& local, SecurityContext& other);
    void askLocalTrust(const char* url, const char* other, bool otherIsLocal, int32_t version,
                       int32_t otherVersion);

    Player& player;
    KnownSites sites;

  private:
    SecurityContext* find(const Url& url, bool skipData) const;
    SecurityContext* create(const Url& url, int32_t version, bool usesOrk2, Requested requested);
    SecurityContext* add(const Url& url, int32_t version, bool usesOrk2, DomainRecord* exact,
                         DomainRecord* legacy);
    DomainRecord* addRecord(const Url& url, DomainRecord::SandboxType type, bool exact);
    void noteScripts(const SecurityContext& context);
    int depthOf(const SecurityContext& ofSite) const;  // how deep its movies lie in others: 0 in the window

    struct Work {
        const SecurityContext *owner = nullptr, *caller = nullptr;
        SecurityContext* context = nullptr;
    };

    std::vector<SecurityContext*> contexts_;
    std::vector<DomainRecord*> records_;
    SecurityContext* builtin_ = nullptr;
    Work latestWork_;
    const DomainRecord* firstScriptDomain_ = nullptr;  // only compared
    bool areSitesMixed_ = false;
    uint32_t dynamicCounter_ = 1;
    bool localTrustSettled_ = false;
};
