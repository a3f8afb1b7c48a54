#pragma once

#include "peer/base/range_set.h"
#include "peer/crypto/aes.h"
#include "peer/crypto/digests.h"

// What protects the packets of one session, or those of the handshake:
//   AES-128-CBC from a zero vector over  [VLU sequence number] [checksum] packet, 0xFF up to a whole block
//   [the first bytes of an HMAC over that ciphertext], in place of the checksum
namespace peer {

// What the two ends have agreed for one direction.
struct Protection {
    size_t checkLength = 0;  // of the HMAC; 0 for the checksum
    bool numbered = false;
};

class SessionKeys {
  public:
    static constexpr size_t kKeySize = 16;
    static constexpr size_t kMaxOverhead = 64;  // by which encrypt() lengthens a packet

    explicit SessionKeys(ByteView key);  // kKeySize bytes, for both directions
    SessionKeys(ByteView sharedSecret, ByteView ownComponent, ByteView farComponent, Protection send,
                Protection receive);

    // Both answer with a part of `out`. The padding stays on a decrypted packet: it reads as no chunk.
    ByteView encrypt(ByteView plain, std::span<char> out);
    std::optional<ByteView> decrypt(ByteView encrypted, std::span<char> out);

    // Secrets that both ends know, crosswise, for the application to use.
    const Digest& nearNonce() const { return nearNonce_; }
    const Digest& farNonce() const { return farNonce_; }

  private:
    struct Direction {
        Direction(ByteView key, ByteView checkKey, Protection protection);
        static Direction derive(ByteView secret, ByteView senders, ByteView receivers, Protection protection);

        AesCipher cipher;
        HmacSha256 check;
        Protection protection;
    };

    bool admitNumber(uint64_t number);

    Direction send_, receive_;
    uint64_t nextNumber_ = 0;
    RangeSet seenNumbers_;
    Digest nearNonce_, farNonce_;
};

}  // namespace peer
