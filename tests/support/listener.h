#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>

#include <cstdlib>

// A socket that takes connections at a free port of 127.0.0.1, or of another address, for the servers that
// tests run themselves.
inline int listenAtFreePort(int& port, in_addr_t host = INADDR_LOOPBACK) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(host);
    socklen_t size = sizeof address;
    auto* const raw = reinterpret_cast<sockaddr*>(&address);
    if (bind(listener, raw, size) || listen(listener, SOMAXCONN) || getsockname(listener, raw, &size))
        abort();
    port = ntohs(address.sin_port);
    return listener;
}
