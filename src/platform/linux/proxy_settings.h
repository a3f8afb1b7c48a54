#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/host/net.h"

namespace host {

struct ProxySettings {
    Proxy plain, secure;
    std::vector<std::string> exceptions;  // names, their parents with or without "*.", addresses with "/bits"
};

// What the user has set for the desktop. Without it the environment counts.
std::optional<ProxySettings> desktopProxySettings();
std::optional<Proxy> desktopProxyFor(const std::string& host, bool secure);  // the same for one host

}  // namespace host
