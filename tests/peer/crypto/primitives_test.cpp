/*
 * Checks the cryptographic primitives against published values and against OpenSSL, which serves
 * as an independent second implementation. Digests, AES in CBC mode and modular powers run over
 * many sizes with pseudo-random input from noise(), so that block and word boundaries are crossed.
 * Small helpers convert between Bytes and OpenSSL's pointers and numbers. The checksum and the
 * limits of public keys have no counterpart here and are tested with chosen values.
 */
#include <gtest/gtest.h>
#include <openssl/bn.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <memory>
#include <random>

#include "foundation/big_endian.h"
#include "peer/crypto/aes.h"
#include "peer/crypto/big_number.h"
#include "peer/crypto/diffie_hellman.h"
#include "peer/crypto/digests.h"

namespace peer {
namespace {

Bytes hex(std::string_view text) {
    // Text that isn't valid hex makes value() throw, which fails the test instead of passing on
    // empty bytes.
    return fromHex(text).value();
}

Bytes noise(size_t size) {
    // One generator with a fixed seed serves all calls: each call continues the sequence, so the
    // values a test gets depend on the calls made before it.
    static std::mt19937 random(1);
    Bytes bytes(size, 0);
    for (char& byte : bytes) byte = char(random());
    return bytes;
}

uint8_t* output(Bytes& bytes) {
    return reinterpret_cast<uint8_t*>(bytes.data());
}

TEST(Hmac, GivesThePublishedValues) {
    const std::tuple<Bytes, Bytes, std::string> rfc4231[] = {
        {Bytes(20, 0x0b), "Hi There", "b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7"},
        {"Jefe", "what do ya want for nothing?",
         "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"},
        {Bytes(20, '\xaa'), Bytes(50, '\xdd'),
         "773ea91e36800e46854db8ebd09181a72959098b3ef8c122d9635514ced565fe"},
        {hex("0102030405060708090a0b0c0d0e0f10111213141516171819"), Bytes(50, '\xcd'),
         "82558a389a443c0ea4cc819899f2083a85f0faa3e578f8077a2e3ff46729665b"},
        {Bytes(20, 0x0c), "Test With Truncation", "a3b6167473100ee06e0c796c2955552b"},
        {Bytes(131, '\xaa'), "Test Using Larger Than Block-Size Key - Hash Key First",
         "60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54"},
        {Bytes(131, '\xaa'),
         "This is a test using a larger than block-size key and a larger than block-size data. The key needs "
         "to "
         "be hashed before being used by the HMAC algorithm.",
         "9b09ffa71b942fcb27635fbcd5b0e944bfdc63644f0713938a7f51535c3a35e2"},
    };
    for (const auto& [key, message, tag] : rfc4231) {
        // One of the tags is cut to 32 digits, so just as many digits of the result are compared.
        EXPECT_EQ(toHex(HmacSha256::compute(key, message)).substr(0, tag.size()), tag);
    }
}

TEST(Digests, AgreeWithOpenSslAtEveryLength) {
    for (size_t size = 0; size <= 200; ++size) {
        // Key and message lengths run against each other, from a 200-byte key with no message to
        // the reverse. Keys longer than the block of 64 bytes, which HMAC hashes first, are thus
        // covered too.
        const Bytes message = noise(size), key = noise(200 - size);
        Bytes expected(32, 0);
        EVP_Digest(message.data(), size, output(expected), nullptr, EVP_sha256(), nullptr);
        EXPECT_EQ(
            Sha256().update(message.substr(0, size / 3)).update(message.substr(size / 3)).finish().view(),
            expected);
        HMAC(EVP_sha256(), key.data(), int(key.size()), asBytes(message).data(), size, output(expected),
             nullptr);
        EXPECT_EQ(HmacSha256::compute(key, message).view(), expected) << size;
    }
}

TEST(Checksum, FoldsCarriesAndAddsAnOddByteLow) {
    // The sum of ffffffff0001 is 0x1ffff. Folding the carry gives 0x10000, which needs a second
    // fold to become 1, and its complement is 0xfffe.
    const std::pair<const char*, uint16_t> cases[] = {
        {"", 0xffff},
        {"0001", 0xfffe},
        {"01", 0xfffe},
        {"ffffffff0001", 0xfffe},
        {"0001f203f4f5f6f7", 0x220d},
        {"0001f203f4f5f6f7010002", 0x210b},
    };
    for (const auto& [bytes, sum] : cases) EXPECT_EQ(onesComplementChecksum(hex(bytes)), sum) << bytes;
}

// In two calls, which must continue one chain.
void expectCipher(const Bytes& key, const Bytes& vector, const Bytes& plain, const Bytes& expected) {
    // Both methods have to give the same bytes, so a fault in one can't hide behind the other.
    for (const auto method : {AesCipher::Method::kFastest, AesCipher::Method::kTables}) {
        const AesCipher cipher = AesCipher::create(key, method).value();
        Bytes text = plain;
        // The cut is a multiple of 16, as CBC works on whole blocks: 384 bytes are cut at 96.
        // Below 64 bytes the first call gets nothing and must leave the chain as it is.
        const size_t cut = text.size() / 64 * 16;
        // Encryption comes first and works in place, so decryption starts from its output and has
        // to restore the plain text.
        for (const auto direction : {&AesCipher::encryptCbc, &AesCipher::decryptCbc}) {
            AesCipher::Block chain{};
            // Each direction starts again from the vector, because the calls advance the chain. An
            // empty vector leaves it all zero.
            vector.copy(chain.data(), chain.size());
            (cipher.*direction)(chain, std::span(text).first(cut));
            (cipher.*direction)(chain, std::span(text).subspan(cut));
            EXPECT_EQ(toHex(text), toHex(direction == &AesCipher::encryptCbc ? expected : plain));
        }
    }
}

TEST(Aes, GivesThePublishedValues) {
    const Bytes key = hex("000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f");
    const Bytes plain = hex("00112233445566778899aabbccddeeff");
    // With a zero vector, CBC over a single block equals the bare block cipher, so values
    // published for the latter can be used.
    expectCipher(key.substr(0, 16), "", plain, hex("69c4e0d86a7b0430d8cdb78070b4c55a"));
    expectCipher(key.substr(0, 24), "", plain, hex("dda97ca4864cdfe06eaf70a0ec0d7191"));
    expectCipher(key, "", plain, hex("8ea2b7ca516745bfeafc49904b496089"));
    expectCipher(hex("2b7e151628aed2a6abf7158809cf4f3c"), key.substr(0, 16),
                 hex("6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51"),
                 hex("7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"));
    // AES has keys of 16, 24 and 32 bytes; 20 must be refused.
    EXPECT_FALSE(AesCipher::create(key.substr(0, 20)));
}

TEST(Aes, AgreesWithOpenSsl) {
    for (const EVP_CIPHER* kind : {EVP_aes_128_cbc(), EVP_aes_192_cbc(), EVP_aes_256_cbc()}) {
        for (int size = 0; size < 400; size += 16) {
            const Bytes key = noise(EVP_CIPHER_key_length(kind)), vector = noise(16), plain = noise(size);
            Bytes expected = plain;
            EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
            EVP_EncryptInit(context, kind, asBytes(key).data(), asBytes(vector).data());
            // EVP_Cipher without a final call adds no padding, so the output is as long as the
            // input, whose size must be a multiple of 16.
            EVP_Cipher(context, output(expected), asBytes(plain).data(), size);
            EVP_CIPHER_CTX_free(context);
            expectCipher(key, vector, plain, expected);
        }
    }
}

using Big = std::unique_ptr<BIGNUM, decltype(&BN_free)>;

Big big(ByteView bytes) {
    return {BN_bin2bn(asBytes(bytes).data(), int(bytes.size()), nullptr), BN_free};
}

Bytes bytesOf(const Big& number) {
    // The number comes out without leading zeros, and zero itself as no bytes at all. Results
    // compared with it must use the same shortest form.
    Bytes bytes(BN_num_bytes(number.get()), 0);
    BN_bn2bin(number.get(), output(bytes));
    return bytes;
}

Bytes powerByOpenSsl(ByteView base, ByteView exponent, ByteView modulus) {
    // An empty input makes a zero, which serves as storage for the result.
    const Big result = big("");
    BN_CTX* context = BN_CTX_new();
    BN_mod_exp(result.get(), big(base).get(), big(exponent).get(), big(modulus).get(), context);
    BN_CTX_free(context);
    return bytesOf(result);
}

TEST(PowerModulo, AgreesWithOpenSslAtEverySize) {
    for (size_t size = 1; size <= 256; ++size) {
        // At multiples of 8 the modulus is all ones, which drives carries through every word.
        Bytes modulus = size % 8 ? noise(size) : Bytes(size, '\xff');
        // Setting the two lowest bits keeps the modulus odd and at least 3, also for a single
        // byte.
        modulus.back() |= 3;
        // The base is often longer than the modulus, such as 280 bytes at size 40, so it must be
        // reduced first. The exponent is empty when size is a multiple of 7, which means the power
        // zero.
        const Bytes base = noise(size * 7 % 300), exponent = noise(size % 7);
        EXPECT_EQ(toHex(powerModulo(base, exponent, modulus)), toHex(powerByOpenSsl(base, exponent, modulus)))
            << size;
    }
}

TEST(DiffieHellman, AgreesWithOpenSslInEveryGroupAndKnowsWeakKeys) {
    const std::pair<int, BIGNUM* (*)(BIGNUM*)> groups[] = {
        {2, BN_get_rfc2409_prime_1024}, {5, BN_get_rfc3526_prime_1536}, {14, BN_get_rfc3526_prime_2048}};
    for (const auto& [id, makePrime] : groups) {
        const DhGroup& group = *DhGroup::find(id);
        const Bytes prime = bytesOf(Big(makePrime(nullptr), BN_free));
        const Bytes x = noise(group.privateKeySize), y = noise(group.privateKeySize);
        const DiffieHellman a(group, x), b(group, y);
        EXPECT_EQ(a.publicKey(), powerByOpenSsl("\2", x, prime));
        // Both sides reach the same secret: b raises a's public key to y, and OpenSSL raises b's
        // public key to x.
        EXPECT_EQ(b.sharedSecret(a.publicKey()), powerByOpenSsl(b.publicKey(), x, prime));
        // The private key 1 yields the generator 2 itself.
        EXPECT_EQ(DiffieHellman(group, "\1").publicKey(), "\2");
        EXPECT_FALSE(a.sharedSecret(prime));

        // These primes end in the byte ff, so replacing it subtracts n without a borrow.
        const auto primeLess = [&](int n) { return prime.substr(0, prime.size() - 1) + char(0xff - n); };
        // Keys must lie from 2 to the prime minus 2. Zero, 1 and the prime minus 1 give a secret
        // that is known or has just two possible values; the prime and anything above it are out
        // of range.
        for (const Bytes& weak : {Bytes(), hex("00"), hex("0001"), primeLess(1), prime, "\1" + prime}) {
            EXPECT_FALSE(group.isSafePublicKey(weak)) << toHex(weak);
        }
        // A leading zero changes the length but not the value, so it must not matter.
        for (const Bytes& safe : {hex("02"), primeLess(2), '\0' + primeLess(2)})
            EXPECT_TRUE(group.isSafePublicKey(safe));
    }
    EXPECT_FALSE(DhGroup::find(1));
}

}  // namespace
}  // namespace peer
