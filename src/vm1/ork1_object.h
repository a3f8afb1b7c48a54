#pragma once

#include <cstdint>

#include "memory/member.h"
#include "security/context.h"
#include "vm1/ork1_atom.h"

class TimelineThread;

// An object of the first script machine.
class Ork1Object : public GCRefCounted {
  public:
    ~Ork1Object() override = default;
    virtual bool isFunction() const { return false; }
    virtual TimelineThread* getDisplayObject() const {
        return nullptr;
    }  // of a clip's script object: its timeline

    // In force for code that belongs to the object.
    SecurityContext* effectiveContext() const {
        return securityOverride ? securityOverride : securityContext;
    }

    Member<SecurityContext> securityContext;   // of the movie whose code made it
    Member<SecurityContext> securityOverride;  // or null
    uint32_t eventFlags = 0;                   // a bit for each clip event whose handler it holds
};
