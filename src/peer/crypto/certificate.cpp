/*
 * Reads peer certificates, which are lists of options, and decides whether an endpoint
 * discriminator fits one. PeerCertificate::parse() hands the leading options to takeOption() and
 * hashes just that part into the fingerprint. Discriminators are option lists too, and one table
 * drives both their parsing and their encoding. discriminatorMatches() joins the two halves for a
 * discriminator still in encoded form.
 */
#include "peer/crypto/certificate.h"

#include "peer/base/wire.h"
#include "peer/crypto/diffie_hellman.h"

namespace peer {
namespace {

// The order here is the order in which encode() writes. A new row is parsed and encoded at once,
// but matches() must be taught about it separately.
constexpr std::pair<uint8_t, std::optional<Bytes> EndpointDiscriminator::*> kDiscriminatorOptions[] = {
    {0x0f, &EndpointDiscriminator::fingerprint},
    {0x00, &EndpointDiscriminator::hostname},
    {0x0a, &EndpointDiscriminator::ancillary},
};

bool takeOption(PeerCertificate& certificate, const Option& option) {
    if (option.type == PeerCertificate::kHostname) certificate.hostname = option.value;
    if (option.type == PeerCertificate::kAcceptsAncillary) certificate.acceptsAncillary = true;
    if (option.type != PeerCertificate::kSupportedGroup && option.type != PeerCertificate::kStaticKey)
        return true;
    WireReader reader(option.value);
    const uint64_t group = reader.readVlu();
    // A group that is not implemented is skipped and does not spoil the certificate.
    if (DhGroup::find(group)) {
        certificate.groups.insert(group);
        // A static key also counts as support for its group, and a second key for the same group
        // replaces the first.
        if (option.type == PeerCertificate::kStaticKey) certificate.staticKeys[group] = reader.rest();
    }
    return !reader.failed();
}

}  // namespace

std::optional<PeerCertificate> PeerCertificate::parse(ByteView bytes) {
    PeerCertificate certificate;
    WireReader reader(bytes);
    size_t countingLength = 0;
    while (reader.remaining()) {
        const auto option = reader.readOption();
        // Nothing comes back either for a broken option or where the leading part ends;
        // reader.failed() tells these apart below.
        if (!option) break;
        if (!takeOption(certificate, *option)) return std::nullopt;
        countingLength = reader.position();
    }
    // The remaining options must be well formed, but they set no fields and do not enter the
    // fingerprint.
    if (reader.failed() || !parseOptions(reader.rest())) return std::nullopt;
    certificate.bytes = bytes;
    certificate.fingerprint = Sha256::digest(bytes.substr(0, countingLength));
    return certificate;
}

Bytes PeerCertificate::discriminator() const {
    return EndpointDiscriminator{.fingerprint = Bytes(fingerprint.view())}.encode();
}

std::optional<EndpointDiscriminator> EndpointDiscriminator::parse(ByteView bytes) {
    const auto options = parseOptions(bytes);
    if (!options) return std::nullopt;
    EndpointDiscriminator discriminator;
    for (const Option& option : *options) {
        for (const auto& [type, member] : kDiscriminatorOptions) {
            // Unknown types are ignored, and the last of several equal types wins.
            if (option.type == type) discriminator.*member = Bytes(option.value);
        }
    }
    return discriminator;
}

Bytes EndpointDiscriminator::encode() const {
    Bytes bytes;
    for (const auto& [type, member] : kDiscriminatorOptions) {
        if (this->*member) bytes += option(type, *(this->*member));
    }
    return bytes;
}

// A fingerprint decides alone. Otherwise each part that is present must fit, and a discriminator
// with no parts matches nothing.
bool EndpointDiscriminator::matches(const PeerCertificate& certificate) const {
    // Anybody can show a copy of a certificate that has no static key.
    if (fingerprint) return certificate.hasStaticKeys() && *fingerprint == certificate.fingerprint.view();
    // A certificate without a hostname fits no hostname, not even an empty one.
    if (hostname && (certificate.hostname.empty() || *hostname != certificate.hostname)) return false;
    // Only the presence of the ancillary part counts here, not its value.
    return ancillary ? certificate.acceptsAncillary : hostname.has_value();
}

bool discriminatorMatches(ByteView encoded, const PeerCertificate& certificate) {
    const auto discriminator = EndpointDiscriminator::parse(encoded);
    return discriminator && discriminator->matches(certificate);
}

}  // namespace peer
