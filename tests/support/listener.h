#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>

#include <unistd.h>

#include <cstdlib>

// A socket that has a free port of 127.0.0.1, or of another address, for itself. Connections are refused
// there.
inline int takeFreePort(int& port, in_addr_t host = INADDR_LOOPBACK) {
    const int taker = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(host);
    socklen_t size = sizeof address;
    auto* const raw = reinterpret_cast<sockaddr*>(&address);
    if (bind(taker, raw, size) || getsockname(taker, raw, &size)) abort();
    port = ntohs(address.sin_port);
    return taker;
}

// One that takes connections, for the servers that tests run themselves.
inline int listenAtFreePort(int& port, in_addr_t host = INADDR_LOOPBACK) {
    const int listener = takeFreePort(port, host);
    if (listen(listener, SOMAXCONN)) abort();
    return listener;
}

// Where connections hang, as at a machine that drops what it gets: the queue is full.
class HangingPort {
  public:
    explicit HangingPort(in_addr_t host = INADDR_LOOPBACK, int wanted = 0) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(uint16_t(wanted));
        address.sin_addr.s_addr = htonl(host);
        socklen_t size = sizeof address;
        auto* const raw = reinterpret_cast<sockaddr*>(&address);
        if (bind(listener_, raw, size) || listen(listener_, 0) || getsockname(listener_, raw, &size)) abort();
        port = ntohs(address.sin_port);
        for (int& each : waiting_) {
            each = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
            connect(each, raw, size);
        }
    }
    ~HangingPort() {
        for (const int each : waiting_) close(each);
        close(listener_);
    }
    HangingPort(const HangingPort&) = delete;

    int port;

  private:
    const int listener_ = socket(AF_INET, SOCK_STREAM, 0);
    int waiting_[3];
};
