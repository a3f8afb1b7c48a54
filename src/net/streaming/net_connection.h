#pragma once

#include "net/streaming/net_endpoint.h"
#include "security/context.h"

// Where the streams of a script get their media from. Without an address, and with a web address, they play
// files; addresses of streaming servers fail.
class NetConnection : public NetEndpoint {
  public:
    using NetEndpoint::NetEndpoint;

    // Null: no address. Any answer but kAllowed: the address cannot be used, or the caller may not.
    AccessStatus connect(const char* uri, SecurityContext* caller);
    void close();

    bool isConnected() const { return state_ == State::kLocal; }
    bool playsFiles() const { return state_ != State::kClosed; }
    uint32_t session() const { return session_; }  // changes whenever it closes; its streams then stop

  private:
    enum class State { kClosed, kLocal, kRemoting };

    State state_ = State::kClosed;
    uint32_t session_ = 0;
};
