// Data that outlive their movie. The work is done by the records of security/storage/, which the first
// machine uses too.
#pragma once

#include "api/net/net_connection.h"

namespace ork2 {

class Ork2SharedObject;

class SharedObjectObject final : public NetEndpointObject {
  public:
    SharedObjectObject(VTable* vtable, ScriptObject* prototype);
    ~SharedObjectObject() override;

    Ork2SharedObject& record();  // Error 2159: the player has closed it

    Member<Ork2SharedObject> openRecord;  // which outlives this object by a moment
};

}  // namespace ork2
