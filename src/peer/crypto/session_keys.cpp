/*
 * Derives a cipher key and a check key for each direction, then encrypts and decrypts single
 * packets with them. encrypt() puts number, checksum, packet and padding together, encrypts them
 * and appends the tag; decrypt() goes the opposite way and returns nothing at the first mismatch.
 * The object counts sent numbers and remembers received ones, so both calls change it.
 */
#include "peer/crypto/session_keys.h"

#include <cassert>

#include "peer/base/wire.h"

namespace peer {
namespace {

constexpr size_t kPaddedTo = AesCipher::kBlockSize, kChecksumSize = 2;
constexpr char kPadding = '\xff';
constexpr uint64_t kReplayWindow = 32;

}  // namespace

// A derived key has 32 bytes, of which the cipher takes the first 16.
SessionKeys::Direction::Direction(ByteView key, ByteView checkKey, Protection protection)
    : cipher(AesCipher::create(key.substr(0, kKeySize)).value()), check(checkKey), protection(protection) {}

SessionKeys::Direction SessionKeys::Direction::derive(ByteView secret, ByteView senders, ByteView receivers,
                                                      Protection protection) {
    // The roles of the two components differ, so each direction has its own key, and one end's
    // sending key is the other's receiving key.
    const Digest key = HmacSha256::compute(secret, HmacSha256::compute(receivers, senders));
    return {key, HmacSha256::compute(secret, key), protection};
}

// With no protection agreed, packets carry a checksum and no number, and the empty check key stays
// unused.
SessionKeys::SessionKeys(ByteView key) : send_(key, {}, {}), receive_(send_) {}

SessionKeys::SessionKeys(ByteView sharedSecret, ByteView ownComponent, ByteView farComponent, Protection send,
                         Protection receive)
    : send_(Direction::derive(sharedSecret, ownComponent, farComponent, send)),
      receive_(Direction::derive(sharedSecret, farComponent, ownComponent, receive)),
      nearNonce_(HmacSha256::compute(sharedSecret, ownComponent)),
      farNonce_(HmacSha256::compute(sharedSecret, farComponent)) {}

ByteView SessionKeys::encrypt(ByteView plain, std::span<char> out) {
    // Padding takes at most 15 bytes and a tag at most 32, which leaves 17 of the 64 for the
    // number. The checksum takes its 2 only where there is no tag.
    assert(out.size() >= plain.size() + kMaxOverhead);
    const auto [checkLength, numbered] = send_.protection;
    const size_t numberSize = numbered ? ByteView(Vlu(nextNumber_++)).copy(out.data(), Vlu::kMaxSize) : 0;
    const size_t start = numberSize + (checkLength ? 0 : kChecksumSize);
    // A packet of 20 bytes after a one-byte number and a checksum ends at 23 and is padded to 32.
    size_t size = start + plain.copy(&out[start], plain.size());
    while (size % kPaddedTo) out[size++] = kPadding;
    // The checksum covers the padding too, because the receiver cannot tell it from the packet. It
    // must therefore wait until the padding is written.
    if (!checkLength) {
        bigEndian(onesComplementChecksum({&out[start], size - start}), kChecksumSize)
            .copy(&out[numberSize], kChecksumSize);
    }
    AesCipher::Block chain{};
    send_.cipher.encryptCbc(chain, out.first(size));
    if (checkLength) size += send_.check.tag({out.data(), size}).view().copy(&out[size], checkLength);
    return {out.data(), size};
}

std::optional<ByteView> SessionKeys::decrypt(ByteView encrypted, std::span<char> out) {
    const auto [checkLength, numbered] = receive_.protection;
    // At least one whole block must remain, which also keeps the subtraction below from wrapping
    // around.
    if (encrypted.size() < checkLength + kPaddedTo) return std::nullopt;
    const size_t size = encrypted.size() - checkLength;
    if (size % kPaddedTo || size > out.size()) return std::nullopt;
    if (checkLength) {
        // The tag covers the ciphertext, so a changed packet is dropped before anything is
        // decrypted.
        const Digest tag = receive_.check.tag(encrypted.substr(0, size));
        if (!equalInConstantTime(tag.view().substr(0, checkLength), encrypted.substr(size)))
            return std::nullopt;
    }
    encrypted.copy(out.data(), size);
    AesCipher::Block chain{};
    receive_.cipher.decryptCbc(chain, out.first(size));

    WireReader header({out.data(), kPaddedTo});
    const uint64_t number = numbered ? header.readVlu() : 0;
    const uint16_t checksum = checkLength ? 0 : header.readU16();
    if (header.failed()) return std::nullopt;
    const ByteView plain = ByteView(out.data(), size).substr(header.position());
    if (!checkLength && checksum != onesComplementChecksum(plain)) return std::nullopt;
    // Numbers are recorded last, so a packet that fails its check does not use one up.
    if (numbered && !admitNumber(number)) return std::nullopt;
    return plain;
}

bool SessionKeys::admitNumber(uint64_t number) {
    if (seenNumbers_.containsValue(number)) return false;
    seenNumbers_.add(number);
    // A gap further back than the window is closed as if its numbers had arrived. After 0 to 9,
    // the arrival of 50 fills the set up to 18: a late 12 is refused, while 30 still passes. This
    // also limits how many ranges pile up.
    if (seenNumbers_.rangeCount() > 1 && number > kReplayWindow)
        seenNumbers_.addRange(0, number - kReplayWindow);
    return true;
}

}  // namespace peer
