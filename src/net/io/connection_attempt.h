#pragma once

#include <poll.h>

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "net/io/host_lookup.h"

// A TCP connection that is on its way to a host. The addresses of its name are tried in their order. When one
// keeps silent, the next begins beside it, and the first to answer is taken: many networks announce a kind of
// addresses that leads nowhere.
//
// Nothing blocks, so ask now and then. Once it stands the socket is the caller's. It does not block either,
// sends small messages at once, and its system asks after a silent peer.
class ConnectionAttempt {
  public:
    enum class State { kUnderWay, kStands, kFailed };

    ConnectionAttempt(const std::string& host, int32_t port);
    // The host may have been looked up for another port.
    ConnectionAttempt(std::shared_ptr<const HostLookup> lookup, int32_t port);
    ~ConnectionAttempt();
    ConnectionAttempt(const ConnectionAttempt&) = delete;

    State poll();
    int takeSocket();  // when it stands, once

  private:
    using Clock = std::chrono::steady_clock;  // which also runs for threads without frames

    bool beginNext();
    bool hasAnswer();

    const std::shared_ptr<const HostLookup> lookup_;
    const int32_t port_;
    const addrinfo* latest_ = nullptr;  // of the addresses
    std::vector<pollfd> sockets_;       // under way, oldest first
    Clock::time_point lastBegin_;
    int standing_ = -1;
};
