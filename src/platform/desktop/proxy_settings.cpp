#include "platform/linux/proxy_settings.h"

#include <gio/gio.h>

namespace host {
namespace {

Proxy readProxy(const char* schema) {
    g_autoptr(GSettings) settings = g_settings_new(schema);
    g_autofree char* host = g_settings_get_string(settings, "host");
    return {host, g_settings_get_int(settings, "port")};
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

    ProxySettings result{
        readProxy("org.gnome.system.proxy.http"), readProxy("org.gnome.system.proxy.https"), {}};
    g_auto(GStrv) exceptions = g_settings_get_strv(settings, "ignore-hosts");
    for (char** each = exceptions; *each; ++each) result.exceptions.push_back(*each);
    return result;
}

}  // namespace host
