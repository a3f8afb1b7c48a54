#pragma once

#include "api/events/dispatcher.h"
#include "api/integration/code_context.h"
#include "net/local/local_connection.h"

namespace ork2 {

class LocalConnectionObject final : public EventDispatcherObject {
  public:
    LocalConnectionObject(VTable* vtable, ScriptObject* prototype);

    AtomField client;  // whose methods others call
    Member<LocalConnection> record;
    Member<PlayerCodeContext> codeContext;    // of the code that has made it
    Member<PlayerCodeContext> clientContext;  // of the code that has set the client
};

}  // namespace ork2
