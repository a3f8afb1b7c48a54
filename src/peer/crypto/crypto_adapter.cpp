/*
 * Makes an endpoint's certificate and runs the three steps that give two endpoints the same
 * session keys. The initiator calls startKeyAgreement() and sends the component in it; the
 * responder's answerKeyAgreement() settles the terms and has its keys at once; the initiator turns
 * the returned component into matching keys with finishKeyAgreement(), for which it must have kept
 * its Initiation. A step that fails returns nothing and leaves the adapter as it was.
 */
#include "peer/crypto/crypto_adapter.h"

#include "foundation/noise.h"
#include "peer/base/wire.h"

namespace peer {
namespace {

// A static certificate lists this group alone, so isCommonGroup() refuses 5 and 14 for such an
// endpoint.
constexpr uint64_t kStaticGroup = 2;
constexpr size_t kRandomnessSize = 64;

std::optional<Bytes> agreeOnSecret(const DiffieHellman& agreement, const DhGroup& group,
                                   const PeerCertificate& far, const KeyComponent& farComponent) {
    // A static key in the certificate wins over a key in the component, which ties the session to
    // the far identity. at() throws for a group that is not listed, so isCommonGroup() must have
    // passed for the same certificate.
    const ByteView key = far.hasStaticKeys() ? far.staticKeys.at(group.id) : farComponent.ephemeralKey;
    if (!group.isSafePublicKey(key)) return std::nullopt;
    return agreement.sharedSecret(key);
}

}  // namespace

bool fillFromSystem(std::span<char> bytes) {
    return fillRandomSeed(bytes.data(), bytes.size());
}

std::unique_ptr<CryptoAdapter> CryptoAdapter::create(CryptoSettings settings) {
    const size_t checkLength = settings.terms.checkLength;
    // The length does not matter when check values are never sent, because encode() then writes 0
    // in its place.
    const bool checksUsable =
        settings.terms.checks.send == Offer::Send::kNever ||
        (checkLength >= ProtectionTerms::kShortestCheck && checkLength <= ProtectionTerms::kLongestCheck);
    if (!checksUsable || settings.handshakeKey.size() != SessionKeys::kKeySize) return nullptr;
    std::unique_ptr<CryptoAdapter> adapter(new CryptoAdapter(std::move(settings)));
    return adapter->makeCertificate() ? std::move(adapter) : nullptr;
}

bool CryptoAdapter::makeCertificate() {
    const DhGroup& group = *DhGroup::find(kStaticGroup);
    const bool isStatic = settings_.keys == CryptoSettings::Keys::kStatic;
    // With static keys these bytes are the private key itself; otherwise they make the certificate
    // differ from others.
    const auto random = randomBytes(isStatic ? group.privateKeySize : kRandomnessSize);
    if (!random) return false;
    Bytes bytes;
    if (isStatic) {
        staticPrivateKey_ = *random;
        bytes = option(PeerCertificate::kStaticKey,
                       join({Vlu(group.id), DiffieHellman(group, *random).publicKey()}));
    } else {
        bytes = option(PeerCertificate::kAcceptsAncillary) + option(PeerCertificate::kRandomness, *random);
        for (const uint64_t id : {2, 5, 14}) bytes += option(PeerCertificate::kSupportedGroup, Vlu(id));
    }
    if (!settings_.hostname.empty()) bytes += option(PeerCertificate::kHostname, settings_.hostname);
    // Parsing its own bytes fills in the groups and the fingerprint just as for a far certificate;
    // value() throws if they do not parse.
    certificate_ = PeerCertificate::parse(bytes).value();
    return true;
}

std::optional<Bytes> CryptoAdapter::randomBytes(size_t count) const {
    Bytes bytes(count, 0);
    if (!settings_.fillRandom(bytes)) return std::nullopt;
    return bytes;
}

bool CryptoAdapter::isCommonGroup(uint64_t group, const PeerCertificate& far) const {
    return certificate_.supportsGroup(group) && far.supportsGroup(group);
}

// A static end keeps one key pair, so fresh random bytes in its option must make the session's
// keys differ. An ephemeral end draws a new private key and sends the public one.
std::optional<CryptoAdapter::Contribution> CryptoAdapter::contribute(const DhGroup& group) const {
    const bool isStatic = certificate_.hasStaticKeys();
    // Doubling affects ephemeral keys only: for group 14 it turns 48 bytes into 96.
    const size_t keySize = group.privateKeySize * (settings_.doubleLengthPrivateKeys ? 2 : 1);
    const auto random = randomBytes(isStatic ? kRandomnessSize : keySize);
    if (!random) return std::nullopt;
    if (isStatic) return Contribution{{group, staticPrivateKey_}, option(KeyComponent::kRandomness, *random)};
    const DiffieHellman agreement(group, *random);
    return Contribution{agreement,
                        option(KeyComponent::kEphemeralKey, join({Vlu(group.id), agreement.publicKey()}))};
}

std::optional<CryptoAdapter::Initiation> CryptoAdapter::startKeyAgreement(const PeerCertificate& far) const {
    // The first common group wins, so a repeated id does no harm: a preference for 5 gives 5, 14,
    // 5, 2. An unknown preferred id is skipped, since the own certificate cannot list it, and
    // find() is therefore not null below.
    for (const uint64_t id : std::initializer_list<uint64_t>{settings_.preferredGroup, 14, 5, 2}) {
        if (!isCommonGroup(id, far)) continue;
        const DhGroup* group = DhGroup::find(id);
        const auto own = contribute(*group);
        if (!own) break;
        // A static end's option holds only random bytes, so the group needs an option of its own.
        // An ephemeral key already names its group, and a component that names two is refused.
        const Bytes selection =
            certificate_.hasStaticKeys() ? option(KeyComponent::kGroupSelect, Vlu(id)) : Bytes();
        return Initiation{group, own->agreement, join({selection, own->option, settings_.terms.encode()})};
    }
    return std::nullopt;
}

std::optional<CryptoAdapter::Answer> CryptoAdapter::answerKeyAgreement(const PeerCertificate& far,
                                                                       ByteView initiatorComponent) const {
    const auto component = KeyComponent::parse(initiatorComponent);
    if (!component || !component->group || !isCommonGroup(*component->group, far)) return std::nullopt;
    const auto terms = settings_.terms.answer(component->terms);
    if (!terms) return std::nullopt;
    const DhGroup& group = *DhGroup::find(*component->group);
    const auto own = contribute(group);
    const auto secret = own ? agreeOnSecret(own->agreement, group, far, *component) : std::nullopt;
    if (!secret) return std::nullopt;
    const Bytes ownComponent = terms->encode() + own->option;
    // Each end chooses the length of its own check values: those received may have 16 bytes while
    // this end sends 10. In settled terms wants() is true exactly when the far end will send.
    const Protection received = {terms->checks.wants() ? component->terms.checkLength : 0,
                                 terms->numbers.wants()};
    // Both components go into the keys byte for byte, so the one returned here must be sent
    // unchanged.
    return Answer{{*secret, ownComponent, initiatorComponent, terms->sent(), received}, ownComponent};
}

std::optional<SessionKeys> CryptoAdapter::finishKeyAgreement(const PeerCertificate& far,
                                                             ByteView responderComponent,
                                                             const Initiation& initiation) const {
    const auto component = KeyComponent::parse(responderComponent);
    if (!component) return std::nullopt;
    const auto terms = settings_.terms.accept(component->terms);
    const auto secret =
        terms ? agreeOnSecret(initiation.agreement, *initiation.group, far, *component) : std::nullopt;
    if (!secret) return std::nullopt;
    // What will be received follows from what the responder says it sends, not from what this end
    // asked for.
    return SessionKeys(*secret, initiation.component, responderComponent, terms->sent(),
                       component->terms.sent());
}

}  // namespace peer
