#pragma once

#include <map>
#include <set>

#include "foundation/sha256.h"
#include "peer/base/bytes.h"

// Who an endpoint is, and how others ask for it. Both are lists of options.
namespace peer {

// Nothing is signed: an endpoint proves a certificate to be its own only by knowing its static key.
struct PeerCertificate {
    enum OptionType : uint8_t {
        kHostname = 0x00,
        kAcceptsAncillary = 0x0a,
        kRandomness = 0x0e,
        kSupportedGroup = 0x15,
        kStaticKey = 0x1d,
    };

    static std::optional<PeerCertificate> parse(ByteView bytes);

    bool hasStaticKeys() const { return !staticKeys.empty(); }
    bool supportsGroup(uint64_t group) const {
        return hasStaticKeys() ? staticKeys.contains(group) : groups.contains(group);
    }
    Bytes discriminator() const;  // encoded: the fingerprint alone

    Bytes bytes;
    Digest fingerprint;  // of the options before the first empty one; only those count
    Bytes hostname;
    bool acceptsAncillary = false;
    std::set<uint64_t> groups;
    std::map<uint64_t, Bytes> staticKeys;  // by group
};

// A peer is asked for by its fingerprint, which scripts know as its id; a server by its name or by a URL.
struct EndpointDiscriminator {
    static std::optional<EndpointDiscriminator> parse(ByteView bytes);

    Bytes encode() const;
    bool matches(const PeerCertificate& certificate) const;

    std::optional<Bytes> fingerprint = {}, hostname = {}, ancillary = {};
};

bool discriminatorMatches(ByteView encoded, const PeerCertificate& certificate);

}  // namespace peer
