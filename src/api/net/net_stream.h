// Plays video and sound. Video objects attach to it; the data of its file become calls of its client.
#pragma once

#include "api/net/net_connection.h"
#include "net/streaming/net_stream.h"

namespace ork2 {

class NetStreamObject final : public NetEndpointObject {
  public:
    using NetEndpointObject::NetEndpointObject;

    NetStream& record() const;           // ArgumentError 2154 when its constructor has not run
    NetStream& connectedRecord() const;  // the same when its connection has ended

    Member<NetStream> stream;
};

NetStreamObject& objectOf(NetStream& stream);  // the script's

}  // namespace ork2
