#include "net/rtmp/proxy_discovery.h"
#include "tests/net/streaming/fronts.h"
#include "tests/net/streaming/server_movie.h"

namespace {

class RoadsTest : public ServerTest {
  protected:
    RoadsTest() { certificate("good"); }
    ~RoadsTest() override {
        for (const char* name : {"http_proxy", "https_proxy"}) unsetenv(name);
        setenv("no_proxy", "*", 1);
    }

    std::string travel(const std::string& scheme, int port, const std::string& proxyType,
                       const char* host = "localhost") {
        return playMovie("nc.proxyType = '" + proxyType + R"(';
            function connected() { finish([nc.protocol, nc.usingTLS, nc.connectedProxyType]); }
            on["NetConnection.Connect.Failed"] = next;)",
                         scheme + "://" + host + ":" + std::to_string(port) + "/app");
    }
};

TEST_F(RoadsTest, areSecuredIfTheCertificateIsSound) {
    for (const auto& [name, trace] : {
             std::pair{"good", "Connect.Success\nrtmps,true,none\n"},
             {"expired", "Connect.CertificateExpired\nConnect.Failed!\n"},
             {"other", "Connect.CertificatePrincipalMismatch\nConnect.Failed!\n"},
             {"foreign", "Connect.CertificateUntrustedSigner\nConnect.Failed!\n"},
         }) {
        const TlsFront tls(rtmp.port, name);
        EXPECT_EQ(travel("rtmps", tls.port, "none"), trace);
    }
}

TEST_F(RoadsTest, leadThroughTheDesktopsProxy) {
    const TlsFront tls(rtmp.port, "good");
    setenv("no_proxy", "a.localhost", 1);
    const struct {
        const char *scheme, *status, *trace, *user = "", *line = "";
    } cases[] = {
        {"rtmp", "200 Fine", "Connect.Success\nrtmp,false,CONNECT\n"},
        {"rtmps", "200 Fine", "Connect.Success\nrtmps,true,CONNECT\n"},
        {"rtmp", "200 Fine", "Connect.Success\nrtmp,false,CONNECT\n", "user:word@",
         "Proxy-Authorization: Basic dXNlcjp3b3Jk\r\n"},
        {"rtmp", "407 Who?", "Connect.ProxyAuthFailed\nConnect.Failed!\n"},
        {"rtmp", "500 Broken", "Connect.Failed!\n"},
    };
    for (const auto& c : cases) {
        const bool isSecure = std::string(c.scheme) == "rtmps";
        ProxyFront proxy(isSecure ? tls.port : rtmp.port, c.status);
        setenv(isSecure ? "https_proxy" : "http_proxy",
               ("http://" + std::string(c.user) + "127.0.0.1:" + std::to_string(proxy.port)).c_str(), 1);
        EXPECT_EQ(travel(c.scheme, 3, "CONNECT"), c.trace) << c.status;
        EXPECT_EQ(proxy.question.text(),
                  "CONNECT localhost:3 HTTP/1.0\r\nHost: localhost:3\r\n" + std::string(c.line) + "\r\n");
    }
}

TEST_F(RoadsTest, leadThroughHttp) {
    TunnelFront tunnel(rtmp.port);
    EXPECT_EQ(travel("rtmpt", tunnel.port, "none"), "Connect.Success\nrtmpt,false,none\n");
    EXPECT_TRUE(tunnel.actions.text().starts_with("os")) << tunnel.actions.text();
    TunnelFront second(rtmp.port);
    const TlsFront tls(second.port, "good");
    EXPECT_EQ(travel("rtmps", tls.port, "HTTP"), "Connect.Success\nrtmps,true,none\n");
}

// What the local network answers: a proxy, with two words for the server.
std::vector<uint8_t> answer(const std::string& text, uint8_t op = 2, uint8_t type = 5,
                            const std::string& vendor = "Brennavick Zindo Proxy Auto-Discovery") {
    DhcpMessage message{.op = op};
    message.options.emplace(DhcpMessage::kVendorClass, std::vector<uint8_t>(vendor.begin(), vendor.end()));
    message.options.emplace(DhcpMessage::kMessageType, std::vector<uint8_t>{type});
    message.options.emplace(DhcpMessage::kVendorText, std::vector<uint8_t>(text.begin(), text.end()));
    return message.serialize();
}

TEST_F(RoadsTest, leadToTheProxyThatTheNetworkNames) {
    const int listener = socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    socklen_t size = sizeof address;
    auto* const raw = reinterpret_cast<sockaddr*>(&address);
    ASSERT_FALSE(bind(listener, raw, size) || getsockname(listener, raw, &size));
    const int port = ntohs(address.sin_port);
    std::string question;
    std::thread network([&] {
        char bytes[1024];
        sockaddr_storage from;
        socklen_t fromSize = sizeof from;
        const ssize_t count =
            recvfrom(listener, bytes, sizeof bytes, 0, reinterpret_cast<sockaddr*>(&from), &fromSize);
        question.assign(bytes, size_t(std::max<ssize_t>(count, 0)));
        const std::string proxy = "proxyinfo=127.0.0.1:" + std::to_string(rtmp.port);
        for (const auto& reply : {answer("tag=zkadresp;proxyinfo=127.0.0.1:1;affinity=9"),
                                  answer("tag=zkadresp;" + proxy + ";affinity=5;site=b;rack=7")}) {
            sendto(listener, reply.data(), reply.size(), 0, reinterpret_cast<sockaddr*>(&from), fromSize);
        }
    });
    ProxyDiscovery::broadcastAddress = "127.255.255.255";
    EXPECT_EQ(travel("rtmp", port, "best", "127.0.0.2"), "Connect.Success\nrtmp,false,discovered\n");
    ProxyDiscovery::broadcastAddress = "255.255.255.255";
    shutdown(listener, SHUT_RDWR);
    network.join();
    close(listener);
    EXPECT_NE(question.find(";zone=0;uri=rtmp://127.0.0.2:" + std::to_string(port) + "/app"), question.npos);
    EXPECT_EQ(rtmp.valuesOf("connect"),
              Values(Values::Members{{"app", Values("app")},
                                     {"tcUrl", Values("rtmp://127.0.0.2:" + std::to_string(port) + "/app")},
                                     {"zkad", Values(true)},
                                     {"objectEncoding", Values(0)},
                                     {"zkadFields",
                                      Values(Values::Members{{"site", Values("b")}, {"rack", Values("7")}})}},
                     "one", Values::Members{{"a", Values(2)}})
                  .bytes);
}

TEST(ProxyDiscoveryTest, readsOnlyWhatIsMeantForIt) {
    const std::string text = "tag=zkadresp;proxyinfo=[::1]:80/x;none;last=1";
    const auto reply = ProxyDiscovery::readReply(answer(text));
    ASSERT_TRUE(reply);
    EXPECT_EQ(reply->proxyHost + " " + std::to_string(reply->proxyPort), "[::1] 80");
    EXPECT_EQ(reply->extras.size(), 1u);
    EXPECT_EQ(ProxyDiscovery::readReply(answer("tag=zkadresp;proxyinfo=host"))->proxyPort, -1);
    auto cut = answer(text);
    cut.pop_back();
    for (const auto& wrong :
         {answer(text, 1), answer(text, 2, 2), answer(text, 2, 5, "Another"), answer("tag=zkadresp"),
          answer("tag=zkadreq;proxyinfo=a:1"), answer("tag=zkadresp;proxyinfo=a:0"), cut}) {
        EXPECT_FALSE(ProxyDiscovery::readReply(wrong));
    }
}

}  // namespace
