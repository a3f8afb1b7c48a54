#pragma once

#include "peer/base/bytes.h"

// Key agreement over the groups of RFC 2409 and RFC 3526, whose generator is 2. Numbers have their most
// significant byte first and no leading zeros: who needs a fixed length pads on the left.
namespace peer {

struct DhGroup {
    static const DhGroup* find(uint64_t id);  // 2, 5 or 14; else null

    Bytes prime() const { return *fromHex(primeText); }
    // 2 to p - 2 (RFC 2631, 2.1.5): any other key gives a secret that everybody knows.
    bool isSafePublicKey(ByteView key) const;

    uint32_t id;
    size_t privateKeySize;
    std::string_view primeText;
};

class DiffieHellman {
  public:
    DiffieHellman(const DhGroup& group, ByteView privateKey)
        : prime_(group.prime()), privateKey_(privateKey) {}

    Bytes publicKey() const;
    // Fails only where the secret would be zero; the range of the key is the caller's to check.
    std::optional<Bytes> sharedSecret(ByteView farPublicKey) const;

  private:
    Bytes prime_, privateKey_;
};

}  // namespace peer
