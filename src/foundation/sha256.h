/*
 * Declares an incremental SHA-256 and the 32-byte value it yields. Bytes go through `update`,
 * which returns the object for chaining, and `finish` gives the `Digest`. The `digest` shortcut
 * does both for a message that is in memory as a whole.
 */
#pragma once

#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <string_view>

// What SHA-256 (FIPS 180) makes of any bytes.
struct Digest {
    static constexpr size_t kSize = 32;
    std::array<char, kSize> bytes{};

    std::string_view view() const { return {bytes.data(), kSize}; }
    operator std::string_view() const { return view(); }
    auto operator<=>(const Digest&) const = default;
};

class Sha256 {
  public:
    static constexpr size_t kBlockSize = 64;
    static Digest digest(std::string_view message) { return Sha256().update(message).finish(); }

    Sha256& update(std::string_view bytes);
    Digest finish() const;  // of all so far; more may follow

  private:
    void compress(const char* block);

    std::array<uint32_t, 8> hash_ = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                     0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
    // Bytes taken so far; modulo `kBlockSize` it is also the fill of `block_`.
    uint64_t length_ = 0;
    std::array<char, kBlockSize> block_{};
};
