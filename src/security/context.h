#pragma once

#include <cstdint>

#include "memory/member.h"

class Player;

// What all movies of one domain share.
class DomainRecord : public GCFinalizable {
  public:
    enum SandboxType { kRemote = 0, kLocalWithFile = 1, kLocalWithNetwork = 2, kLocalTrusted = 3 };

    SandboxType sandboxType = kLocalTrusted;
    Member<GCRefCounted> globalObject;  // _global of the first script machine
    Member<GCFinalizable> clipClasses;  // its classes of exported sprites, by their names
};

// The rights of one movie: every script, load and stored object is checked against one.
//
// A movie gets its context with its header, before any of its tags runs.
class SecurityContext : public GCFinalizable {
  public:
    DomainRecord* domainRecord() const { return record; }

    Member<DomainRecord> record;
    Member<SecurityContext> origin;  // itself; for a clone, what it was cloned from
    int32_t version = 0;             // of the movie
    bool usesOrk2 = false;           // it runs on the second script machine
    bool isClone = false;            // made while the first machine's _global was set up
};

// The context for a movie whose header has arrived.
SecurityContext* contextForMovie(Player& player, int32_t version, bool usesOrk2);
