#include "net/io/tls_socket.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <openssl/ssl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <thread>
#include <vector>

#include "net/io/connection_attempt.h"
#include "platform/host/net.h"
#include "tests/net/certificates.h"
#include "tests/net/echo_server.h"
#include "tests/support/listener.h"
#include "tests/support/waiting.h"

namespace {

// Takes one connection, answers one line in the clear, then gives back under TLS what it gets.
class TlsEcho {
  public:
    explicit TlsEcho(const std::string& name) : listener_(listenAtFreePort(port)) {
        thread_ = std::thread([this, path = certificate(name)] { serve(path.c_str()); });
    }
    ~TlsEcho() {
        thread_.join();
        close(listener_);
    }
    int port;

  private:
    void serve(const char* path) {
        const int connection = accept(listener_, nullptr, nullptr);
        char bytes[65536];
        EXPECT_EQ(recv(connection, bytes, sizeof bytes, 0), 6);
        EXPECT_EQ(send(connection, "ready\n", 6, 0), 6);
        SSL_CTX* const context = SSL_CTX_new(TLS_server_method());
        EXPECT_EQ(SSL_CTX_use_certificate_file(context, path, SSL_FILETYPE_PEM), 1);
        EXPECT_EQ(SSL_CTX_use_PrivateKey_file(context, path, SSL_FILETYPE_PEM), 1);
        SSL* const ssl = SSL_new(context);
        SSL_set_fd(ssl, connection);
        if (SSL_accept(ssl) == 1) {
            for (int count; (count = SSL_read(ssl, bytes, sizeof bytes)) > 0;) SSL_write(ssl, bytes, count);
        }
        SSL_free(ssl);
        SSL_CTX_free(context);
        close(connection);
    }

    int listener_;
    std::thread thread_;
};

void greet(TlsSocket& socket) {
    uint8_t reply[16];
    EXPECT_TRUE(socket.send({reinterpret_cast<const uint8_t*>("hello\n"), 6}));
    EXPECT_EQ(socket.receive(reply), 6);
}

TEST(TlsSocketTest, CertificatesAreChecked) {
    const struct {
        const char *certificate, *host;
        TlsSocket::Result result;
    } cases[] = {
        {"good", "localhost", TlsSocket::kSecured},          {"good", "127.0.0.1", TlsSocket::kSecured},
        {"good", "other.localhost", TlsSocket::kOtherHost},  {"good", "127.0.0.2", TlsSocket::kOtherHost},
        {"expired", "localhost", TlsSocket::kExpired},       {"other", "localhost", TlsSocket::kOtherHost},
        {"foreign", "localhost", TlsSocket::kUnknownSigner},
    };
    for (const auto& each : cases) {
        TlsEcho server(each.certificate);
        TlsSocket socket;
        ASSERT_TRUE(socket.connect("localhost", server.port));
        greet(socket);
        EXPECT_EQ(socket.handshake(each.host), each.result) << each.certificate << " for " << each.host;
    }
}

TEST(TlsSocketTest, BytesBothWaysAtOnceAndAWaitThatCloseEnds) {
    TlsEcho server("good");
    TlsSocket socket;
    ASSERT_TRUE(socket.connect("127.0.0.1", server.port));
    greet(socket);
    ASSERT_EQ(socket.handshake("localhost"), TlsSocket::kSecured);
    std::vector<uint8_t> sent(3000000), received;
    for (size_t i = 0; i < sent.size(); ++i) sent[i] = uint8_t(i * i >> 7);
    std::atomic<size_t> arrived = 0;
    std::thread reader([&] {
        uint8_t bytes[10000];
        for (int32_t count; (count = socket.receive(bytes)) > 0; arrived = received.size())
            received.insert(received.end(), bytes, bytes + count);
    });
    EXPECT_TRUE(socket.send(sent));
    EXPECT_TRUE(waitUntil([&] { return arrived == sent.size(); }));
    socket.close();
    reader.join();
    EXPECT_TRUE(received == sent) << received.size();
    EXPECT_FALSE(socket.send(sent));
}

TEST(TlsSocketTest, NobodyListens) {
    TlsSocket socket;
    EXPECT_FALSE(socket.connect("127.0.0.1", 1));
    EXPECT_EQ(socket.handshake("127.0.0.1"), TlsSocket::kNotConnected);
    EXPECT_FALSE(TlsSocket().connect("no-such-host.invalid", 80));
}

TEST(ConnectionAttemptTest, TheSystemAsksAfterASilentPeer) {
    const EchoServer server;
    ConnectionAttempt attempt("127.0.0.1", server.port);
    ASSERT_TRUE(waitUntil([&] { return attempt.poll() != ConnectionAttempt::State::kUnderWay; }));
    const int connection = attempt.takeSocket();
    int isAsked = 0;
    socklen_t size = sizeof isAsked;
    EXPECT_EQ(getsockopt(connection, SOL_SOCKET, SO_KEEPALIVE, &isAsked, &size), 0);
    EXPECT_TRUE(isAsked);
    close(connection);
}

TEST(ProxyTest, EnvironmentAndExceptions) {
    setenv("http_proxy", "http://user:w%40rd@proxy.test:3128/", 1);
    setenv("https_proxy", "secure.test", 1);
    setenv("no_proxy", "localhost, .inner.test,10.0.0.0/8,*.star.test", 1);
    const struct {
        const char* host;
        bool secure;
        const char* proxy;
        int port;
    } cases[] = {
        {"site.test", false, "proxy.test", 3128},
        {"site.test", true, "secure.test", 1080},
        {"LocalHost", true, "", 0},
        {"a.inner.test", false, "", 0},
        {"inner.test", false, "", 0},
        {"dinner.test", false, "proxy.test", 3128},
        {"x.star.test", false, "", 0},
        {"10.20.30.40", false, "", 0},
        {"11.20.30.40", false, "proxy.test", 3128},
    };
    for (const auto& each : cases) {
        const host::Proxy proxy = host::proxyFor(each.host, each.secure);
        EXPECT_EQ(proxy.host, each.proxy) << each.host;
        EXPECT_EQ(proxy.port, each.port) << each.host;
        EXPECT_EQ(proxy.user + " " + proxy.password, proxy.port == 3128 ? "user w@rd" : " ") << each.host;
    }
    setenv("http_proxy", "socks5://proxy.test:1080", 1);
    EXPECT_EQ(host::proxyFor("site.test", false).host, "");
    for (const char* name : {"http_proxy", "https_proxy", "no_proxy"}) unsetenv(name);
}

}  // namespace
