#pragma once

#include <array>
#include <compare>

#include "peer/base/bytes.h"

namespace peer {

// A place on the circle of 2^256 identifiers. Arithmetic wraps around it.
struct Id256 {
    static constexpr Id256 one() { return {{0, 0, 0, 0, 0, 0, 0, 1}}; }
    static constexpr Id256 half() { return {{0x80000000}}; }
    static Id256 max() { return -one(); }
    static Id256 fromBytes(ByteView bytes);  // 32, most significant first
    static Id256 fromFraction(double fraction);

    Bytes toBytes() const;
    double toFraction() const;

    auto operator<=>(const Id256&) const = default;
    Id256 operator+(const Id256& other) const;
    Id256 operator-() const;
    Id256 operator-(const Id256& other) const { return *this + -other; }
    Id256 operator&(const Id256& other) const;
    Id256 operator|(const Id256& other) const;
    Id256 operator^(const Id256& other) const;
    Id256 shiftRightOne() const;

    // Ones, but for as many leading zeros as this has, and `delta` more: 0 to 255 of them.
    Id256 prefixMask(int delta) const;

    std::array<uint32_t, 8> words{};  // most significant first
};

Id256 ringDistance(const Id256& a, const Id256& b);  // the shorter way round
int ringDirection(const Id256& a, const Id256& b);   // the sign of a - b
// Whether b is reached no later than a on the way from the origin.
bool clockwiseAtMost(const Id256& origin, const Id256& a, const Id256& b);

}  // namespace peer
