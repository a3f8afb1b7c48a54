#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "foundation/host_name.h"

struct addrinfo;

// The addresses of a host, asked for on a thread of its own: that may take half a minute, and cannot be
// ended. Thread and caller share the record, so nobody need wait for it.
class HostLookup {
  public:
    static std::shared_ptr<HostLookup> start(const std::string& host, int32_t port);
    ~HostLookup();

    bool hasEnded() const { return ended_; }  // an address written out is there at once
    // Once it has ended:
    const addrinfo* first() const { return addresses_; }  // of a list; null: nobody knows the name
    std::vector<IpAddress> all() const;

  private:
    void run(const std::string& host, int32_t port);

    addrinfo* addresses_ = nullptr;
    std::atomic<bool> ended_ = false;
};
