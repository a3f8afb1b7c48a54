/*
 * Opens the transport of a channel by the address's scheme and the wanted proxy type. openRoad()
 * chooses the way: a tunnel in HTTP, or a socket that leads to the server directly, through a
 * proxy asked with CONNECT, or through one found by ProxyDiscovery. Each way passes its road to
 * useRoad() before connecting and gives up if that fails. Direct and CONNECT connections end in
 * secure(), which does the TLS handshake for "rtmps".
 */
#include <algorithm>

#include "foundation/host_name.h"
#include "foundation/strings/base64.h"
#include "net/io/network_interfaces.h"
#include "net/io/tls_socket.h"
#include "net/rtmp/http_tunnel.h"
#include "net/rtmp/rtmp_channel.h"
#include "platform/host/net.h"

// How a connection reaches its server: directly, through the desktop's proxy, through one that the local
// network names, or inside HTTP.

namespace {

class SocketRoad final : public Transport {
  public:
    bool send(std::span<const uint8_t> bytes) override { return socket.send(bytes); }
    // Negative results become 0, since as a size_t -1 would be a huge count.
    size_t receive(std::span<uint8_t> buffer) override { return size_t(std::max(socket.receive(buffer), 0)); }
    void handOver() override { socket.handOver(); }
    void endSending() override { socket.endSending(); }
    void close() override { socket.close(); }

    TlsSocket socket;
};

// Null: the end of the connection tells enough.
const char* statusOf(TlsSocket::Result result) {
    switch (result) {
        case TlsSocket::kUnavailable:
            return "NetConnection.Connect.SSLNotAvailable";
        case TlsSocket::kFailed:
            return "NetConnection.Connect.SSLHandshakeFailed";
        case TlsSocket::kExpired:
            return "NetConnection.Connect.CertificateExpired";
        case TlsSocket::kOtherHost:
            return "NetConnection.Connect.CertificatePrincipalMismatch";
        case TlsSocket::kUnknownSigner:
            return "NetConnection.Connect.CertificateUntrustedSigner";
        case TlsSocket::kRevoked:
            return "NetConnection.Connect.CertificateRevoked";
        case TlsSocket::kBadCertificate:
            return "NetConnection.Connect.CertificateInvalid";
        default:
            // kSecured ends here too, so secure() passes null to postStatus() after a success as
            // well.
            return nullptr;
    }
}

// Nobody there would know of a proxy for this machine itself.
bool mayAskNetwork(const std::string& host) {
    IpAddress address;
    if (address.parse(host, true)) return !address.isLoopback() && !isLocalAddress(address);
    return host != "localhost";
}

}  // namespace

bool RtmpChannel::openRoad() {
    const std::string& scheme = request_.uri.scheme;
    const std::string& type = request_.proxyType;
    if (scheme == "rtmpt" || (scheme == "rtmps" && type == "HTTP")) return openTunnel();
    // A failure here is not final: "best" goes on to the desktop's proxy, and from there to a
    // direct connection if none is set.
    if (scheme == "rtmp" && type == "best" && openThroughDiscovered()) return true;
    // The attempt above may have taken a while, so the channel can have been closed since.
    if (isOpen_ && (type == "CONNECT" || type == "best")) return openThroughProxy();
    return isOpen_ && openDirectly();
}

bool RtmpChannel::openDirectly() {
    const auto road = std::make_shared<SocketRoad>();
    return useRoad(road) && road->socket.connect(request_.uri.host, request_.uri.port) &&
           secure(road->socket);
}

bool RtmpChannel::secure(TlsSocket& socket) {
    if (request_.uri.scheme != "rtmps") return true;
    const TlsSocket::Result result = socket.handshake(request_.uri.host);
    postStatus(statusOf(result));
    isSecure_ = result == TlsSocket::kSecured;
    return isSecure_;
}

// The proxy is asked in the clear, and then passes on whatever it gets.
bool RtmpChannel::openThroughProxy() {
    constexpr size_t kLongestAnswer = 8 << 10;
    const ConnectionUri& uri = request_.uri;
    const host::Proxy proxy = host::proxyFor(uri.host, uri.scheme == "rtmps");
    // CONNECT needs a proxy that speaks HTTP, so a SOCKS one counts like none.
    if (proxy.host.empty() || proxy.isSocks) return openDirectly();
    const auto road = std::make_shared<SocketRoad>();
    if (!useRoad(road) || !road->socket.connect(proxy.host, proxy.port)) return false;
    const std::string server = uri.host + ":" + std::to_string(uri.port);
    std::string question = "CONNECT " + server + " HTTP/1.0\r\nHost: " + server + "\r\n";
    if (!proxy.user.empty())
        question += "Proxy-Authorization: Basic " + base64(proxy.user + ":" + proxy.password) + "\r\n";
    question += "\r\n";
    std::string answer;
    if (!road->send(asBytes(question))) return false;
    while (!answer.ends_with("\r\n\r\n")) {  // what follows is the server's
        uint8_t byte;
        // One byte at a time, to stop exactly behind the blank line: a larger read could swallow
        // the start of the server's own data. An answer that reaches 8192 bytes without that line
        // is given up.
        if (answer.size() >= kLongestAnswer || !road->receive({&byte, 1})) return false;
        answer += char(byte);
    }
    const size_t blank = answer.find(' ');
    // The three characters behind the first blank are the status: "HTTP/1.0 200 OK" gives "200".
    const std::string status = blank == answer.npos ? "" : answer.substr(blank + 1, 3);
    if (status == "401" || status == "407") postStatus("NetConnection.Connect.ProxyAuthFailed");
    if (status != "200") return false;
    proxyType_ = "CONNECT";
    // The proxy only passes bytes on by now, so the handshake is with the server and uses its
    // name, not the proxy's.
    return secure(road->socket);
}

bool RtmpChannel::openThroughDiscovered() {
    constexpr int kWaitMs = 200, kAnyZone = 0;
    const ConnectionUri& uri = request_.uri;
    if (!mayAskNetwork(uri.host)) return false;
    ProxyDiscovery discovery;
    discovery.sendRequest(uint16_t(uri.port), uri.text.substr(0, uri.text.find('?')), kAnyZone, kWaitMs,
                          isOpen_);
    const ProxyDiscoveryReply* const reply = discovery.selectBest();
    const auto road = std::make_shared<SocketRoad>();
    if (!reply || !useRoad(road)) return false;
    // A reply without a port, marked by -1, means the server's own port. If the proxy can't be
    // reached, the direct way is tried with a new road.
    if (!road->socket.connect(reply->proxyHost, reply->proxyPort < 0 ? uri.port : reply->proxyPort)) {
        return isOpen_ && openDirectly();
    }
    // Copied, because `reply` points into `discovery`, which ends with this method.
    discovered_ = *reply;
    proxyType_ = "discovered";
    return true;
}

bool RtmpChannel::openTunnel() {
    const ConnectionUri& uri = request_.uri;
    const bool isSecure = uri.scheme == "rtmps";
    const auto tunnel = std::make_shared<HttpTunnel>((isSecure ? "https://" : "http://") + uri.host + ":" +
                                                     std::to_string(uri.port));
    if (!useRoad(tunnel) || !tunnel->open()) return false;
    // The encryption comes with "https" inside the tunnel's requests, so secure() has no part in
    // it and the flag is set here.
    isSecure_ = isSecure;
    if (!host::proxyFor(uri.host, isSecure).host.empty()) proxyType_ = "HTTP";
    return true;
}
