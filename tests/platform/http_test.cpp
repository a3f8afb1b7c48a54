#include "platform/host/http.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "tests/support/listener.h"

namespace {

using Transfer = std::unique_ptr<host::HttpTransfer, decltype(&host::closeHttp)>;

// Where a server of these tests is asked; nobody waits for a connection.
class Listener {
  public:
    Listener() : socket_(listenAtFreePort(port_)) { fcntl(socket_, F_SETFL, O_NONBLOCK); }
    ~Listener() { close(socket_); }
    Listener(const Listener&) = delete;
    Listener& operator=(const Listener&) = delete;

    std::string url(const std::string& path) const {
        return "http://127.0.0.1:" + std::to_string(port_) + path;
    }
    int connection() const { return accept4(socket_, nullptr, nullptr, SOCK_NONBLOCK); }

  private:
    int port_ = 0;
    const int socket_;
};

// A server that takes a connection and then neither reads nor answers.
class SilentServer {
  public:
    ~SilentServer() { close(connection_); }

    Transfer ask(host::HttpBody* body = nullptr) {
        host::HttpRequest request;
        request.url = listener_.url("/");
        request.longBody = body;
        Transfer transfer(host::startHttp(request), host::closeHttp);
        while (!bytesHere()) poll(transfer);
        return transfer;
    }
    static void poll(const Transfer& transfer) {
        ASSERT_EQ(host::pollHttp(transfer.get()), host::HttpState::kRunning);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    int bytesHere() {
        if (connection_ < 0) connection_ = listener_.connection();
        int count = 0;
        ioctl(connection_, FIONREAD, &count);
        return count;
    }
    // The other end of its connection, which is in this process.
    int peer() const {
        sockaddr_in own{}, remote{}, here{};
        socklen_t size = sizeof own;
        getpeername(connection_, reinterpret_cast<sockaddr*>(&remote), &size);
        for (int socket = 0; socket < 1024; ++socket) {
            size = sizeof here;
            if (!getsockname(socket, reinterpret_cast<sockaddr*>(&here), &size) &&
                here.sin_port == remote.sin_port)
                return socket;
        }
        return -1;
    }

  private:
    const Listener listener_;
    int connection_ = -1;
};

struct EndlessBody : host::HttpBody {
    int64_t size() const override { return 1LL << 40; }
    int read(int64_t, void* buffer, int size) override {
        std::memset(buffer, 'x', size_t(size));
        return size;
    }
};

TEST(HttpTest, ProbesFindOutWithinAMinuteThatASilentServerIsGone) {
    SilentServer server;
    const Transfer transfer = server.ask();
    const int socket = server.peer();
    const auto option = [&](int level, int name) {
        int value = 0;
        socklen_t size = sizeof value;
        EXPECT_EQ(getsockopt(socket, level, name, &value, &size), 0);
        return value;
    };
    EXPECT_TRUE(option(SOL_SOCKET, SO_KEEPALIVE));
    EXPECT_LE(option(IPPROTO_TCP, TCP_KEEPIDLE) +
                  option(IPPROTO_TCP, TCP_KEEPINTVL) * option(IPPROTO_TCP, TCP_KEEPCNT),
              60);
}

TEST(HttpTest, OnlyWhatTheServerHasGotCountsAsDelivered) {
    SilentServer server;
    EndlessBody body;
    const Transfer transfer = server.ask(&body);
    while (host::httpBytesSent(transfer.get()) <= server.bytesHere()) SilentServer::poll(transfer);
    while (!host::httpBytesDelivered(transfer.get())) SilentServer::poll(transfer);
    const int64_t delivered = host::httpBytesDelivered(transfer.get());
    EXPECT_LE(delivered, server.bytesHere());
}

// A server that a test answers for, connection by connection.
class HandServer {
  public:
    ~HandServer() {
        for (const int connection : connections) close(connection);
    }

    void ask(const std::string& path, bool isPost = false) {
        host::HttpRequest request;
        request.url = listener_.url(path);
        request.post = isPost;
        transfers.emplace_back(host::startHttp(request), host::closeHttp);
    }
    // What happens until nothing has for a while.
    void settle() {
        constexpr int kQuietRounds = 50;
        for (int quiet = 0; quiet < kQuietRounds; ++quiet) {
            for (const Transfer& transfer : transfers) host::pollHttp(transfer.get());
            const int connection = listener_.connection();
            if (connection >= 0) connections.push_back(connection);
            char text[4096];
            for (const int each : connections) {
                const ssize_t count = read(each, text, sizeof text);
                if (count <= 0) continue;
                const std::string request(text, size_t(count));
                asked.push_back(request.substr(0, request.find(" HTTP")));
                quiet = 0;
            }
            if (connection >= 0) quiet = 0;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }
    void answer(size_t connection) const {
        const std::string_view reply = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";
        EXPECT_EQ(write(connections[connection], reply.data(), reply.size()), ssize_t(reply.size()));
    }
    void hangUp(size_t connection) const { shutdown(connections[connection], SHUT_RDWR); }

    std::vector<Transfer> transfers;
    std::vector<int> connections;
    std::vector<std::string> asked;

  private:
    const Listener listener_;
};

TEST(HttpTest, AServerGetsAFewRequestsAtATimeAndAPageThatHangsLeavesRoom) {
    HandServer server, other;
    for (int i = 0; i < 10; ++i) server.ask("/news?" + std::to_string(i));
    for (int i = 0; i < 5; ++i) server.ask("/photo" + std::to_string(i));
    server.settle();
    EXPECT_EQ(server.asked, (std::vector<std::string>{"GET /news?0", "GET /news?1", "GET /news?2",
                                                      "GET /news?3", "GET /photo0", "GET /photo1"}));
    server.asked.clear();
    server.answer(4);
    server.transfers.erase(server.transfers.begin());  // nobody waits any more
    server.settle();
    EXPECT_EQ(server.asked, (std::vector<std::string>{"GET /photo2", "GET /news?4"}));
    EXPECT_EQ(server.connections.size(), 7u);  // one has served twice
    other.ask("/");
    other.settle();
    EXPECT_EQ(other.asked.size(), 1u);
}

TEST(HttpTest, WhatChangesSomethingIsSentOnceThoughTheConnectionEnds) {
    for (const bool isPost : {false, true}) {
        HandServer server;
        for (int i = 0; i < 3; ++i) server.ask("/" + std::to_string(i));
        server.settle();
        for (size_t i = 0; i < 3; ++i) server.answer(i);
        server.settle();  // three connections are kept
        server.asked.clear();
        server.ask("/order", isPost);
        for (int i = 0; i < 5; ++i) {
            server.settle();
            for (size_t each = 0; each < server.connections.size(); ++each) server.hangUp(each);
        }
        EXPECT_EQ(server.asked.size(), isPost ? 1u : 2u);
        EXPECT_EQ(host::pollHttp(server.transfers.back().get()), host::HttpState::kFailed);

        server.ask("/next", isPost);  // over a new one
        server.settle();
        server.answer(server.connections.size() - 1);
        server.settle();
        EXPECT_EQ(host::pollHttp(server.transfers.back().get()), host::HttpState::kEnded);
    }
}

}  // namespace
