#pragma once

#include <array>
#include <span>

#include "peer/base/bytes.h"

// AES (FIPS 197) with chained blocks (CBC). One object serves both directions; it pads nothing.
//
// This library computes AES, and the powers of key agreement, itself. It knows no player and no platform, and
// OpenSSL, which the platform has for TLS, is loaded only when somebody first needs that.
namespace peer {

class AesCipher {
  public:
    static constexpr size_t kBlockSize = 16;
    using Block = std::array<char, kBlockSize>;

    // The processor's instructions and the tables give the same results.
    enum class Method { kFastest, kTables };

    // Nothing unless the key has 16, 24 or 32 bytes.
    static std::optional<AesCipher> create(ByteView key, Method method = Method::kFastest);

    // Whole blocks, in place. `chain` begins as the initial vector and is left ready for the next call.
    void encryptCbc(Block& chain, std::span<char> blocks) const;
    void decryptCbc(Block& chain, std::span<char> blocks) const;

  private:
    // Four columns a round, each with its first byte lowest.
    using Schedule = std::array<uint32_t, 60>;

    AesCipher() = default;

    int rounds_ = 0;
    bool useInstructions_ = false;
    Schedule encryptKeys_{}, decryptKeys_{};
};

}  // namespace peer
