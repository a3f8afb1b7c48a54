#include <gio/gio.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

#include "platform/host/clock.h"
#include "platform/host/loop.h"
#include "platform/host/system.h"

namespace {

// Asks `done` once more at the end, so the result says whether the condition holds, even if the 60
// seconds have run out.
bool waitFor(const std::function<bool()>& done) {
    const uint64_t end = host::microseconds() + 60'000'000;
    while (!done() && host::microseconds() < end) host::handleEvents(5);
    return done();
}

// The part of GNOME's session that programs ask not to darken the screen, on a bus of its own.
class Session {
  public:
    Session() {
        // Ends with this thread, whatever becomes of the test.
        daemon_ =
            popen("exec setpriv --pdeathsig TERM dbus-daemon --session --nofork --print-address=1", "r");
        char address[256] = {};
        // The daemon prints its address once it listens, so this read also waits for it. After a
        // failure isReady stays false, which the test notices.
        if (!daemon_ || fscanf(daemon_, "%255s", address) != 1) return;
        setenv("DBUS_SESSION_BUS_ADDRESS", address, 1);
        // The second flag makes GIO say Hello to the daemon; without that the connection could not
        // own a name.
        constexpr auto kFlags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                     G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
        bus_ = g_dbus_connection_new_for_address_sync(address, kFlags, nullptr, nullptr, nullptr);
        if (!bus_) return;
        // GIO checks calls against these signatures first, so onCall may read its arguments by
        // place and type.
        constexpr char kInterface[] = R"(<node><interface name="org.gnome.SessionManager">
            <method name="Inhibit"><arg type="s" direction="in"/><arg type="u" direction="in"/>
                <arg type="s" direction="in"/><arg type="u" direction="in"/><arg type="u" direction="out"/></method>
            <method name="Uninhibit"><arg type="u" direction="in"/></method></interface></node>)";
        g_autoptr(GDBusNodeInfo) node = g_dbus_node_info_new_for_xml(kInterface, nullptr);
        static const GDBusInterfaceVTable kMethods = {onCall, nullptr, nullptr, {}};
        // Comes before the name is requested, so that whoever sees the name finds the object
        // there.
        g_dbus_connection_register_object(bus_, "/org/gnome/SessionManager", node->interfaces[0], &kMethods,
                                          this, nullptr, nullptr);
        g_bus_own_name_on_connection(
            bus_, "org.gnome.SessionManager", G_BUS_NAME_OWNER_FLAGS_NONE,
            [](GDBusConnection*, const char*, gpointer self) { static_cast<Session*>(self)->isReady = true; },
            nullptr, this, nullptr);
    }
    ~Session() {
        if (bus_) g_dbus_connection_close_sync(bus_, nullptr, nullptr);
        g_clear_object(&bus_);
        if (daemon_) pclose(daemon_);
    }
    // GIO keeps `this` for the callbacks, so a Session must stay where it is.
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;

    bool isReady = false;
    std::vector<uint32_t> held, released;

  private:
    static void onCall(GDBusConnection*, const char*, const char*, const char*, const char* method,
                       GVariant* arguments, GDBusMethodInvocation* call, gpointer self) {
        constexpr uint32_t kBeingIdle = 8;
        Session& session = *static_cast<Session*>(self);
        if (method == std::string("Inhibit")) {
            uint32_t what = 0;
            g_variant_get_child(arguments, 3, "u", &what);
            EXPECT_EQ(what, kBeingIdle);
            // The first request gets 700, the second 701, so each has a cookie of its own.
            session.held.push_back(uint32_t(700 + session.held.size()));
            return g_dbus_method_invocation_return_value(call, g_variant_new("(u)", session.held.back()));
        }
        uint32_t cookie = 0;
        g_variant_get(arguments, "(u)", &cookie);
        session.released.push_back(cookie);
        g_dbus_method_invocation_return_value(call, nullptr);
    }

    FILE* daemon_ = nullptr;
    GDBusConnection* bus_ = nullptr;
};

TEST(AwakeScreen, IsAskedForOnceAndGivenBack) {
    int argc = 0;
    ASSERT_TRUE(host::start(argc, nullptr));
    static Session session;  // other tests find this bus, too
    ASSERT_TRUE(waitFor([&] { return session.isReady; }));
    {
        const host::AwakeScreen film;
        EXPECT_TRUE(waitFor([&] { return session.held.size() == 1; }));
        const host::AwakeScreen another;
        // That no second call comes can only be shown by leaving it time to arrive.
        host::handleEvents(100);
        EXPECT_EQ(session.held.size(), 1u);
        EXPECT_TRUE(session.released.empty());
    }
    EXPECT_TRUE(waitFor([&] { return session.released == session.held; }));
    { const host::AwakeScreen over; }  // before the session has answered
    // The size matters: just after the block both lists may still be {700} and thus equal. In the
    // end both are {700, 701}.
    EXPECT_TRUE(waitFor([&] { return session.held.size() == 2 && session.released == session.held; }));
}

}  // namespace
