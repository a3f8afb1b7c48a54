#pragma once

#include "foundation/sha256.h"
#include "peer/base/bytes.h"

// HMAC over SHA-256 (RFC 2104), and the checksum of packets.
namespace peer {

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
