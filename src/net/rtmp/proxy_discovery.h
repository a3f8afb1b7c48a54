#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

// A proxy for streams that the local network names.
struct ProxyDiscoveryReply {
    std::string proxyHost;
    int32_t proxyPort = 0;  // -1: the text has none
    int32_t timestamp = 0, wait = 0;
    int32_t affinity = 0;                                     // the lower the better
    std::vector<std::pair<std::string, std::string>> extras;  // the other fields
};

// The format in which machines ask for their settings: a header, then options by their codes.
struct DhcpMessage {
    enum Option : uint8_t {
        kPad = 0,
        kVendorText = 43,
        kMessageType = 53,
        kRequestList = 55,
        kVendorClass = 60,
        kEnd = 255
    };

    std::vector<uint8_t> serialize() const;
    static std::optional<DhcpMessage> parse(std::span<const uint8_t> bytes);

    uint8_t op = 1;  // 1 asks, 2 answers
    uint32_t transaction = 0;
    std::multimap<uint8_t, std::vector<uint8_t>> options = {};
};

// Asks all machines of the local network and waits for their answers, for as long as `keepsWaiting`.
class ProxyDiscovery {
  public:
    static const char* broadcastAddress;  // tests set one that stays on this machine

    static std::vector<uint8_t> makeRequest(const std::string& uri, int32_t zone, int32_t timestamp);
    static std::optional<ProxyDiscoveryReply> readReply(std::span<const uint8_t> datagram);

    void sendRequest(uint16_t port, const std::string& uri, int32_t zone, int waitMs,
                     const std::atomic<bool>& isWanted);
    const ProxyDiscoveryReply* selectBest() const;  // null: nobody has answered

  private:
    std::vector<ProxyDiscoveryReply> replies_;
};
