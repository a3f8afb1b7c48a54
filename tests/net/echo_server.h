/*
 * Echoes on a thread of its own, which polls the listener and the open connections, while the test
 * reads the port and the atomic counters and sets isBusy from outside. The destructor sets the
 * flag that the thread looks at in each turn and waits for it, so the listener is closed only when
 * nobody polls it any more.
 */
#pragma once

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <string_view>
#include <thread>
#include <vector>

#include "tests/support/listener.h"

// Sends back what it gets, at a free port of 127.0.0.1. It closes a connection behind the bytes "bye".
class EchoServer {
  public:
    // The thread starts in the body, when the members it uses are all made.
    EchoServer() : listener_(listenAtFreePort(port)) {
        thread_ = std::thread([this] { serve(); });
    }
    ~EchoServer() {
        ends_ = true;
        thread_.join();
        close(listener_);
    }

    int port;
    std::atomic<int> connections = 0;  // that are open
    std::atomic<size_t> received = 0;  // bytes
    std::atomic<bool> isBusy = false;  // and leaves what comes to its system

  private:
    bool echo(int connection) {
        char bytes[4096];
        const ssize_t count = recv(connection, bytes, sizeof bytes, 0);
        if (count > 0) received += size_t(count);
        for (ssize_t at = 0; at < count;) {
            const ssize_t sent = send(connection, bytes + at, size_t(count - at), MSG_NOSIGNAL);
            if (sent <= 0) return false;
            at += sent;
        }
        return count > 0 && std::string_view(bytes, size_t(count)).find("bye") == std::string_view::npos;
    }

    void serve() {
        std::vector<pollfd> waits{{listener_, POLLIN, 0}};
        while (!ends_) {
            if (isBusy) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                continue;
            }
            poll(waits.data(), waits.size(), 5);
            // From the back and down to 1, so that erasing an entry moves none still to be looked
            // at, and the listener at 0 stays.
            for (size_t i = waits.size(); --i;) {
                if (!waits[i].revents || echo(waits[i].fd)) continue;
                close(waits[i].fd);
                waits.erase(waits.begin() + ptrdiff_t(i));
                --connections;
            }
            if (!waits[0].revents) continue;
            waits.push_back({accept(listener_, nullptr, nullptr), POLLIN, 0});
            ++connections;
        }
        for (size_t i = 1; i < waits.size(); ++i) close(waits[i].fd);
    }

    const int listener_;
    std::atomic<bool> ends_ = false;
    std::thread thread_;
};
