// The handles that scripts have on domains. Several objects may stand for one domain.
#pragma once

#include "api/integration/abstract_class.h"
#include "security/context.h"
#include "vm2/core/domain.h"

namespace ork2 {

class PlayerCodeContext;
class PlayerToplevel;

// Where loaded code puts its definitions.
class ApplicationDomainObject final : public ScriptObject {
  public:
    ApplicationDomainObject(VTable* vtable, ScriptObject* prototype) : ScriptObject(vtable, prototype) {}

    static ApplicationDomainObject* of(PlayerToplevel& top, const PlayerCodeContext& movie);

    Member<DomainEnv> domainEnv;
    Member<SecurityContext> securityContext;  // of the movie whose code lives there; null until one is loaded
    Member<DomainRecord> domainRecord;        // of the code that made the handle; null for a parent's
};

class SecurityDomainObject final : public ScriptObject {
  public:
    SecurityDomainObject(VTable* vtable, ScriptObject* prototype) : ScriptObject(vtable, prototype) {}

    Member<DomainRecord> record;
};

}  // namespace ork2
