/*
 * Reports that the desktop has no proxy settings, on every call.
 */
#include "platform/linux/proxy_settings.h"

namespace host {

std::optional<ProxySettings> desktopProxySettings() {
    return std::nullopt;
}

}  // namespace host
