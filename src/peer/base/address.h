#pragma once

#include <sys/socket.h>

#include <array>
#include <tuple>

#include "peer/base/bytes.h"

namespace peer {

class WireReader;

// An IPv4 or IPv6 address with its port, or none. The scope of an IPv6 address is kept but not compared.
class PeerAddress {
  public:
    enum class Family : uint8_t { kNone = AF_UNSPEC, kIpv4 = AF_INET, kIpv6 = AF_INET6 };
    enum class Port { kWith, kWithout };
    // How the one who names an address came to know it.
    enum class Origin : uint8_t { kUnknown, kLocal, kObserved, kRelay };

    PeerAddress() = default;
    PeerAddress(ByteView addressBytes, uint16_t port);  // none unless there are 4 or 16
    static PeerAddress any(Family family);
    static PeerAddress fromSocketAddress(const sockaddr& address);
    static std::optional<PeerAddress> fromText(std::string_view text, Port port = Port::kWith);
    static PeerAddress read(WireReader& reader);  // as chunks carry it

    Family family() const { return family_; }
    ByteView addressBytes() const;
    uint16_t port() const { return port_; }
    void setPort(uint16_t port) { port_ = port; }

    socklen_t copyOut(sockaddr_storage& address) const;  // 0 for none
    std::string toText(Port port = Port::kWith) const;
    Bytes encode(Origin origin) const;

    bool operator==(const PeerAddress& other) const { return key() == other.key(); }
    bool operator<(const PeerAddress& other) const { return key() < other.key(); }

  private:
    std::tuple<uint16_t, ByteView> key() const { return {port_, addressBytes()}; }

    Family family_ = Family::kNone;
    uint16_t port_ = 0;
    uint32_t scope_ = 0;
    std::array<char, 16> bytes_{};
};

}  // namespace peer
