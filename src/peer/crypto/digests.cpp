/*
 * Computes HMAC tags from a key absorbed once, and the checksum used where a packet has no tag.
 * The constructor leaves two hash states behind, and tag() continues from copies of them, so one
 * object serves any number of messages.
 */
#include "peer/crypto/digests.h"

#include <cstring>

namespace peer {
namespace {

constexpr char kInnerPad = 0x36, kOuterPad = 0x5c;

Sha256 absorbKey(ByteView key, char pad) {
    Bytes block(key);
    block.resize(Sha256::kBlockSize);
    for (char& byte : block) byte ^= pad;
    return Sha256().update(block);
}

}  // namespace

HmacSha256::HmacSha256(ByteView key) {
    Digest shortened;
    // A key longer than a block is replaced by its digest. The digest lives outside the condition
    // because key is a view of it.
    if (key.size() > Sha256::kBlockSize) key = shortened = Sha256::digest(key);
    inner_ = absorbKey(key, kInnerPad);
    outer_ = absorbKey(key, kOuterPad);
}

Digest HmacSha256::tag(ByteView message) const {
    return Sha256(outer_).update(Sha256(inner_).update(message).finish()).finish();
}

uint16_t onesComplementChecksum(ByteView bytes) {
    // A sum with carries around the end does not mind the order of bytes, so it is turned only once.
    uint64_t sum = 0;
    size_t i = 0;
    for (uint64_t four; i + sizeof four <= bytes.size(); i += sizeof four) {
        std::memcpy(&four, bytes.data() + i, sizeof four);
        // Adding 32-bit halves keeps the sum right modulo 0xffff, since a carry out of 16 bits
        // counts as 1.
        sum += (four >> 32) + uint32_t(four);
    }
    for (; i + 2 <= bytes.size(); i += 2) sum += uint8_t(bytes[i]) | uint8_t(bytes[i + 1]) << 8;
    // The final swap moves this byte to the low half. For 01 02 03 the sum is 0x0201 + 0x0300 =
    // 0x0501, its complement 0xfafe, and the result 0xfefa, as from 0x0102 + 0x0003.
    if (i < bytes.size()) sum += uint8_t(bytes[i]) << 8;
    while (sum >> 16) sum = (sum >> 16) + uint16_t(sum);
    return __builtin_bswap16(uint16_t(~sum));
}

}  // namespace peer
