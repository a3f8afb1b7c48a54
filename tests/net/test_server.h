/*
 * Runs a small server on a thread of its own. That thread takes one connection after another,
 * reads a request to its end, records it under its place and sends the reply set for that place.
 * The test's thread reaches the same two maps through set and requestsFor, with lock_ between
 * them. A reply has to be set before its request arrives.
 */
#pragma once

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "tests/support/listener.h"

// Answers on 127.0.0.1 or another address, at a free port, with the very bytes that a test has set for
// "host/path"; 404 without some. Every name that ends in ".localhost" leads here. A request for a socket's
// policy counts as "socket".
class TestServer {
  public:
    static constexpr const char* kSilence =
        "silence";  // as a reply, or behind one: the connection stays open, and that is all

    // The thread starts in the body, when all members it uses are ready.
    explicit TestServer(in_addr_t host = INADDR_LOOPBACK) : listener_(listenAtFreePort(port, host)) {
        thread_ = std::thread([this] { serve(); });
    }
    ~TestServer() {
        // The thread has to end before its descriptors are closed and before silent_, which has no
        // lock, is read here.
        ends_ = true;
        thread_.join();
        for (int connection : silent_) close(connection);
        close(listener_);
    }

    void set(const std::string& place, const std::string& reply) {
        std::lock_guard guard(lock_);
        replies_[place] = reply;
    }
    static std::string response(const std::string& body,
                                const std::string& head = "200 OK\r\nContent-Type: text/xml") {
        return "HTTP/1.1 " + head +
               "\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
    }
    std::vector<std::string> requestsFor(const std::string& place) {
        std::lock_guard guard(lock_);
        return requests_[place];
    }

    int port;

  private:
    // Looks at ends_ every 5 ms, so that an idle connection does not hold up the destructor. False
    // means that the server is ending.
    bool waitFor(int descriptor) const {
        pollfd wait{descriptor, POLLIN, 0};
        while (!ends_ && poll(&wait, 1, 5) <= 0) {
        }
        return !ends_;
    }

    // A policy request ends in a zero byte. Others need the blank line and as many bytes behind it
    // as Content-Length says; the header counts only within the head, and without it 0 bytes will
    // do.
    static bool isWhole(const std::string& request) {
        if (request.starts_with('<')) return request.back() == 0;
        const size_t body = request.find("\r\n\r\n"), length = request.find("Content-Length: ");
        return body != request.npos &&
               request.size() - body - 4 >=
                   (length < body ? std::strtoul(&request[length + 16], nullptr, 10) : 0);
    }

    // "GET /a/b?c=1" with "Host: x.localhost:8080" gives "x.localhost/a/b".
    static std::string placeOf(const std::string& request) {
        if (request.starts_with('<')) return "socket";
        const char *host = std::strstr(request.c_str(), "Host: ") + 6,
                   *path = std::strchr(request.c_str(), '/');
        return std::string(host, std::strcspn(host, ":")).append(path, std::strcspn(path, "? "));
    }

    void answer(int connection) {
        std::string request, reply;
        char bytes[4096];
        while (!isWhole(request)) {
            const ssize_t count = waitFor(connection) ? read(connection, bytes, sizeof bytes) : 0;
            if (count <= 0) return void(close(connection));
            request.append(bytes, size_t(count));
        }
        {
            std::lock_guard guard(lock_);
            const std::string place = placeOf(request);
            // Recorded before the reply goes out, so that a client that has its answer finds its
            // request in requestsFor.
            requests_[place].push_back(request);
            reply = replies_.contains(place) ? replies_[place] : response("gone=1", "404 Not Found");
        }
        const bool staysOpen = reply.ends_with(kSilence);
        if (staysOpen) reply.resize(reply.size() - std::strlen(kSilence));
        // With MSG_NOSIGNAL a client that has gone causes an error instead of a signal that would
        // end the test program.
        send(connection, reply.data(), reply.size(), MSG_NOSIGNAL);
        staysOpen ? silent_.push_back(connection) : void(close(connection));
    }

    void serve() {
        while (waitFor(listener_)) answer(accept(listener_, nullptr, nullptr));
    }

    const int listener_;
    std::atomic<bool> ends_ = false;
    std::mutex lock_;
    std::map<std::string, std::string> replies_;
    std::map<std::string, std::vector<std::string>> requests_;
    std::vector<int> silent_;
    std::thread thread_;
};
