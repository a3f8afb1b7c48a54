/*
 * Resolves a host name to addresses without holding up the caller: start() gives back a shared
 * record at once, and run() fills it with getaddrinfo's list. An address written out is handled on
 * the calling thread, so its record has ended on return.
 */
#include "net/io/host_lookup.h"

#include <netdb.h>

#include "foundation/platform_thread.h"

std::shared_ptr<HostLookup> HostLookup::start(const std::string& host, int32_t port) {
    auto lookup = std::make_shared<HostLookup>();
    if (IpAddress().parse(host, true)) {
        lookup->run(host, port);
    } else {
        // The lambda's copy of the pointer keeps the record alive if the caller drops it first. If
        // no thread can be had, the lookup ends with no addresses.
        std::thread thread = tryThread([lookup, host, port] { lookup->run(host, port); });
        thread.joinable() ? thread.detach() : void(lookup->ended_ = true);
    }
    return lookup;
}

HostLookup::~HostLookup() {
    if (addresses_) freeaddrinfo(addresses_);
}

void HostLookup::run(const std::string& host, int32_t port) {
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = AI_NUMERICSERV;
    const bool bracketed = host.starts_with('[') && host.ends_with(']');
    const std::string name = bracketed ? host.substr(1, host.size() - 2) : host;
    if (getaddrinfo(name.c_str(), std::to_string(port).c_str(), &hints, &addresses_)) addresses_ = nullptr;
    // Set last: who sees it true may read addresses_ without a lock.
    ended_ = true;
}

std::vector<IpAddress> HostLookup::all() const {
    std::vector<IpAddress> found;
    for (const addrinfo* each = addresses_; each; each = each->ai_next) {
        if (IpAddress address; address.fromSocketAddress(each->ai_addr)) found.push_back(address);
    }
    return found;
}
