/*
 * Computes SHA-256 over input that arrives in pieces of any size. `update` gathers bytes in
 * `block_` and has `compress` mix each full block into `hash_`. `finish` pads a copy of the object
 * and reads the digest from there, so the running state stays as it was.
 */
#include "foundation/sha256.h"

#include <bit>
#include <cstring>

namespace {

constexpr uint32_t kRoundConstants[64] = {
    0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
    0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
    0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
    0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
    0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
    0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
    0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
    0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};

}  // namespace

void Sha256::compress(const char* block) {
    using std::rotr;
    uint32_t w[64];
    std::memcpy(w, block, kBlockSize);
    // The standard reads message words big-endian; the swap gives their values on a little-endian
    // host.
    for (int i = 0; i < 16; ++i) w[i] = __builtin_bswap32(w[i]);
    for (int i = 16; i < 64; ++i) {
        const uint32_t x = w[i - 15], y = w[i - 2];
        w[i] = w[i - 16] + (rotr(x, 7) ^ rotr(x, 18) ^ x >> 3) + w[i - 7] +
               (rotr(y, 17) ^ rotr(y, 19) ^ y >> 10);
    }
    // These are copies: `hash_` must keep its old value until the sums are added to it below.
    auto [a, b, c, d, e, f, g, h] = hash_;
#pragma GCC unroll 8
    for (int i = 0; i < 64; ++i) {
        const uint32_t t1 =
            h + (rotr(e, 6) ^ rotr(e, 11) ^ rotr(e, 25)) + (g ^ (e & (f ^ g))) + kRoundConstants[i] + w[i];
        const uint32_t t2 = (rotr(a, 2) ^ rotr(a, 13) ^ rotr(a, 22)) + ((a & b) | (c & (a | b)));
        // The order matters: each variable takes its neighbour's old value before that neighbour
        // is overwritten.
        h = g, g = f, f = e, e = d + t1, d = c, c = b, b = a, a = t1 + t2;
    }
    const uint32_t sums[] = {a, b, c, d, e, f, g, h};
    for (int i = 0; i < 8; ++i) hash_[i] += sums[i];
}

Sha256& Sha256::update(std::string_view bytes) {
    while (!bytes.empty()) {
        const size_t filled = length_ % kBlockSize;
        const size_t count = bytes.copy(block_.data() + filled, kBlockSize - filled);
        bytes.remove_prefix(count);
        length_ += count;
        if (filled + count == kBlockSize) compress(block_.data());
    }
    return *this;
}

Digest Sha256::finish() const {
    static constexpr char kPadding[kBlockSize] = {char(0x80)};
    const auto bitCount = std::bit_cast<std::array<char, 8>>(__builtin_bswap64(length_ * 8));
    Sha256 last = *this;
    // The padding is 1 to 64 bytes and makes the total a multiple of 64. For 3 bytes it is 64 - 11
    // = 53, and 3 + 53 + 8 = 64; for 56 bytes it is a whole 64, giving 128.
    last.update({kPadding, kBlockSize - (length_ + bitCount.size()) % kBlockSize});
    last.update({bitCount.data(), bitCount.size()});
    for (uint32_t& word : last.hash_) word = __builtin_bswap32(word);
    return std::bit_cast<Digest>(last.hash_);
}
