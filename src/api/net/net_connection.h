// Where streams get their media from, and how scripts call servers. The work is done by the records of
// net/streaming/, which the first machine uses too.
#pragma once

#include "api/events/dispatcher.h"
#include "api/integration/code_context.h"
#include "net/streaming/net_connection.h"
#include "vm2/exec/foreign_objects.h"
#include "vm2/exec/native.h"

namespace ork2 {

// What connections and streams share.
class NetEndpointObject : public EventDispatcherObject {
  public:
    NetEndpointObject(VTable* vtable, ScriptObject* prototype);

    void setClient(Atom value);  // ArgumentError 2004 for null
    void dispatchNetStatus(const NetStatus& status, ScriptObject* stream = nullptr);
    void dispatchServerStatus(std::span<const uint8_t> values);  // the second of them
    NetEndpoint::CallResult callClient(const ClientCall& call);

    AtomField client;  // whose methods the other side calls
    uint32_t objectEncoding = 3;
    Member<PlayerCodeContext> codeContext;    // of the code that has made it
    Member<PlayerCodeContext> clientContext;  // of the code that has set the client
    bool isInStatusEvent = false;

  private:
    template <class MakeInfo>
    void dispatchStatus(MakeInfo makeInfo);
};

class NetConnectionObject final : public NetEndpointObject {
  public:
    NetConnectionObject(VTable* vtable, ScriptObject* prototype);

    NetConnection::Taken takeRemoting(const NetConnection::RemotingCall& call);
    uint32_t mostPeers();
    RtmpChannel* channel() const;  // null: it is a remoting one. Else ArgumentError 2126 without a server

    Member<NetConnection> record;
    Member<String> uri;
};

// With whose rights a connection calls its client: whoever sets that chooses what the other side can call.
PlayerCodeContext& contextWithSetter(PlayerToplevel& toplevel, PlayerCodeContext& maker);

// What an object's `client` has by this name; undefined also where a class that is not dynamic lacks it.
Atom memberOfClient(PlayerToplevel& toplevel, Atom client, std::string_view name);

// Around calls of a client by names that the other side has chosen. Whoever has connected gets the answer, so
// they act for its movie, but only with what is open to the client's, too. Null where both are of one site.
CodeContext* contextForClient(Atom client);

// Null: nobody waits.
CallResponder* makeResponder(PlayerToplevel& toplevel, ScriptObject* responder);

// The values of a message, as AMF0 that may hold AMF3. Getters of the values run.
std::vector<uint8_t> writeMessageValues(PlayerToplevel& toplevel, uint32_t objectEncoding, Rest values);

}  // namespace ork2
