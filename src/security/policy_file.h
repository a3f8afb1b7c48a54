#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "foundation/clock.h"
#include "foundation/host_name.h"
#include "memory/root_region.h"
#include "player/core/player.h"
#include "security/domain_record.h"

class HostLookup;
class HttpHeaderBlock;

const char* metaPolicyName(MetaPolicy::Value value);  // empty when there is none

// A document by which a server lets movies of other domains read its data, send headers to it or connect to
// its sockets: what it grants, and how far its loading has come. PolicyFileManager owns and loads it.
class PolicyFile : public GCRootRegion {
  public:
    enum State {
        kNew,
        kLoading,  // or it waits for its host's master file
        kFailed,
        kRefused,
        kSuperseded,  // by another one of the same address
        kArrived,     // from a socket; it counts from the next frame on
        kAccepted
    };
    enum Scheme { kOther, kHttp, kHttps, kFtp, kSocket };
    enum List { kAccess, kHeaders };

    struct AskingSite {
        std::string domain;  // "*": a local movie
        bool insecure;       // it did not come by "https:"
    };

    // The URL is in canonical form.
    PolicyFile(Player& player, DomainRecord& record, const std::string& url);
    ~PolicyFile() override;

    // --- policy_file.cpp
    Scheme schemeKind() const;
    bool isPending() const { return state == kNew || state == kLoading || state == kArrived; }
    MetaPolicy& metaPolicy() const;  // of its server; for sockets, of its host
    bool addGrant(List list, const std::string* domain, const std::string* secure, const std::string* headers,
                  const std::string* ports);  // null: the attribute is missing. False: it is rejected
    void applySiteControl(const std::string& value);
    bool applyResponseHeaders(const HttpHeaderBlock& headers);  // false: "none-this-response"
    bool hasAcceptableType() const;
    bool judgeByMetaPolicy();  // false: its host does not let it count
    bool hasGrants() const { return !grants_[kAccess].empty() || !grants_[kHeaders].empty(); }
    // `port` 0: none is asked for.
    bool grantsAccess(List list, const AskingSite& asker, const std::vector<std::string>& headers,
                      int32_t port) const;
    void log(Player::MessageKind kind, Message message, const std::string& b = "",
             const std::string& c = "") const;

    // --- policy_document.cpp
    bool parse(const char* text);                    // false: it is no policy, and grants nothing
    static bool looksLikePolicy(const char* start);  // or may yet

    Player& player;
    DomainRecord& record;  // of its host
    const std::string url;
    std::string finalUrl;  // after redirects
    std::string contentType;
    State state = kNew;
    bool isMaster = false;
    bool fromLoadPolicyFile = false;  // a movie has named it
    Moment since;                     // when it began to load, or failed

    IpAddress address;  // that it came from

    // Of a socket's.
    std::string host;
    int32_t port = 0;
    bool isFromThisMachine = false;
    int32_t connection = 0;                    // the socket's id while it loads
    std::shared_ptr<const HostLookup> lookup;  // by which it loads, or has loaded

    std::vector<std::unique_ptr<LoadRequest>> waitingRequests;
    std::vector<std::weak_ptr<PolicyFile>> dependentFiles;  // of a master file: they wait for its meta-policy

  private:
    struct PortRange {
        int32_t low, high;
    };
    struct Grant {
        std::string domain;
        bool insecureOk;
        std::vector<std::string> headers;  // a "*" at the end stands for any rest
        std::vector<PortRange> ports;
    };

    std::vector<PortRange> parsePortList(const std::string& text) const;
    bool applyHeaderMetaPolicy(const std::string& value);
    bool hasPolicyType() const;

    std::vector<Grant> grants_[2];
};

bool isValidHostName(const std::string& text);
