#pragma once

#include <memory>
#include <string>
#include <vector>

#include "foundation/host_name.h"
#include "foundation/strings/char_buffer.h"
#include "memory/root_region.h"
#include "security/context.h"

// What is asked of a server's policy.
struct LoadQuestion {
    enum DomainMode {
        kSuperdomain = 0,
        kExactDomain = 1,
        kExactOrAsk = 2  // the user may allow a neighbour of the same superdomain
    };

    DomainMode domainMode = kExactDomain;
    bool needsDataAccess = true;
    bool sendsHeaders = false;
    std::vector<std::string> headers;  // their names
    bool quiet = false;                // a second check of one load: only a refusal is logged
    bool synchronous = false;          // it cannot wait: it is dropped when the answer is not known
    // Once it is known who answers: only a policy file from there counts. For what is loaded, none means any
    // public address; the answer holds for what the field says then.
    IpAddress targetAddress;
    // Of a socket's host
    bool usesKnownAddress = false;  // from an earlier look-up; the host may have moved
    bool looksUpAgain = false;      // for one that has
};

// The question whether a movie may read what lies at a URL, or send headers of its own there.
//
// A loader derives from it, adds what it needs to go on, and hands it to checkLoadRequest(). It is answered
// exactly once, at once or when policy files have arrived, and then destroyed; when the player is reset
// first, only destroyed. Make it with `new`: what its fields name stays alive.
class LoadRequest : public GCRootRegion, public LoadQuestion {
  public:
    // The mode is the one for the movie's version.
    LoadRequest(Player& player, SecurityContext& context, const char* target);

    virtual void onResolved(bool allowed) = 0;

    Player& player;
    SecurityContext& context;
    CharBuffer sourceUrl, targetUrl;    // without default ports; the target is resolved by the check
    CharBuffer sourceText, targetText;  // for messages
    bool firstCheck = true;
};

// Each of those in whose name it is made is asked for, one after the other: a policy file can name them all.
void checkLoadRequest(std::unique_ptr<LoadRequest> request);
void finishCheck(std::unique_ptr<LoadRequest> request, bool allowed);  // reports a refusal, and answers

// For a request that no policy file grants. False: it was refused; else allowed, or it waits for the user.
bool checkLegacyDomainMatch(std::unique_ptr<LoadRequest> request);

// May the code read the pixels or samples that came from `url`? Only policy files that are there count.
AccessStatus checkMediaAccess(Player& player, SecurityContext& context, const char* url);

bool hasOriginScheme(const char* url);  // one that movies come by: http, https, ftp or rtmp
bool parseXmlSocketUrl(const char* url, UrlParts& parts);  // "xmlsocket://host:port" and nothing else
