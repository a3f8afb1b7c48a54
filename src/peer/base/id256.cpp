/*
 * Calculates with 256-bit numbers that form a ring: sums wrap around at 2^256, so a difference is
 * the clockwise way from one point to another. The words run from the most significant to the
 * least, which is why carries go from the last to the first.
 */
#include "peer/base/id256.h"

#include <algorithm>
#include <bit>
#include <functional>

#include "peer/base/wire.h"

namespace peer {
namespace {

constexpr int kWordBits = 32;
constexpr double kWordRange = 0x1p32;

template <typename Operation>
Id256 combine(Id256 a, const Id256& b, Operation operation) {
    std::ranges::transform(a.words, b.words, a.words.begin(), operation);
    return a;
}

}  // namespace

Id256 Id256::fromBytes(ByteView bytes) {
    WireReader reader(bytes);
    Id256 id;
    for (uint32_t& word : id.words) word = reader.readU32();
    return id;
}

Id256 Id256::fromFraction(double fraction) {
    // Written this way round, the test also catches NaN, which becomes the maximum like 1 and
    // above.
    if (!(fraction < 1)) return max();
    fraction = std::max(fraction, 0.0);
    Id256 id;
    for (uint32_t& word : id.words) {
        fraction *= kWordRange;
        word = uint32_t(fraction);
        fraction -= word;
    }
    return id;
}

Bytes Id256::toBytes() const {
    Bytes bytes;
    for (const uint32_t word : words) bytes += bigEndian(word, sizeof word);
    return bytes;
}

double Id256::toFraction() const {
    double fraction = 0;
    for (size_t i = words.size(); i--;) fraction = (fraction + words[i]) / kWordRange;
    return fraction;
}

Id256 Id256::operator+(const Id256& other) const {
    Id256 sum;
    uint64_t carry = 0;
    // The carry out of the first word is dropped, which makes the sum wrap.
    for (size_t i = words.size(); i--; carry >>= kWordBits)
        sum.words[i] = uint32_t(carry += uint64_t(words[i]) + other.words[i]);
    return sum;
}

Id256 Id256::operator-() const {
    Id256 inverted = *this;
    for (uint32_t& word : inverted.words) word = ~word;
    return inverted + one();
}

Id256 Id256::operator&(const Id256& other) const {
    return combine(*this, other, std::bit_and());
}

Id256 Id256::operator|(const Id256& other) const {
    return combine(*this, other, std::bit_or());
}

Id256 Id256::operator^(const Id256& other) const {
    return combine(*this, other, std::bit_xor());
}

Id256 Id256::shiftRightOne() const {
    Id256 shifted;
    for (size_t i = 0; i < words.size(); ++i)
        shifted.words[i] = words[i] >> 1 | (i ? words[i - 1] << (kWordBits - 1) : 0);
    return shifted;
}

Id256 Id256::prefixMask(int delta) const {
    int64_t zeros = delta;
    for (const uint32_t word : words) {
        zeros += std::countl_zero(word);
        if (word) break;
    }
    Id256 mask = max();
    // The mask covers as many low bits as the number has, less delta: a first word of 1 has 31
    // leading zeros, so delta 0 leaves 225 bits and delta 2 leaves 223. The bound keeps at least
    // the lowest bit set, even for zero.
    for (int64_t i = 0; i < std::min<int64_t>(zeros, 255); ++i) mask = mask.shiftRightOne();
    return mask;
}

Id256 ringDistance(const Id256& a, const Id256& b) {
    return std::min(a - b, b - a);
}

int ringDirection(const Id256& a, const Id256& b) {
    // 1 if a lies less than half a ring clockwise of b, 0 if they are equal, else -1, also for
    // exact opposites.
    return a - b >= Id256::half() ? -1 : a != b;
}

bool clockwiseAtMost(const Id256& origin, const Id256& a, const Id256& b) {
    // From origin 10, b = 20 is 10 steps away and a = 5 nearly a whole ring, so this holds.
    return b - origin <= a - origin;
}

}  // namespace peer
