/*
 * Runs key agreements between two CryptoAdapters in one process and checks the resulting
 * SessionKeys by letting each side open what the other encrypted. agree() carries the three steps,
 * start, answer and finish, and returns nothing if either of the last two refuses. The tests built
 * on it cover kinds of keys, pairs of offers and the handling of changed or repeated packets. The
 * others feed hand-made components, certificates and discriminators to the adapter, where one byte
 * often decides between acceptance and refusal.
 */
#include <gtest/gtest.h>

#include "peer/base/wire.h"
#include "peer/crypto/crypto_adapter.h"

namespace peer {
namespace {

using Keys = CryptoSettings::Keys;
using Send = Offer::Send;
using Receive = Offer::Receive;

// The initiator's and the responder's.
std::optional<std::pair<SessionKeys, SessionKeys>> agree(const CryptoSettings& first,
                                                         const CryptoSettings& second) {
    // Both settings must be ones that create() accepts, as the adapters are used without a test.
    const auto a = CryptoAdapter::create(first), b = CryptoAdapter::create(second);
    const auto initiation = a->startKeyAgreement(b->ownCertificate());
    const auto answer = b->answerKeyAgreement(a->ownCertificate(), initiation.value().component);
    // The initiator needs its own initiation again here, since the answer alone doesn't hold its
    // half of the agreement.
    const auto keys =
        answer ? a->finishKeyAgreement(b->ownCertificate(), answer->component, *initiation) : std::nullopt;
    if (!keys) return std::nullopt;
    return std::pair(*keys, answer->keys);
}

Bytes encrypt(SessionKeys& keys, ByteView plain) {
    std::array<char, 256> buffer;
    // Copied into Bytes before the local buffer goes away.
    return Bytes(keys.encrypt(plain, buffer));
}

bool opens(SessionKeys& keys, ByteView encrypted, ByteView plain) {
    std::array<char, 256> buffer;
    // A failed decryption counts as empty text, so plain must not be empty or the failure would
    // look like success. Bytes after the expected beginning are not compared.
    return keys.decrypt(encrypted, buffer).value_or("").starts_with(plain);
}

TEST(KeyAgreement, JoinsEveryKindOfEndpoint) {
    for (const Keys first : {Keys::kStatic, Keys::kEphemeral}) {
        for (const Keys second : {Keys::kStatic, Keys::kEphemeral}) {
            // Preferring group 99 must not prevent an agreement either.
            for (const uint64_t group : {2, 5, 99}) {
                auto [a, b] = agree({.keys = first, .preferredGroup = group}, {.keys = second}).value();
                EXPECT_TRUE(opens(b, encrypt(a, "there"), "there"));
                EXPECT_TRUE(opens(a, encrypt(b, "back"), "back"));
                // The two directions use different keys, so a packet sent back to its sender
                // doesn't open.
                EXPECT_FALSE(opens(a, encrypt(a, "mirrored"), "mirrored"));
                EXPECT_EQ(a.nearNonce(), b.farNonce());
                EXPECT_NE(a.nearNonce(), a.farNonce());
            }
        }
    }
}

TEST(KeyAgreement, SettlesEveryPairOfOffers) {
    // Nine offers from two enumerations, whose values must run from 0 to 2: index 5 gives Send(2)
    // and Receive(1).
    const auto offer = [](int index) { return Offer{Send(index % 3), Receive(index / 3)}; };
    // Whether packets from one side to the other carry the extra field: it is sent always, or if
    // asked when the receiver wants more than kIfSent.
    const auto sends = [](Offer from, Offer to) {
        return from.send == Send::kAlways || (from.send == Send::kIfAsked && to.receive != Receive::kIfSent);
    };
    const Bytes plain(14, 'x');  // with the checksum exactly one block
    // The remainder by 9 picks the first offer and the quotient the second, so 81 rounds cover all
    // pairs.
    for (int i = 0; i < 81; ++i) {
        const Offer x = offer(i % 9), y = offer(i / 9);
        // An agreement fails exactly when a side requires what the other won't send.
        const bool possible = (x.receive != Receive::kRequire || sends(y, x)) &&
                              (y.receive != Receive::kRequire || sends(x, y));
        auto checked = agree({.terms = {.checks = x, .checkLength = 4}}, {.terms = {.checks = y}});
        auto numbered = agree({.terms = {.numbers = x}}, {.terms = {.numbers = y}});
        ASSERT_EQ(checked.has_value(), possible) << i;
        ASSERT_EQ(numbered.has_value(), possible) << i;
        if (!possible) continue;
        // The check adds 4 bytes to the block of 16 here and 10 in the other direction, so the
        // first side's checkLength governs what it sends itself.
        EXPECT_EQ(encrypt(checked->first, plain).size(), sends(x, y) ? 20u : 16u) << i;
        EXPECT_EQ(encrypt(checked->second, plain).size(), sends(y, x) ? 26u : 16u) << i;
        // A packet number no longer fits into the one block beside the text and checksum, so the
        // size grows by a whole block.
        EXPECT_EQ(encrypt(numbered->first, plain).size(), sends(x, y) ? 32u : 16u) << i;
        for (auto* keys : {&*checked, &*numbered}) {
            EXPECT_TRUE(opens(keys->second, encrypt(keys->first, plain), plain)) << i;
            EXPECT_TRUE(opens(keys->first, encrypt(keys->second, plain), plain)) << i;
        }
    }
}

TEST(SessionKeys, RefuseChangedCutAndReplayedPackets) {
    auto [a, b] = agree({.terms = {.checks = {Send::kAlways}, .numbers = {Send::kAlways}}}, {}).value();
    std::vector<Bytes> packets;
    for (int i = 0; i <= 130; ++i) packets.push_back(encrypt(a, "text"));
    for (size_t i = 0; i < packets[0].size(); ++i) {
        Bytes changed = packets[0];
        changed[i] ^= 1;
        // Neither a flipped bit nor a shortened packet may open. These attempts must also leave
        // the receiver's state alone, because the arrivals below rely on it.
        EXPECT_FALSE(opens(b, changed, "text") || opens(b, packets[0].substr(0, i), "text"));
    }
    // After packet 100 the receiver still takes 69, which is 31 behind, but refuses 68, which is
    // 32 behind. A second copy of packet 1 is refused too.
    const std::pair<int, bool> arrivals[] = {{1, true},   {1, false}, {100, true},
                                             {68, false}, {69, true}, {130, true}};
    for (const auto& [number, taken] : arrivals)
        EXPECT_EQ(opens(b, packets[number], "text"), taken) << number;
}

TEST(KeyAgreement, RefusesBadComponentsWeakKeysAndLackOfRandomBytes) {
    const auto server = CryptoAdapter::create({.keys = Keys::kEphemeral});
    const PeerCertificate far = PeerCertificate::parse(option(0x15, "\2")).value();
    // In 030d0207 the option 0d holds a group number and a public key, here 2 and 7. The entries
    // ending in 0201 and 0200 carry the keys 1 and 0, whose powers are known without any private
    // key.
    const std::pair<const char*, bool> components[] = {
        {"030d0207", true},
        {"030d0207031a0000", true},
        {"030d0207031a0203", false},
        {"030d0207011e", false},
        {"030d0207021d02", false},
        {"030d0507", false},
        {"030d0307", false},
        {"021d02", false},
        {"030d0201", false},
        {"030d0200", false},
        {"", false},
    };
    for (const auto& [text, taken] : components)
        EXPECT_EQ(server->answerKeyAgreement(far, *fromHex(text)).has_value(), taken) << text;
    // The public key 1 is refused in a certificate as well as in a component.
    EXPECT_FALSE(
        server->answerKeyAgreement(PeerCertificate::parse(option(0x1d, "\2\1")).value(), option(0x1d, "\2")));
    // Without random bytes there must be no adapter at all, rather than one with predictable keys.
    EXPECT_FALSE(CryptoAdapter::create({.fillRandom = [](std::span<char>) { return false; }}));
    EXPECT_FALSE(CryptoAdapter::create({.handshakeKey = "short"}));
}

TEST(Discriminator, MatchesByFingerprintNameOrUrl) {
    const Bytes key = option(0x1d, "\2\7");
    // The zero byte ends the part that the fingerprint covers, so the option after it doesn't
    // change the digest.
    const PeerCertificate player = PeerCertificate::parse(key + '\0' + option(0x0a)).value();
    const PeerCertificate server =
        CryptoAdapter::create({.keys = Keys::kEphemeral, .hostname = "a"})->ownCertificate();
    EXPECT_EQ(player.fingerprint, Sha256::digest(key));
    // The flags tell whether the player and the server match. A fingerprint decides for the player
    // even beside a foreign name, while the wrong name "b" rules out the server although option 0a
    // follows.
    const std::tuple<Bytes, bool, bool> cases[] = {
        {player.discriminator() + option(0, "b"), true, false},
        {server.discriminator(), false, false},  // it has no key that would prove it
        {option(0x0a, "url"), false, true},
        {option(0, "a"), false, true},
        {option(0, "b") + option(0x0a), false, false},
        {"", false, false},
    };
    for (const auto& [bytes, isPlayer, isServer] : cases) {
        EXPECT_EQ(discriminatorMatches(bytes, player), isPlayer) << toHex(bytes);
        EXPECT_EQ(discriminatorMatches(bytes, server), isServer) << toHex(bytes);
    }
}

}  // namespace
}  // namespace peer
