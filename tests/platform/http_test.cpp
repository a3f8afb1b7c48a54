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
#include <thread>

#include "tests/support/listener.h"

namespace {

using Transfer = std::unique_ptr<host::HttpTransfer, decltype(&host::closeHttp)>;

// A server that takes a connection and then neither reads nor answers.
class SilentServer {
  public:
    ~SilentServer() {
        close(connection_);
        close(listener_);
    }

    Transfer ask(host::HttpBody* body = nullptr) {
        host::HttpRequest request;
        request.url = "http://127.0.0.1:" + std::to_string(port_) + "/";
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
        if (connection_ < 0) connection_ = accept4(listener_, nullptr, nullptr, SOCK_NONBLOCK);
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
    int port_ = 0;
    const int listener_ = [this] {
        const int listener = listenAtFreePort(port_);
        fcntl(listener, F_SETFL, O_NONBLOCK);
        return listener;
    }();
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

}  // namespace
