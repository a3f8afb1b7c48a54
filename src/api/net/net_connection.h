// Where streams get their media from. The work is done by the records of net/streaming/, which the first
// machine uses too.
#pragma once

#include "api/events/dispatcher.h"
#include "api/integration/code_context.h"
#include "net/streaming/net_connection.h"

namespace ork2 {

// What connections and streams share.
class NetEndpointObject : public EventDispatcherObject {
  public:
    NetEndpointObject(VTable* vtable, ScriptObject* prototype);

    void setClient(Atom value);  // ArgumentError 2004 for null
    void dispatchNetStatus(const NetStatus& status);

    AtomField client;  // whose methods the other side calls
    uint32_t objectEncoding = 3;
    Member<PlayerCodeContext> codeContext;  // of the code that has made it
    bool isInStatusEvent = false;
};

class NetConnectionObject final : public NetEndpointObject {
  public:
    NetConnectionObject(VTable* vtable, ScriptObject* prototype);

    Member<NetConnection> record;
    Member<String> uri;
};

}  // namespace ork2
