#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "foundation/host_name.h"
#include "foundation/url.h"
#include "memory/member.h"

class LoadRequest;
class SecurityManager;

// A site as domains are compared: its host and that host's superdomain, in lower case. Both are empty for
// what is no site's URL.
struct DomainName {
    static DomainName ofUrl(const Url& url);

    std::string exact, superdomain;
    bool operator==(const DomainName&) const = default;
};

// Whom a movie lets in.
struct AllowListEntry {
    bool wildcard = false;
    DomainName domain;
    bool insecure = false;  // also "http:" callers, though the movie came by "https:"
    bool operator==(const AllowListEntry&) const = default;
};
using AllowList = std::vector<AllowListEntry>;

// Which policy files of a host count, and who has said so.
struct MetaPolicy {
    enum Value { kUnset, kAll, kByContentType, kByFtpFilename, kMasterOnly, kNoFile } value = kUnset;
    enum Source { kByDefault, kFromHeader, kFromMasterFile } source = kByDefault;
};

// What all movies of one domain and one sandbox share. All local files of a sandbox are one domain.
//
// An exact record stands for a host, "https:" apart from the rest; a legacy record, which movies up to
// version 6 use among themselves, for a superdomain.
class DomainRecord : public GCFinalizable {
  public:
    enum SandboxType { kRemote = 0, kLocalWithFile = 1, kLocalWithNetwork = 2, kLocalTrusted = 3 };
    enum Answer { kNotAsked = 0, kAsking = 1, kRefused = 2, kAllowed = 3 };

    DomainRecord(SecurityManager* manager, const Url& url, SandboxType sandboxType, bool exact);
    ~DomainRecord() override;

    bool matchesUrl(const Url& other) const;
    // May its movies reach a movie of `target` that has these lists?
    bool isAllowedBy(const DomainRecord& target, std::initializer_list<const AllowList*> lists) const;

    // The user is asked whether this domain's old movies may read data of its neighbours.
    void queueRequest(std::unique_ptr<LoadRequest> request);
    void decide(bool allowed);

    const SandboxType sandboxType;
    const Url url;  // of the movie that it was made for
    const DomainName name;
    const bool exact;
    const bool secure;         // by "https:"
    bool trusted = false;      // the player's own content
    bool hasSentCode = false;  // movies have come from it, and may have gone; not only images
    SecurityManager* manager;  // null once that has gone

    Member<GCRefCounted> globalObject;          // _global of the first script machine
    Member<GCFinalizable> clipClasses;          // its classes of exported sprites, by their names
    Member<GCRefCounted> securityDomainObject;  // by which scripts of the second one name this domain

    // For its movies up to version 7; later ones keep these in their context.
    AllowList allowList;
    bool legacyExactSettings;
    bool legacyExactSettingsLocked = false;

    // Of the host that movies want data from.
    MetaPolicy socketMetaPolicy;
    IpAddress peerAddress;  // where its last socket policy came from

    Answer legacyMatchingAnswer = kNotAsked;
    std::vector<std::unique_ptr<LoadRequest>> pendingRequests;

  private:
    bool matches(const DomainName& other) const;
};

bool isHttps(const char* url);
