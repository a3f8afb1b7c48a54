/*
 * Expands an AES key and runs CBC over whole blocks, either with lookup tables or with the
 * processor's AES instructions. The tables are computed from field arithmetic at compile time.
 * create() derives one key schedule for each direction and chooses the method; both methods read
 * the same schedules. encryptCbc() and decryptCbc() change only the caller's chain and blocks,
 * never the cipher object.
 */
#include "peer/crypto/aes.h"

#include <wmmintrin.h>

#include <bit>
#include <cassert>
#include <cstring>

namespace peer {
namespace {

using State = std::array<uint32_t, 4>;
constexpr size_t kBlockSize = AesCipher::kBlockSize;

constexpr uint8_t multiply(uint8_t a, uint8_t b) {  // in the field of 256 elements
    uint8_t product = 0;
    // Adds a shifted copy of a for each set bit of b. A bit shifted out at the top is folded back
    // as 0x1b: 0x80 times 2 gives 0x1b.
    for (; b; b >>= 1, a = uint8_t(a << 1 ^ (a & 0x80 ? 0x1b : 0))) product ^= b & 1 ? a : 0;
    return product;
}

// One direction of the cipher.
struct Tables {
    std::array<uint8_t, 256> box;
    std::array<uint32_t, 256> mixed;  // the column that a substituted byte of the first row adds
    // How many columns further on each successive row is read. The inverse needs one column back,
    // which is 3 modulo 4.
    int rowShift;
};

constexpr Tables makeTables(bool inverse) {
    // The powers run through all 255 nonzero elements, and the reciprocal of power i is power 255
    // - i, so no division is needed.
    std::array<uint8_t, 255> powers = {1};  // of 3, which generates the field
    for (size_t i = 1; i < powers.size(); ++i) powers[i] = multiply(powers[i - 1], 3);
    Tables tables = {{}, {}, inverse ? 3 : 1};
    const auto substitute = [&](uint8_t x, uint8_t reciprocal) {
        uint8_t y = 0x63;
        // For x = 1 the five rotations of 1 combine to 0x1f, and with 0x63 that gives 0x7c. The
        // inverse table stores the same pair the other way round.
        for (int i = 0; i < 5; ++i) y ^= std::rotl(reciprocal, i);
        tables.box[inverse ? y : x] = inverse ? x : y;
    };
    // Zero is no power of 3 and has no reciprocal; the cipher uses zero in its place.
    substitute(0, 0);
    for (size_t i = 0; i < powers.size(); ++i) substitute(powers[i], powers[(255 - i) % 255]);

    // Factors for the first row only; runRound() gets the other rows by rotation. Forward, byte 0
    // substitutes to 0x63 and yields the column 0xa56363c6.
    constexpr uint8_t kMix[2][4] = {{2, 1, 1, 3}, {14, 9, 13, 11}};
    for (int x = 0; x < 256; ++x) {
        for (int row = 0; row < 4; ++row)
            tables.mixed[x] |= uint32_t(multiply(tables.box[x], kMix[inverse][row])) << 8 * row;
    }
    return tables;
}

constexpr Tables kForward = makeTables(false), kInverse = makeTables(true);

uint32_t substituteWord(uint32_t word) {
    uint32_t result = 0;
    for (int shift = 0; shift < 32; shift += 8)
        result |= uint32_t(kForward.box[uint8_t(word >> shift)]) << shift;
    return result;
}

// Undoes the column mixing alone. The inverse table also undoes a substitution, so each byte is
// substituted forward first and the two cancel.
uint32_t unmixColumn(uint32_t word) {
    uint32_t result = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        result ^= std::rotl(kInverse.mixed[kForward.box[uint8_t(word >> shift)]], shift);
    }
    return result;
}

template <const Tables& kTables, bool kLast>
State runRound(const State& state, const uint32_t* key) {
    // Starting from the round key adds it along with the looked-up columns.
    State next = {key[0], key[1], key[2], key[3]};
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) {
        const int column = i / 4, row = i % 4;
        // Row 1 of column 3 comes from column 0 when encrypting and from column 2 when decrypting.
        const uint8_t byte = uint8_t(state[(column + row * kTables.rowShift) % 4] >> 8 * row);
        // One lookup substitutes and mixes; the rotation moves the result to its row. The last
        // round does not mix, so it takes the bare substituted byte.
        next[column] ^= std::rotl(kLast ? uint32_t(kTables.box[byte]) : kTables.mixed[byte], 8 * row);
    }
    return next;
}

template <const Tables& kTables>
__m128i runBlock(__m128i block, const uint32_t* keys, int rounds) {
    State state = std::bit_cast<State>(block);
    for (int i = 0; i < 4; ++i) state[i] ^= keys[i];
    for (int round = 1; round < rounds; ++round) state = runRound<kTables, false>(state, keys + 4 * round);
    return std::bit_cast<__m128i>(runRound<kTables, true>(state, keys + 4 * rounds));
}

__m128i load(const void* bytes) {
    // The unaligned form, because callers' buffers and the key schedules need not start at a
    // multiple of 16.
    return _mm_loadu_si128(static_cast<const __m128i*>(bytes));
}

void store(void* bytes, __m128i block) {
    _mm_storeu_si128(static_cast<__m128i*>(bytes), block);
}

// The attribute lets the compiler emit AES instructions in this function whatever the build
// targets, so it may run only where useInstructions_ is set.
[[gnu::target("aes")]] __m128i encryptByInstructions(__m128i chain, std::span<char> blocks,
                                                     const uint32_t* keys, int rounds) {
    for (size_t at = 0; at < blocks.size(); at += kBlockSize) {
        // Each block needs the previous encrypted one, so encryption cannot work on several blocks
        // at once.
        chain ^= load(&blocks[at]) ^ load(keys);
        for (int round = 1; round < rounds; ++round) chain = _mm_aesenc_si128(chain, load(keys + 4 * round));
        chain = _mm_aesenclast_si128(chain, load(keys + 4 * rounds));
        store(&blocks[at], chain);
    }
    return chain;
}

// Blocks do not wait for each other here, so kCount of them go through the rounds side by side.
template <size_t kCount>
[[gnu::target("aes")]] void decryptByInstructions(__m128i& chain, std::span<char>& blocks,
                                                  const uint32_t* keys, int rounds) {
    // Both references move on with the loop, so a call with a smaller kCount can finish what is
    // left.
    for (; blocks.size() >= kCount * kBlockSize; blocks = blocks.subspan(kCount * kBlockSize)) {
        __m128i states[kCount];
#pragma GCC unroll 4
        for (size_t i = 0; i < kCount; ++i) states[i] = load(&blocks[i * kBlockSize]) ^ load(keys);
        for (int round = 1; round < rounds; ++round) {
#pragma GCC unroll 4
            for (__m128i& state : states) state = _mm_aesdec_si128(state, load(keys + 4 * round));
        }
#pragma GCC unroll 4
        for (size_t i = 0; i < kCount; ++i) {
            const __m128i plain = _mm_aesdeclast_si128(states[i], load(keys + 4 * rounds)) ^ chain;
            // The encrypted block must be read before the plain one overwrites it, since the next
            // block is combined with it.
            chain = load(&blocks[i * kBlockSize]);
            store(&blocks[i * kBlockSize], plain);
        }
    }
}

}  // namespace

std::optional<AesCipher> AesCipher::create(ByteView key, Method method) {
    if (key.size() != 16 && key.size() != 24 && key.size() != 32) return std::nullopt;
    AesCipher cipher;
    const int keyWords = int(key.size() / 4);
    // Keys of 16, 24 and 32 bytes get 10, 12 and 14 rounds, hence 44, 52 and 60 words; the last
    // fills Schedule exactly.
    cipher.rounds_ = keyWords + 6;
    cipher.useInstructions_ = method == Method::kFastest && __builtin_cpu_supports("aes");

    Schedule& words = cipher.encryptKeys_;
    const int wordCount = 4 * (cipher.rounds_ + 1);
    std::memcpy(words.data(), key.data(), key.size());
    uint8_t roundConstant = 1;
    for (int i = keyWords; i < wordCount; ++i) {
        uint32_t word = words[i - 1];
        if (i % keyWords == 0) {
            // With the first byte lowest, rotating right by 8 moves the second byte to the front,
            // and the round constant lands in the first.
            word = substituteWord(std::rotr(word, 8)) ^ roundConstant;
            roundConstant = multiply(roundConstant, 2);
        } else if (keyWords == 8 && i % keyWords == 4) {
            // Keys of 32 bytes get an extra substitution halfway through each group of eight
            // words, at words 12, 20 and so on.
            word = substituteWord(word);
        }
        words[i] = words[i - keyWords] ^ word;
    }
    // The equivalent inverse cipher (FIPS 197, 5.3.5).
    for (int i = 0; i < wordCount; ++i) {
        const int round = i / 4;
        // Decryption takes the round keys backwards: with 10 rounds, its first four words are
        // words 40 to 43. Inner rounds add the key after unmixing, so their keys are unmixed too.
        const uint32_t word = words[4 * (cipher.rounds_ - round) + i % 4];
        cipher.decryptKeys_[i] = round == 0 || round == cipher.rounds_ ? word : unmixColumn(word);
    }
    return cipher;
}

void AesCipher::encryptCbc(Block& chain, std::span<char> blocks) const {
    // The loops step by whole blocks and do not check for a partial one. An empty span leaves the
    // chain as it was.
    assert(blocks.size() % kBlockSize == 0);
    __m128i last = load(chain.data());
    if (useInstructions_) {
        last = encryptByInstructions(last, blocks, encryptKeys_.data(), rounds_);
    } else {
        for (size_t at = 0; at < blocks.size(); at += kBlockSize) {
            last = runBlock<kForward>(last ^ load(&blocks[at]), encryptKeys_.data(), rounds_);
            store(&blocks[at], last);
        }
    }
    store(chain.data(), last);
}

void AesCipher::decryptCbc(Block& chain, std::span<char> blocks) const {
    assert(blocks.size() % kBlockSize == 0);
    __m128i last = load(chain.data());
    if (useInstructions_) {
        // Seven blocks become one batch of four and three single ones.
        decryptByInstructions<4>(last, blocks, decryptKeys_.data(), rounds_);
        decryptByInstructions<1>(last, blocks, decryptKeys_.data(), rounds_);
    } else {
        for (size_t at = 0; at < blocks.size(); at += kBlockSize) {
            // Kept aside because the store overwrites it, and it is the chain for the next block.
            const __m128i block = load(&blocks[at]);
            store(&blocks[at], last ^ runBlock<kInverse>(block, decryptKeys_.data(), rounds_));
            last = block;
        }
    }
    store(chain.data(), last);
}

}  // namespace peer
