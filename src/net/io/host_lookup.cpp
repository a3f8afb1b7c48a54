#include "net/io/host_lookup.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <cerrno>
#include <thread>

#include "foundation/host_name.h"

std::shared_ptr<HostLookup> HostLookup::start(const std::string& host, int32_t port) {
    auto lookup = std::make_shared<HostLookup>();
    if (IpAddress().parse(host, true)) {
        lookup->run(host, port);
    } else {
        std::thread([lookup, host, port] { lookup->run(host, port); }).detach();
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
    if (getaddrinfo(name.c_str(), std::to_string(port).c_str(), &hints, &addresses_) == 0) next_ = addresses_;
    ended_ = true;
}

const addrinfo* HostLookup::next() {
    const addrinfo* const address = next_;
    if (address) next_ = address->ai_next;
    return address;
}

int beginConnection(const addrinfo& address) {
    const int descriptor = socket(address.ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (descriptor < 0) return -1;
    if (connect(descriptor, address.ai_addr, address.ai_addrlen) == 0 || errno == EINPROGRESS)
        return descriptor;
    close(descriptor);
    return -1;
}

bool finishConnection(int descriptor) {
    int error = 0;
    socklen_t size = sizeof error;
    if (getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &error, &size) != 0 || error) return false;
    const int on = 1;
    setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return true;
}
