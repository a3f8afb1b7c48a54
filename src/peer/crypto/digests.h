#pragma once

#include <array>

#include "peer/base/bytes.h"

// SHA-256 (FIPS 180), HMAC over it (RFC 2104), and the checksum of packets.
namespace peer {

struct Digest {
    static constexpr size_t kSize = 32;
    std::array<char, kSize> bytes{};

    ByteView view() const { return {bytes.data(), kSize}; }
    operator ByteView() const { return view(); }
    auto operator<=>(const Digest&) const = default;
};

class Sha256 {
  public:
    static constexpr size_t kBlockSize = 64;
    static Digest digest(ByteView message) { return Sha256().update(message).finish(); }

    Sha256& update(ByteView bytes);
    Digest finish() const;  // of all so far; more may follow

  private:
    void compress(const char* block);

    std::array<uint32_t, 8> hash_ = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                     0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
    uint64_t length_ = 0;
    std::array<char, kBlockSize> block_{};
};

// A key that has been absorbed once, for any number of messages.
class HmacSha256 {
  public:
    static Digest compute(ByteView key, ByteView message) { return HmacSha256(key).tag(message); }

    explicit HmacSha256(ByteView key);
    Digest tag(ByteView message) const;

  private:
    Sha256 inner_, outer_;
};

// Unlike RFC 1071, an odd last byte is added as the low half of its word.
uint16_t onesComplementChecksum(ByteView bytes);

}  // namespace peer
