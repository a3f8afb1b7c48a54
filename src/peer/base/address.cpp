/*
 * Converts an IP address with its port between socket structures, text and the bytes that peers
 * exchange. Whatever comes in ends up as a family, a port in host byte order and address bytes in
 * network order, of which IPv4 fills the first four. Unreadable text gives no value, while another
 * socket family or a wrong count of bytes gives an address without a family. The text readers
 * share one view, which each shortens for the next.
 */
#include "peer/base/address.h"

#include <arpa/inet.h>

#include <charconv>
#include <cstring>

#include "peer/base/wire.h"

namespace peer {
namespace {

constexpr size_t kIpv4Size = 4, kIpv6Size = 16;
constexpr uint8_t kIpv6Flag = 0x80;

// Each of these takes what it has read off the front of the text.

template <typename Number>
std::optional<Number> takeNumber(std::string_view& text) {
    Number number;
    // A value too large for the type is an error too: 256 fails as a byte, 65536 as a port.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc()) return std::nullopt;
    text.remove_prefix(end - text.data());
    return number;
}

std::optional<Bytes> takeIpv6(std::string_view& text) {
    // inet_pton needs a terminated string, hence the copy. On failure the text is left untouched,
    // so that fromText can try it as IPv4.
    const std::string host(text.substr(0, text.find(']')));
    Bytes bytes(kIpv6Size, 0);
    if (inet_pton(AF_INET6, host.c_str(), bytes.data()) != 1) return std::nullopt;
    text.remove_prefix(host.size());
    return bytes;
}

std::optional<Bytes> takeIpv4(std::string_view& text) {
    Bytes bytes;
    while (const auto number = takeNumber<uint8_t>(text)) {
        bytes += char(*number);
        if (bytes.size() == kIpv4Size || !text.starts_with('.')) break;
        text.remove_prefix(1);
    }
    // In 1.2.3.4.5 the loop stops after the fourth number, and the ".5" that is left makes it
    // fail.
    if (bytes.size() != kIpv4Size || !(text.empty() || text[0] == ']' || text[0] == ':')) return std::nullopt;
    return bytes;
}

}  // namespace

PeerAddress::PeerAddress(ByteView addressBytes, uint16_t port) {
    if (addressBytes.size() != kIpv4Size && addressBytes.size() != kIpv6Size) return;
    family_ = addressBytes.size() == kIpv4Size ? Family::kIpv4 : Family::kIpv6;
    port_ = port;
    addressBytes.copy(bytes_.data(), bytes_.size());
}

PeerAddress PeerAddress::any(Family family) {
    PeerAddress address;
    address.family_ = family;
    return address;
}

PeerAddress PeerAddress::fromSocketAddress(const sockaddr& address) {
    if (address.sa_family == AF_INET) {
        const auto& ipv4 = reinterpret_cast<const sockaddr_in&>(address);
        return {{reinterpret_cast<const char*>(&ipv4.sin_addr), kIpv4Size}, ntohs(ipv4.sin_port)};
    }
    if (address.sa_family != AF_INET6) return {};
    const auto& ipv6 = reinterpret_cast<const sockaddr_in6&>(address);
    PeerAddress result({reinterpret_cast<const char*>(&ipv6.sin6_addr), kIpv6Size}, ntohs(ipv6.sin6_port));
    result.scope_ = ipv6.sin6_scope_id;
    return result;
}

std::optional<PeerAddress> PeerAddress::fromText(std::string_view text, Port port) {
    if (text.starts_with('[')) text.remove_prefix(1);
    // With a port, IPv6 needs its brackets: "::1:80" is taken whole as an address, and then no
    // port is found.
    std::optional<Bytes> bytes = takeIpv6(text);
    if (!bytes) bytes = takeIpv4(text);
    if (!bytes) return std::nullopt;
    if (port == Port::kWithout) return PeerAddress(*bytes, 0);
    // Of "[::1]:80" there is "]:80" left, which is cut to "80". Without a digit the search gives
    // npos, which must be bounded by the size.
    text.remove_prefix(std::min(text.find_first_of("0123456789"), text.size()));
    const auto number = takeNumber<uint16_t>(text);
    if (!number) return std::nullopt;
    return PeerAddress(*bytes, *number);
}

PeerAddress PeerAddress::read(WireReader& reader) {
    // The top bit alone tells the length; the origin in the lower bits is not kept.
    const ByteView bytes = reader.read(reader.readU8() & kIpv6Flag ? kIpv6Size : kIpv4Size);
    return {bytes, reader.readU16()};
}

ByteView PeerAddress::addressBytes() const {
    return {bytes_.data(), family_ == Family::kIpv4 ? kIpv4Size : family_ == Family::kIpv6 ? kIpv6Size : 0};
}

socklen_t PeerAddress::copyOut(sockaddr_storage& address) const {
    address = {};
    address.ss_family = sa_family_t(family_);
    if (family_ == Family::kNone) return 0;
    if (family_ == Family::kIpv4) {
        auto& ipv4 = reinterpret_cast<sockaddr_in&>(address);
        ipv4.sin_port = htons(port_);
        std::memcpy(&ipv4.sin_addr, bytes_.data(), kIpv4Size);
        return sizeof ipv4;
    }
    auto& ipv6 = reinterpret_cast<sockaddr_in6&>(address);
    ipv6.sin6_port = htons(port_);
    ipv6.sin6_scope_id = scope_;
    std::memcpy(&ipv6.sin6_addr, bytes_.data(), kIpv6Size);
    return sizeof ipv6;
}

std::string PeerAddress::toText(Port port) const {
    char host[INET6_ADDRSTRLEN];
    if (!inet_ntop(int(family_), bytes_.data(), host, sizeof host)) return {};
    if (port == Port::kWithout) return host;
    const std::string number = std::to_string(port_);
    return family_ == Family::kIpv6 ? join({"[", host, "]:", number}) : join({host, ":", number});
}

Bytes PeerAddress::encode(Origin origin) const {
    // A local IPv6 address gets 0x81 and takes 19 bytes in all, an IPv4 one 7.
    const uint8_t flags = uint8_t(origin) | (family_ == Family::kIpv6 ? kIpv6Flag : 0);
    return join({bigEndian(flags, 1), addressBytes(), bigEndian(port_, 2)});
}

}  // namespace peer
