/*
 * Reads and writes what each end says about its key and its packets' protection, and settles two
 * such statements into one. The responder applies answer() to the initiator's terms and sends the
 * result; the initiator applies accept() to that. Both go through settle(), once for check values
 * and once for sequence numbers, after which sent() tells what an end puts into its packets.
 */
#include "peer/crypto/key_component.h"

#include "peer/base/wire.h"
#include "peer/crypto/diffie_hellman.h"

namespace peer {
namespace {

using Send = Offer::Send;
using Receive = Offer::Receive;

enum OfferFlag : uint8_t { kWants = 0x01, kMaySend = 0x02, kSends = 0x04 };

// kRequire travels as kWants and is read back as kAsk, so the far end does not learn that it is a
// requirement. Sending if asked and requiring gives 0x03.
Bytes encodeOffer(const Offer& offer) {
    const int sending = offer.send == Send::kAlways ? kSends : offer.send == Send::kIfAsked ? kMaySend : 0;
    return bigEndian(sending | (offer.wants() ? kWants : 0), 1);
}

Offer decodeOffer(uint8_t flags) {
    // kSends wins when both sending bits are set.
    return {flags & kSends     ? Send::kAlways
            : flags & kMaySend ? Send::kIfAsked
                               : Send::kNever,
            flags & kWants ? Receive::kAsk : Receive::kIfSent};
}

bool willSend(const Offer& sender, const Offer& receiver) {
    return sender.send == Send::kAlways || (sender.send == Send::kIfAsked && receiver.wants());
}

// A settled offer leaves nothing open: it sends always or never, and wants() tells whether the far
// end will send. If both would send if asked and only this end asks, the result is kNever with
// kRequire.
std::optional<Offer> settle(const Offer& own, const Offer& far) {
    const bool receives = willSend(far, own);
    if (own.receive == Receive::kRequire && !receives) return std::nullopt;
    return Offer{willSend(own, far) ? Send::kAlways : Send::kNever,
                 receives ? Receive::kRequire : Receive::kIfSent};
}

bool takeOption(KeyComponent& component, const Option& option) {
    WireReader reader(option.value);
    ProtectionTerms& terms = component.terms;
    switch (option.type) {
        case KeyComponent::kCheckTerms: {
            terms.checks = decodeOffer(reader.readU8());
            const size_t length = terms.checkLength = reader.readVlu();
            const bool usable =
                length >= ProtectionTerms::kShortestCheck && length <= ProtectionTerms::kLongestCheck;
            // An end that never sends check values must give the length 0; any other must give 4
            // to 32, even if it sends only when asked.
            if (terms.checks.send == Send::kNever ? length != 0 : !usable) return false;
            break;
        }
        case KeyComponent::kNumberTerms:
            terms.numbers = decodeOffer(reader.readU8());
            break;
        case KeyComponent::kEphemeralKey:
        case KeyComponent::kGroupSelect:
            // Either option may name the group, but only one of them and only once.
            if (component.group) return false;
            component.group = reader.readVlu();
            if (!DhGroup::find(*component.group)) return false;
            // The key is a view, so the parsed bytes must outlive the component.
            if (option.type == KeyComponent::kEphemeralKey) component.ephemeralKey = reader.rest();
            break;
    }
    // Options of other types, such as kRandomness, pass without being read.
    return !reader.failed();
}

}  // namespace

Bytes ProtectionTerms::encode() const {
    const Vlu length(checks.send == Send::kNever ? 0 : checkLength);
    return option(KeyComponent::kCheckTerms, join({encodeOffer(checks), length})) +
           option(KeyComponent::kNumberTerms, encodeOffer(numbers));
}

std::optional<ProtectionTerms> ProtectionTerms::answer(const ProtectionTerms& initiators) const {
    const auto settledChecks = settle(checks, initiators.checks),
               settledNumbers = settle(numbers, initiators.numbers);
    if (!settledChecks || !settledNumbers) return std::nullopt;
    // The length stays this end's own, since it describes the check values this end sends.
    return ProtectionTerms{*settledChecks, checkLength, *settledNumbers};
}

std::optional<ProtectionTerms> ProtectionTerms::accept(const ProtectionTerms& responders) const {
    // The responder will look for a number in each packet, so an end that never writes one cannot
    // go on.
    if (responders.numbers.wants() && numbers.send == Send::kNever) return std::nullopt;
    // The responder has the last word: it sends check values when it names a length, numbers when it says so.
    ProtectionTerms far = responders;
    if (far.checkLength) far.checks.send = Send::kAlways;
    // An offer to send if asked comes too late here. Left as it is, it would satisfy a requirement
    // although no numbers will come.
    if (far.numbers.send == Send::kIfAsked) far.numbers.send = Send::kNever;
    return answer(far);
}

// A length of 0 selects the checksum. The terms must be settled, because kIfAsked would count as
// sending check values but not numbers.
Protection ProtectionTerms::sent() const {
    return {checks.send == Send::kNever ? 0 : checkLength, numbers.send == Send::kAlways};
}

std::optional<KeyComponent> KeyComponent::parse(ByteView bytes) {
    const auto options = parseOptions(bytes);
    if (!options) return std::nullopt;
    KeyComponent component;
    for (const Option& option : *options) {
        if (!takeOption(component, option)) return std::nullopt;
    }
    return component;
}

}  // namespace peer
