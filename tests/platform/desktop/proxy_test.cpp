/*
 * Checks which proxy the host code picks from the GNOME proxy settings, and how an HTTP transfer
 * behaves behind a SOCKS one. Both tests insist on GSettings' memory backend, write proxy values
 * through it and compare what proxyFor returns for plain and secure requests. The second test also
 * plays the SOCKS server itself, on a local listener driven from the same thread as the transfer.
 * The settings are shared within the process, so each test resets the mode at its end.
 */
#include <fcntl.h>
#include <gio/gio.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "platform/host/http.h"
#include "platform/host/net.h"
#include "tests/support/listener.h"
#include "tests/support/waiting.h"

namespace {

TEST(DesktopProxyTest, ThePasswordIsForTheProxyThatItWasSetFor) {
    // A fatal assertion, placed before the first write, so with another backend the test stops
    // before it changes a setting.
    ASSERT_STREQ(std::getenv("GSETTINGS_BACKEND"), "memory") << "the user's own settings would change";
    g_autoptr(GSettings) common = g_settings_new("org.gnome.system.proxy");
    g_autoptr(GSettings) plain = g_settings_new("org.gnome.system.proxy.http");
    g_autoptr(GSettings) secure = g_settings_new("org.gnome.system.proxy.https");
    g_settings_set_string(common, "mode", "manual");
    g_settings_set_string(plain, "host", "proxy.test");
    g_settings_set_int(plain, "port", 3128);
    g_settings_set_string(plain, "authentication-user", "ann");
    g_settings_set_string(plain, "authentication-password", "secret");
    // The credentials are stored only with the plain proxy. The secure one gets them just when its
    // host and port both match: proxy.test:3128 yields "ann", while proxy.test:3129 and
    // other.test:3128 yield no user. The last row matches too, but authentication is switched off.
    const struct {
        bool isUsed;
        const char* secureHost;
        int securePort;
        const char *plainUser, *secureUser;
    } cases[] = {
        {true, "proxy.test", 3128, "ann", "ann"},
        {true, "proxy.test", 3129, "ann", ""},
        {true, "other.test", 3128, "ann", ""},
        {false, "proxy.test", 3128, "", ""},
    };
    for (const auto& each : cases) {
        g_settings_set_boolean(plain, "use-authentication", each.isUsed);
        g_settings_set_string(secure, "host", each.secureHost);
        g_settings_set_int(secure, "port", each.securePort);
        for (const bool isSecure : {false, true}) {
            const host::Proxy proxy = host::proxyFor("site.test", isSecure);
            const std::string user = isSecure ? each.secureUser : each.plainUser;
            EXPECT_EQ(proxy.host, isSecure ? each.secureHost : "proxy.test");
            EXPECT_EQ(proxy.user, user) << each.secureHost << each.securePort;
            EXPECT_EQ(proxy.password, user.empty() ? "" : "secret");
        }
    }
    g_settings_reset(common, "mode");
}

TEST(DesktopProxyTest, ASocksProxyIsForWhatHasNoOther) {
    ASSERT_STREQ(std::getenv("GSETTINGS_BACKEND"), "memory") << "the user's own settings would change";
    g_autoptr(GSettings) common = g_settings_new("org.gnome.system.proxy");
    g_autoptr(GSettings) plain = g_settings_new("org.gnome.system.proxy.http");
    g_autoptr(GSettings) secure = g_settings_new("org.gnome.system.proxy.https");
    g_autoptr(GSettings) socks = g_settings_new("org.gnome.system.proxy.socks");
    int port;
    const int listener = listenAtFreePort(port);
    // Accepting happens in the same loop that polls the transfer, so a blocking accept would stop
    // the transfer from ever connecting.
    fcntl(listener, F_SETFL, O_NONBLOCK);
    g_settings_set_string(common, "mode", "manual");
    g_settings_set_string(socks, "host", "127.0.0.1");
    g_settings_set_int(socks, "port", port);
    for (const char* plainHost : {"proxy.test", ""}) {
        for (const char* secureHost : {"secure.test", ""}) {
            g_settings_set_string(plain, "host", plainHost);
            g_settings_set_string(secure, "host", secureHost);
            // For a plain request only the plain host decides; the secure host, shown on failure,
            // must make no difference.
            EXPECT_EQ(host::proxyFor("site.test", false).isSocks, !*plainHost) << secureHost;
            for (const int securePort : {0, 3128}) {
                g_settings_set_int(secure, "port", securePort);
                const std::string other = *secureHost && securePort ? secureHost : plainHost;
                EXPECT_EQ(host::proxyFor("site.test", true).host, other.empty() ? "127.0.0.1" : other);
            }
        }
    }
    // The SOCKS proxy is still set here, yet localhost must be reached directly.
    EXPECT_EQ(host::proxyFor("localhost", false).host, "");

    // It is told the name: to look that up here would tell others. Its own address says nothing about the
    // site, though both have the same port.
    host::HttpRequest request;
    // The loops above ended with both other hosts empty, so this request goes through the SOCKS
    // listener.
    request.url = "http://site.test:" + std::to_string(port) + "/";
    request.mayReach = [](const std::string&) { return false; };
    const struct {
        char answer;
        host::HttpFailure failure;
    } cases[] = {{0, host::HttpFailure::kNone},
                 {2, host::HttpFailure::kProxyRefuses},
                 {4, host::HttpFailure::kUnknownHost},
                 {5, host::HttpFailure::kRefused}};
    for (const auto& [answer, failure] : cases) {
        host::HttpTransfer* const transfer = host::startHttp(request);
        int client = -1;
        std::string heard;
        // Each call advances the transfer, accepts the client once and gathers what it sent. Until
        // a client is there, read gets -1 and fails harmlessly. It also succeeds once the transfer
        // has ended, since a refused one never sends the later text.
        const auto hears = [&](const char* text) {
            return waitUntil([&] {
                const bool hasEnded = host::pollHttp(transfer) != host::HttpState::kRunning;
                if (client < 0) client = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK);
                char bytes[64];
                const ssize_t count = read(client, bytes, sizeof bytes);
                if (count > 0) heard.append(bytes, size_t(count));
                return hasEnded || heard.find(text) != heard.npos;
            });
        };
        EXPECT_TRUE(hears("\5"));
        // SOCKS version 5, then method 0, no authentication. The length is explicit because the
        // second byte is zero.
        EXPECT_EQ(write(client, "\5\0", 2), 2);
        EXPECT_TRUE(hears("site.test"));
        // Version, the answer under test, a reserved byte, address type 1 (IPv4), then four
        // address and two port bytes, all zero.
        const char reply[] = {5, answer, 0, 1, 0, 0, 0, 0, 0, 0};
        EXPECT_EQ(write(client, reply, sizeof reply), ssize_t(sizeof reply));
        // With answer 0 the HTTP request follows through the tunnel; with 2, 4 or 5 the wait
        // finishes because the transfer ends.
        EXPECT_TRUE(hears("GET /"));
        EXPECT_EQ(host::httpFailure(transfer), failure) << int(answer);
        host::closeHttp(transfer);
        close(client);
    }
    close(listener);
    g_settings_reset(common, "mode");
}

}  // namespace
