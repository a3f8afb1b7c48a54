/*
 * Computes public keys and shared secrets as powers modulo the prime of a fixed group. A caller
 * finds the group by its id, checks the far key with isSafePublicKey() and only then asks for
 * sharedSecret(), which does not check the range itself.
 */
#include "peer/crypto/diffie_hellman.h"

#include "peer/crypto/big_number.h"

namespace peer {
namespace {

constexpr ByteView kGenerator = "\2";

// Each row holds the id, the private key's size in bytes and the prime in hex. Private keys are
// much shorter than the prime: 16 bytes against 128 in group 2.
constexpr DhGroup kGroups[] = {
    {2, 16,
     "ffffffffffffffffc90fdaa22168c234c4c6628b80dc1cd129024e088a67cc74"
     "020bbea63b139b22514a08798e3404ddef9519b3cd3a431b302b0a6df25f1437"
     "4fe1356d6d51c245e485b576625e7ec6f44c42e9a637ed6b0bff5cb6f406b7ed"
     "ee386bfb5a899fa5ae9f24117c4b1fe649286651ece65381ffffffffffffffff"},
    {5, 32,
     "ffffffffffffffffc90fdaa22168c234c4c6628b80dc1cd129024e088a67cc74"
     "020bbea63b139b22514a08798e3404ddef9519b3cd3a431b302b0a6df25f1437"
     "4fe1356d6d51c245e485b576625e7ec6f44c42e9a637ed6b0bff5cb6f406b7ed"
     "ee386bfb5a899fa5ae9f24117c4b1fe649286651ece45b3dc2007cb8a163bf05"
     "98da48361c55d39a69163fa8fd24cf5f83655d23dca3ad961c62f356208552bb"
     "9ed529077096966d670c354e4abc9804f1746c08ca237327ffffffffffffffff"},
    {14, 48,
     "ffffffffffffffffc90fdaa22168c234c4c6628b80dc1cd129024e088a67cc74"
     "020bbea63b139b22514a08798e3404ddef9519b3cd3a431b302b0a6df25f1437"
     "4fe1356d6d51c245e485b576625e7ec6f44c42e9a637ed6b0bff5cb6f406b7ed"
     "ee386bfb5a899fa5ae9f24117c4b1fe649286651ece45b3dc2007cb8a163bf05"
     "98da48361c55d39a69163fa8fd24cf5f83655d23dca3ad961c62f356208552bb"
     "9ed529077096966d670c354e4abc9804f1746c08ca18217c32905e462e36ce3b"
     "e39e772c180e86039b2783a2ec07a28fb5c55df06f4c52c9de2bcbf695581718"
     "3995497cea956ae515d2261898fa051015728e5a8aacaa68ffffffffffffffff"},
};

}  // namespace

const DhGroup* DhGroup::find(uint64_t id) {
    for (const DhGroup& group : kGroups) {
        if (group.id == id) return &group;
    }
    return nullptr;
}

bool DhGroup::isSafePublicKey(ByteView key) const {
    Bytes limit = prime();
    // This makes p - 1, the first key refused at the upper end. Every prime above ends in ff, so
    // the subtraction needs no borrow.
    limit.back() -= 1;
    key = withoutLeadingZeros(key);
    // Zero has become empty by now, and a padded 1 has become a single byte.
    if (key.empty() || key == "\1") return false;
    // Without leading zeros the shorter number is the smaller one, and numbers of equal length
    // compare from the most significant byte.
    return key.size() < limit.size() || (key.size() == limit.size() && key < limit);
}

Bytes DiffieHellman::publicKey() const {
    return powerModulo(kGenerator, privateKey_, prime_);
}

std::optional<Bytes> DiffieHellman::sharedSecret(ByteView farPublicKey) const {
    Bytes secret = powerModulo(farPublicKey, privateKey_, prime_);
    if (secret.empty()) return std::nullopt;
    return secret;
}

}  // namespace peer
