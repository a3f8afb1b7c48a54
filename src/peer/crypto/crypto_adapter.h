#pragma once

#include <functional>
#include <memory>

#include "peer/crypto/certificate.h"
#include "peer/crypto/diffie_hellman.h"
#include "peer/crypto/key_component.h"

// The identity of one endpoint, and the agreement of its sessions' keys. Nothing in it changes once it is
// made, so every thread may use it. Without random bytes everything fails: there is no weaker source.
namespace peer {

bool fillFromSystem(std::span<char> bytes);

struct CryptoSettings {
    enum class Keys {
        kStatic,     // a player: one key pair for all sessions, which proves its id
        kEphemeral,  // a server: new keys for each session; it answers hellos that carry a URL
    };

    Keys keys = Keys::kStatic;
    Bytes hostname = {};
    // Hides nothing, since every endpoint has it; it only must be the same at both ends. 16 characters.
    Bytes handshakeKey = "Zindo peer key 1";
    uint64_t preferredGroup = 2;
    bool doubleLengthPrivateKeys = false;
    ProtectionTerms terms = {};
    std::function<bool(std::span<char>)> fillRandom = fillFromSystem;
};

class CryptoAdapter {
  public:
    // Stands where chunks have room for a signature. Nobody looks at it.
    static constexpr ByteView kSignature = "X";

    // An initiator's agreement, while it waits for the answer.
    struct Initiation {
        const DhGroup* group;
        DiffieHellman agreement;
        Bytes component;
    };
    struct Answer {
        SessionKeys keys;
        Bytes component;
    };

    // Null without random bytes, and for a handshake key or a check length of a wrong size.
    static std::unique_ptr<CryptoAdapter> create(CryptoSettings settings = {});

    const PeerCertificate& ownCertificate() const { return certificate_; }
    std::string ownPeerIdText() const { return toHex(certificate_.fingerprint); }
    SessionKeys defaultKeys() const { return SessionKeys(settings_.handshakeKey); }
    std::optional<Bytes> randomBytes(size_t count) const;

    std::optional<Initiation> startKeyAgreement(const PeerCertificate& far) const;
    std::optional<Answer> answerKeyAgreement(const PeerCertificate& far, ByteView initiatorComponent) const;
    std::optional<SessionKeys> finishKeyAgreement(const PeerCertificate& far, ByteView responderComponent,
                                                  const Initiation& initiation) const;

  private:
    // This end's key for one session, and the option that makes the session's keys differ from all others.
    struct Contribution {
        DiffieHellman agreement;
        Bytes option;
    };

    explicit CryptoAdapter(CryptoSettings settings) : settings_(std::move(settings)) {}

    bool makeCertificate();
    bool isCommonGroup(uint64_t group, const PeerCertificate& far) const;
    std::optional<Contribution> contribute(const DhGroup& group) const;

    CryptoSettings settings_;
    Bytes staticPrivateKey_;
    PeerCertificate certificate_;
};

}  // namespace peer
