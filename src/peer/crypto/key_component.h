#pragma once

#include "peer/crypto/session_keys.h"

// What each end contributes to the keys of a session, and how the two settle on their protection.
namespace peer {

// One end's stand on check values, or on sequence numbers.
struct Offer {
    enum class Send { kIfAsked, kAlways, kNever };
    enum class Receive { kIfSent, kAsk, kRequire };

    bool wants() const { return receive != Receive::kIfSent; }

    Send send = Send::kIfAsked;
    Receive receive = Receive::kIfSent;
};

struct ProtectionTerms {
    static constexpr size_t kShortestCheck = 4, kLongestCheck = 32, kDefaultCheck = 10;

    // What the far end has written nothing about.
    static constexpr ProtectionTerms none() { return {{Offer::Send::kNever}, 0, {Offer::Send::kNever}}; }

    Bytes encode() const;
    // The responder's terms, settled against the initiator's; nothing when a requirement cannot be met.
    std::optional<ProtectionTerms> answer(const ProtectionTerms& initiators) const;
    // The initiator's terms, settled against what the responder has settled.
    std::optional<ProtectionTerms> accept(const ProtectionTerms& responders) const;
    Protection sent() const;  // by the end whose settled terms these are

    Offer checks = {};
    size_t checkLength = kDefaultCheck;
    Offer numbers = {};
};

struct KeyComponent {
    enum OptionType : uint8_t {
        kEphemeralKey = 0x0d,
        kRandomness = 0x0e,
        kCheckTerms = 0x1a,
        kGroupSelect = 0x1d,
        kNumberTerms = 0x1e,
    };

    static std::optional<KeyComponent> parse(ByteView bytes);

    std::optional<uint64_t> group;
    ByteView ephemeralKey;
    ProtectionTerms terms = ProtectionTerms::none();
};

}  // namespace peer
