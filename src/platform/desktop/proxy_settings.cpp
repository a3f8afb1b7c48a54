#include "platform/linux/proxy_settings.h"

#include <gio/gio.h>

namespace host {
namespace {

Proxy readProxy(GSettings* settings) {
    g_autofree char* host = g_settings_get_string(settings, "host");
    return {host, g_settings_get_int(settings, "port")};
}

// Only this one has a place for a user's name and password.
Proxy readPlainProxy() {
    g_autoptr(GSettings) settings = g_settings_new("org.gnome.system.proxy.http");
    Proxy proxy = readProxy(settings);
    if (!g_settings_get_boolean(settings, "use-authentication")) return proxy;
    g_autofree char* user = g_settings_get_string(settings, "authentication-user");
    g_autofree char* password = g_settings_get_string(settings, "authentication-password");
    proxy.user = user;
    proxy.password = password;
    return proxy;
}

bool isFilledIn(const Proxy& proxy) {
    return !proxy.host.empty() && proxy.port;
}

// The same, as the settings say, unless another is filled in: that must not learn the password.
Proxy readSecureProxy(const Proxy& plain) {
    g_autoptr(GSettings) settings = g_settings_new("org.gnome.system.proxy.https");
    const Proxy proxy = readProxy(settings);
    const bool isAnother = isFilledIn(proxy) && (proxy.host != plain.host || proxy.port != plain.port);
    return isAnother ? proxy : plain;
}

// As in other programs, it is for what has no proxy of its own.
Proxy readSocksProxy() {
    g_autoptr(GSettings) settings = g_settings_new("org.gnome.system.proxy.socks");
    Proxy proxy = readProxy(settings);
    proxy.isSocks = true;
    return proxy;
}

}  // namespace

std::optional<ProxySettings> desktopProxySettings() {
    // To open a schema that is not installed would end the program.
    GSettingsSchemaSource* const source = g_settings_schema_source_get_default();
    g_autoptr(GSettingsSchema) schema =
        source ? g_settings_schema_source_lookup(source, "org.gnome.system.proxy", TRUE) : nullptr;
    if (!schema) return std::nullopt;
    g_autoptr(GSettings) settings = g_settings_new("org.gnome.system.proxy");
    g_autofree char* mode = g_settings_get_string(settings, "mode");
    if (std::string_view(mode) != "manual") return std::nullopt;

    const Proxy plain = readPlainProxy();
    ProxySettings result{plain, readSecureProxy(plain), {}};
    for (Proxy* proxy : {&result.plain, &result.secure}) {
        if (!isFilledIn(*proxy)) *proxy = readSocksProxy();
    }
    g_auto(GStrv) exceptions = g_settings_get_strv(settings, "ignore-hosts");
    for (char** each = exceptions; *each; ++each) result.exceptions.push_back(*each);
    return result;
}

}  // namespace host
