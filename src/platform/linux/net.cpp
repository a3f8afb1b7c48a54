#include "platform/host/net.h"

#include <arpa/inet.h>
#include <curl/curl.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <optional>
#include <string_view>

#include "foundation/host_name.h"
#include "platform/linux/proxy_settings.h"

namespace host {
namespace {

struct AddressBytes {
    explicit AddressBytes(const std::string& text)
        : size(inet_pton(AF_INET, text.c_str(), bytes) == 1    ? 4
               : inet_pton(AF_INET6, text.c_str(), bytes) == 1 ? 16
                                                               : 0) {}
    bool beginsLike(const AddressBytes& other, int bits) const {
        if (size != other.size || bits < 0 || bits > 8 * size) return false;
        for (int bit = 0; bit < bits; ++bit) {
            if ((bytes[bit / 8] ^ other.bytes[bit / 8]) & (0x80 >> bit % 8)) return false;
        }
        return true;
    }

    unsigned char bytes[16] = {};
    int size;
};

bool covers(std::string_view exception, const std::string& host) {
    if (exception == "*") return true;
    if (const size_t slash = exception.find('/'); slash != exception.npos) {
        const AddressBytes network{std::string(exception.substr(0, slash))}, address(host);
        return address.size &&
               address.beginsLike(network, std::atoi(std::string(exception.substr(slash + 1)).c_str()));
    }
    if (exception.starts_with('*')) exception.remove_prefix(1);
    if (exception.starts_with('.')) exception.remove_prefix(1);
    if (exception.empty() || exception.size() > host.size()) return false;
    const size_t start = host.size() - exception.size();
    return curl_strnequal(&host[start], exception.data(), exception.size()) &&
           (start == 0 || (host[start - 1] == '.' && !AddressBytes(host).size));
}

// "http://user:password@host:port" or less. Proxies that speak TLS or SOCKS themselves are not for us.
Proxy parseProxy(const char* value) {
    constexpr int kUsualPort = 1080;
    std::string text = value ? value : "";
    if (text.find("://") == text.npos) text.insert(0, "http://");
    const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
    if (!text.starts_with("http://") || curl_url_set(url.get(), CURLUPART_URL, text.c_str(), 0)) return {};
    const auto part = [&](CURLUPart which) {
        char* value = nullptr;
        curl_url_get(url.get(), which, &value, CURLU_URLDECODE);
        const std::unique_ptr<char, decltype(&curl_free)> owned(value, curl_free);
        return std::string(value ? value : "");
    };
    const std::string port = part(CURLUPART_PORT);
    return {part(CURLUPART_HOST), port.empty() ? kUsualPort : std::atoi(port.c_str()), part(CURLUPART_USER),
            part(CURLUPART_PASSWORD)};
}

const char* variable(const char* name, const char* otherName) {
    const char* const value = std::getenv(name);
    return value ? value : std::getenv(otherName);
}

ProxySettings environmentSettings() {
    // The upper-case form of the first could come from a web server's client.
    ProxySettings settings{
        parseProxy(std::getenv("http_proxy")), parseProxy(variable("https_proxy", "HTTPS_PROXY")), {}};
    const char* const exceptions = variable("no_proxy", "NO_PROXY");
    for (std::string_view rest = exceptions ? exceptions : ""; !rest.empty();) {
        const size_t length = std::min(rest.find_first_of(", "), rest.size());
        if (length) settings.exceptions.emplace_back(rest.substr(0, length));
        rest.remove_prefix(std::min(length + 1, rest.size()));
    }
    return settings;
}

Proxy chooseProxy(const ProxySettings& settings, const std::string& host, bool secure) {
    const bool bracketed = host.starts_with('[') && host.ends_with(']');
    const std::string name = bracketed ? host.substr(1, host.size() - 2) : host;
    for (const std::string& exception : settings.exceptions) {
        if (covers(exception, name)) return {};
    }
    const Proxy& proxy = secure ? settings.secure : settings.plain;
    return proxy.port ? proxy : Proxy{};
}

using Interfaces = std::unique_ptr<ifaddrs, decltype(&freeifaddrs)>;

Interfaces interfaces() {
    ifaddrs* first = nullptr;
    getifaddrs(&first);
    return {first, freeifaddrs};
}

}  // namespace

std::optional<Proxy> desktopProxyFor(const std::string& host, bool secure) {
    const std::optional<ProxySettings> settings = desktopProxySettings();
    return settings ? std::optional(chooseProxy(*settings, host, secure)) : std::nullopt;
}

Proxy proxyFor(const std::string& host, bool secure) {
    const std::optional<Proxy> desktop = desktopProxyFor(host, secure);
    return desktop ? *desktop : chooseProxy(environmentSettings(), host, secure);
}

bool isOffline() {
    const Interfaces all = interfaces();
    for (const ifaddrs* at = all.get(); at; at = at->ifa_next) {
        IpAddress address;
        if (at->ifa_flags & IFF_RUNNING && at->ifa_addr && address.fromSocketAddress(at->ifa_addr) &&
            !address.isLoopback() && !address.isLinkLocal())
            return false;
    }
    return true;
}

std::vector<std::string> localAddresses(int family) {
    std::vector<std::string> result;
    const Interfaces all = interfaces();
    for (const ifaddrs* at = all.get(); at; at = at->ifa_next) {
        if (!at->ifa_addr || at->ifa_addr->sa_family != family || at->ifa_flags & IFF_LOOPBACK) continue;
        char text[INET6_ADDRSTRLEN];
        const void* const bytes =
            family == AF_INET ? static_cast<void*>(&reinterpret_cast<sockaddr_in*>(at->ifa_addr)->sin_addr)
                              : &reinterpret_cast<sockaddr_in6*>(at->ifa_addr)->sin6_addr;
        if (inet_ntop(family, bytes, text, sizeof text)) result.emplace_back(text);
    }
    return result;
}

void watchConnection(int socket) {
    constexpr int kOn = 1, kIdle = 20, kBetweenProbes = 4, kProbes = 9;  // in seconds, but for the last
    setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &kOn, sizeof kOn);
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &kIdle, sizeof kIdle);
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPINTVL, &kBetweenProbes, sizeof kBetweenProbes);
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPCNT, &kProbes, sizeof kProbes);
}

// The system itself tries for a quarter of an hour. TCP_USER_TIMEOUT would shorten that, but it also ends the
// connection to a peer that answers and has no time to read.
bool isConnectionLost(int socket) {
    constexpr uint32_t kLongestSilence = 57'000;  // milliseconds; probes keep it shorter
    constexpr int kChance = 2;                    // questions whose answers may have been lost
    tcp_info info = {};
    socklen_t size = sizeof info;
    return !getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) && info.tcpi_state == TCP_ESTABLISHED &&
           (info.tcpi_unacked || info.tcpi_probes > kChance) && info.tcpi_last_ack_recv > kLongestSilence;
}

// The system lists all sockets, each with its owner: "0: 0100007F:1EFF 00000000:0000 0A ... uid".
bool isOwnListener(int port) {
    constexpr unsigned kListens = 0x0A;
    bool isOwn = false;
    for (const char* const list : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        std::ifstream sockets(list);
        for (std::string line; std::getline(sockets, line);) {
            unsigned itsPort, state, owner;
            const int found =
                std::sscanf(line.c_str(), "%*d: %*[^:]:%x %*s %x %*s %*s %*s %u", &itsPort, &state, &owner);
            if (found != 3 || itsPort != unsigned(port) || state != kListens) continue;
            if (owner != geteuid()) return false;
            isOwn = true;
        }
    }
    return isOwn;
}

}  // namespace host
