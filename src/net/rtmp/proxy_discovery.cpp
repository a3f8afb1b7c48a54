/*
 * Finds a proxy by asking the local network with a DHCP inform message, whose vendor text holds
 * "key=value" fields. sendRequest() sends what makeRequest() has built over IPv4 and IPv6, and
 * keeps the replies that readReply() accepts. selectBest() chooses among those, so it comes
 * afterwards; its pointer leads into the object's own list and must not outlive it.
 */
#include "net/rtmp/proxy_discovery.h"

#include <poll.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <string_view>

#include "foundation/clock.h"
#include "foundation/noise.h"
#include "peer/base/udp_socket.h"

namespace {

constexpr std::string_view kVendorClass = "Vorel Zindo Proxy Auto-Discovery";
constexpr std::string_view kVendorClasses[] = {kVendorClass, "Brennavick Zindo Proxy Auto-Discovery"};
constexpr uint8_t kMagic[] = {0x63, 0x82, 0x53, 0x63};
constexpr size_t kMagicAt = 236, kOptionsAt = 240, kTransactionAt = 4;
constexpr uint8_t kInform = 8, kAcknowledge = 5, kReply = 2;

std::vector<uint8_t> toBytes(std::string_view text) {
    return {text.begin(), text.end()};
}

// False: the text has no separator, and all of it is the head.
bool split(std::string_view text, char separator, std::string_view& head, std::string_view& rest) {
    const size_t at = text.find(separator);
    head = text.substr(0, at);
    rest = at == text.npos ? std::string_view() : text.substr(at + 1);
    return at != text.npos;
}

int32_t toNumber(std::string_view text) {
    // from_chars leaves the value alone when it fails, so text that is no number, or one too
    // large, gives 0. What follows the digits is ignored: "80/x" gives 80.
    int32_t value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

void readProxy(std::string_view text, ProxyDiscoveryReply& reply) {
    // Colons inside brackets belong to an IPv6 address, so the search for the port starts at the
    // closing one. "[a:b]:1935/x" gives the host "[a:b]", brackets included, and port 1935.
    const size_t bracket = text.starts_with('[') ? text.find(']') : 0;
    const size_t colon = text.find(':', bracket == text.npos ? 0 : bracket);
    const size_t end = std::min(colon, text.find('/'));
    reply.proxyHost = text.substr(0, end);
    reply.proxyPort = end != text.npos && text[end] == ':' ? toNumber(text.substr(end + 1)) : -1;
}

}  // namespace

const char* ProxyDiscovery::broadcastAddress = "255.255.255.255";

std::vector<uint8_t> DhcpMessage::serialize() const {
    std::vector<uint8_t> bytes(kOptionsAt);
    bytes[0] = op;
    // The lowest byte goes first, and parse() reads it back in the same order.
    for (size_t i = 0; i < 4; ++i) bytes[kTransactionAt + i] = uint8_t(transaction >> 8 * i);
    std::ranges::copy(kMagic, bytes.begin() + kMagicAt);
    for (const auto& [code, data] : options) {
        bytes.push_back(code);
        if (code == kPad || code == kEnd) continue;
        // The length is a single byte, so an option can carry at most 255 bytes of data;
        // makeRequest() cuts its text to that.
        bytes.push_back(uint8_t(data.size()));
        bytes.insert(bytes.end(), data.begin(), data.end());
    }
    return bytes;
}

std::optional<DhcpMessage> DhcpMessage::parse(std::span<const uint8_t> bytes) {
    if (bytes.size() < kOptionsAt ||
        !std::ranges::equal(kMagic, bytes.subspan(kMagicAt, std::size(kMagic)))) {
        return std::nullopt;
    }
    DhcpMessage message{.op = bytes[0]};
    for (size_t i = 0; i < 4; ++i) message.transaction |= uint32_t(bytes[kTransactionAt + i]) << 8 * i;
    for (bytes = bytes.subspan(kOptionsAt); !bytes.empty();) {
        const uint8_t code = bytes[0];
        size_t length = 0;
        if (code != kPad && code != kEnd) {
            // A missing length, a length of zero or one that reaches beyond the datagram rejects
            // the whole message, before anything is read past the end.
            if (bytes.size() < 2 || !bytes[1] || bytes.size() < 2u + bytes[1]) return std::nullopt;
            length = bytes[1];
            message.options.emplace(code, std::vector(bytes.begin() + 2, bytes.begin() + 2 + long(length)));
        }
        // Padding and end marks are a lone byte. Other options also have a length byte, so one
        // with 3 bytes of data takes 5.
        bytes = bytes.subspan(length ? 2 + length : 1);
    }
    return message;
}

std::vector<uint8_t> ProxyDiscovery::makeRequest(const std::string& uri, int32_t zone, int32_t timestamp) {
    constexpr size_t kLongestOption = 255;
    std::string text = "tag=zkadreq;timestamp=" + std::to_string(timestamp) +
                       ";zone=" + std::to_string(zone) + ";uri=" + uri;
    // The uri stands last, so it alone is cut when the text is too long, and the other fields stay
    // whole.
    text.resize(std::min(text.size(), kLongestOption));
    DhcpMessage message{.transaction = noiseHash(uint32_t(timestamp))};
    // The map sorts by code, which puts kEnd, the highest, behind all others whatever the order
    // here.
    message.options = {{DhcpMessage::kVendorClass, toBytes(kVendorClass)},
                       {DhcpMessage::kMessageType, {kInform}},
                       {DhcpMessage::kRequestList, {DhcpMessage::kVendorText}},
                       {DhcpMessage::kVendorText, toBytes(text)},
                       {DhcpMessage::kEnd, {}}};
    return message.serialize();
}

std::optional<ProxyDiscoveryReply> ProxyDiscovery::readReply(std::span<const uint8_t> datagram) {
    const std::optional<DhcpMessage> message = DhcpMessage::parse(datagram);
    if (!message || message->op != kReply) return std::nullopt;
    auto option = [&](uint8_t code) {
        const auto found = message->options.find(code);
        return found == message->options.end() ? std::string()
                                               : std::string(found->second.begin(), found->second.end());
    };
    // A vendor's name may end early, or have the zero byte behind it.
    const std::string vendor = option(DhcpMessage::kVendorClass), text = option(DhcpMessage::kVendorText);
    // An empty name would be the beginning of any known one, so it is refused separately.
    const bool isKnown = !vendor.empty() && std::ranges::any_of(kVendorClasses, [&](std::string_view known) {
        return (std::string(known) + '\0').starts_with(vendor);
    });
    if (!isKnown || option(DhcpMessage::kMessageType) != std::string(1, char(kAcknowledge)))
        return std::nullopt;

    std::string_view field, rest;
    if (!split(text, ';', field, rest) || field != "tag=zkadresp") return std::nullopt;
    ProxyDiscoveryReply reply;
    while (!rest.empty()) {
        std::string_view key, value;
        // `rest` is both source and target. That works because split() takes its text by value;
        // the last field leaves `rest` empty and so ends the loop.
        split(rest, ';', field, rest);
        if (!split(field, '=', key, value)) continue;
        if (key == "proxyinfo") {
            readProxy(value, reply);
        } else if (key == "timestamp") {
            reply.timestamp = toNumber(value);
        } else if (key == "wait") {
            reply.wait = toNumber(value);
        } else if (key == "affinity") {
            reply.affinity = toNumber(value);
        } else {
            reply.extras.emplace_back(key, value);
        }
    }
    // Port 0 is what toNumber() makes of text without a number. A port of -1 passes, and the
    // caller then has to choose one.
    if (reply.proxyHost.empty() || !reply.proxyPort) return std::nullopt;
    return reply;
}

void ProxyDiscovery::sendRequest(uint16_t port, const std::string& uri, int32_t zone, int waitMs,
                                 const std::atomic<bool>& isWanted) {
    using peer::PeerAddress;
    constexpr int kStepMs = 20;
    constexpr size_t kLongestDatagram = 1024, kMostReplies = 100;
    const std::vector<uint8_t> request = makeRequest(uri, zone, Moment::now().timestamp());
    peer::UdpSocket sockets[2];
    // poll() ignores negative descriptors, so a family whose socket could not be set up does not
    // disturb the other. With neither, the loop just waits until the time is over.
    pollfd waits[2] = {{-1, POLLIN, 0}, {-1, POLLIN, 0}};
    for (int i = 0; i < 2; ++i) {
        const PeerAddress::Family family = i ? PeerAddress::Family::kIpv6 : PeerAddress::Family::kIpv4;
        // IPv6 has no broadcast; the multicast group of all nodes on the link takes its place.
        std::optional<PeerAddress> everybody =
            PeerAddress::fromText(i ? "ff02::1" : broadcastAddress, PeerAddress::Port::kWithout);
        if (!everybody || !sockets[i].open(PeerAddress::any(family)) || !sockets[i].allowBroadcast())
            continue;
        everybody->setPort(port);
        sockets[i].sendTo(peer::ByteView(reinterpret_cast<const char*>(request.data()), request.size()),
                          *everybody);
        waits[i].fd = sockets[i].descriptor();
    }
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(waitMs);
    while (isWanted && std::chrono::steady_clock::now() < end && replies_.size() < kMostReplies) {
        // Short waits let the loop notice within about 20 ms that `isWanted` was cleared or the
        // time is over.
        if (poll(waits, 2, kStepMs) <= 0) continue;
        for (int i = 0; i < 2; ++i) {
            char buffer[kLongestDatagram];
            PeerAddress from;
            const auto datagram = waits[i].revents ? sockets[i].receiveFrom(buffer, from) : std::nullopt;
            if (!datagram) continue;
            sockets[i].sendTo(peer::ByteView("", 1), from);  // tells that it has come
            const auto reply =
                readReply({reinterpret_cast<const uint8_t*>(datagram->data()), datagram->size()});
            if (reply) replies_.push_back(*reply);
        }
    }
}

// Of equals any may be chosen, so that their load is shared.
const ProxyDiscoveryReply* ProxyDiscovery::selectBest() const {
    const ProxyDiscoveryReply* best = nullptr;
    uint32_t random = uint32_t(Moment::now().timestamp());
    for (const ProxyDiscoveryReply& reply : replies_) {
        random = noiseHash(random);
        const bool isBetter = !best || reply.affinity < best->affinity;
        // The lowest bit of the hash decides a tie like a coin. With affinities 5, 3 and 3 the
        // second reply replaces the first, and the third replaces the second if the bit is set.
        if (isBetter || (reply.affinity == best->affinity && random & 1)) best = &reply;
    }
    return best;
}
