#include <gio/gio.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/host/net.h"

namespace {

TEST(DesktopProxyTest, ThePasswordIsForTheProxyThatItWasSetFor) {
    ASSERT_STREQ(std::getenv("GSETTINGS_BACKEND"), "memory") << "the user's own settings would change";
    g_autoptr(GSettings) common = g_settings_new("org.gnome.system.proxy");
    g_autoptr(GSettings) plain = g_settings_new("org.gnome.system.proxy.http");
    g_autoptr(GSettings) secure = g_settings_new("org.gnome.system.proxy.https");
    g_settings_set_string(common, "mode", "manual");
    g_settings_set_string(plain, "host", "proxy.test");
    g_settings_set_int(plain, "port", 3128);
    g_settings_set_string(plain, "authentication-user", "ann");
    g_settings_set_string(plain, "authentication-password", "secret");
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

}  // namespace
