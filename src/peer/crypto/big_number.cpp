/*
 * Raises a number to a power modulo an odd modulus, on numbers of up to 32 limbs. powerModulo()
 * sets up Residues for the modulus, brings the base into Montgomery form, tabulates its first 16
 * powers and works through the exponent four bits at a time before converting back. Montgomery
 * form replaces division by multiplications and one conditional subtraction. Limbs above the
 * modulus's size stay zero throughout, which writeNumber() relies on.
 */
#include "peer/crypto/big_number.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cassert>

namespace peer {
namespace {

using Limb = uint64_t;
__extension__ using Wide = unsigned __int128;
constexpr size_t kLimbBits = 64, kMaxLimbs = 2048 / kLimbBits;
constexpr int kWindowBits = 4;
using Number = std::array<Limb, kMaxLimbs>;  // least significant limb first

Number readNumber(ByteView bytes) {
    Number number{};
    for (size_t i = 0; i < bytes.size(); ++i) {
        // The last byte is the least significant. More than 256 bytes would run past the array, so
        // callers limit the size.
        number[i / sizeof(Limb)] |= Limb(uint8_t(bytes[bytes.size() - 1 - i])) << 8 * (i % sizeof(Limb));
    }
    return number;
}

Bytes writeNumber(const Number& number) {
    Bytes bytes;
    for (size_t i = sizeof number; i--;) bytes += char(number[i / sizeof(Limb)] >> 8 * (i % sizeof(Limb)));
    // Zero comes out as an empty string.
    return Bytes(withoutLeadingZeros(bytes));
}

// The sum of one column of a product: three limbs wide.
struct Column {
    // Two limbs can overflow when many products are added, and high counts those overflows.
    void add(Limb a, Limb b) { high += __builtin_add_overflow(low, Wide(a) * b, &low); }
    Limb takeLowest() {
        const Limb lowest = Limb(low);
        // Moves the column up by one limb, so what remains is the carry into the next column.
        low = low >> kLimbBits | Wide(high) << kLimbBits;
        high = 0;
        return lowest;
    }
    Wide low = 0;
    Limb high = 0;
};

// Residues in Montgomery's form: x stands as x * R, where R is the first whole limb beyond the modulus.
class Residues {
  public:
    explicit Residues(ByteView modulus)
        : size_((modulus.size() + sizeof(Limb) - 1) / sizeof(Limb)), modulus_(readNumber(modulus)) {
        Limb inverse = modulus_[0];  // right in 3 bits; each step doubles that
        // Five steps take 3 right bits to 6, 12, 24, 48 and then beyond the 64 needed. This holds
        // only for an odd modulus.
        for (int i = 0; i < 5; ++i) inverse *= 2 - modulus_[0] * inverse;
        negatedInverse_ = -inverse;

        const size_t topBit = std::bit_width(modulus_[size_ - 1]) - 1;
        // Starts from the modulus's highest bit, which is below an odd modulus above 1, and
        // doubles it up to R. That gives R modulo the modulus, the form of 1, without dividing.
        // The modulus must have no leading zero bytes, or its top limb could be zero.
        one_[size_ - 1] = Limb(1) << topBit;
        for (size_t bit = topBit; bit < kLimbBits; ++bit) one_ = add(one_, one_);
        r_ = one_;
        // Builds the square of R. Doubling size_ times gives the form of 2^size_, and six
        // squarings raise that to 2^(64 * size_), which is R itself.
        for (size_t i = 0; i < size_; ++i) r_ = add(r_, r_);
        for (size_t power = 1; power < kLimbBits; power *= 2) r_ = multiply(r_, r_);
    }

    const Number& one() const { return one_; }

    Number enter(ByteView bytes) const {
        const size_t digitSize = size_ * sizeof(Limb);
        Number value{};
        while (!bytes.empty()) {
            // The first piece takes the odd bytes so that all later ones are whole digits: 300
            // bytes under a 256-byte modulus split into 44 and 256.
            const size_t count = (bytes.size() - 1) % digitSize + 1;
            // Multiplying by r_ shifts the value up by one digit and also brings a plain piece
            // into Montgomery form.
            value = add(multiply(value, r_), multiply(readNumber(bytes.substr(0, count)), r_));
            bytes.remove_prefix(count);
        }
        return value;
    }

    // Multiplying by a plain 1 divides by R, which leaves the ordinary number.
    Bytes leave(const Number& value) const { return writeNumber(multiply(value, Number{1})); }

    // Gives a * b / R, column by column. The product must be below R times the modulus, so that a
    // single reduction suffices. The result is built apart, so a and b may be the same number.
    Number multiply(const Number& a, const Number& b) const {
        Number factors, result{};
        Column column;
        for (size_t i = 0; i < size_; ++i) {
            for (size_t j = 0; j < i; ++j)
                column.add(a[j], b[i - j]), column.add(factors[j], modulus_[i - j]);
            column.add(a[i], b[0]);
            // Chosen so that adding this multiple of the modulus makes the column's lowest limb
            // zero; the limb can then be dropped, which is the division by R.
            factors[i] = Limb(column.low) * negatedInverse_;
            column.add(factors[i], modulus_[0]);
            column.takeLowest();
        }
        for (size_t i = size_; i < 2 * size_; ++i) {
            for (size_t j = i - size_ + 1; j < size_; ++j) {
                column.add(a[j], b[i - j]), column.add(factors[j], modulus_[i - j]);
            }
            result[i - size_] = column.takeLowest();
        }
        reduce(result, Limb(column.low));
        return result;
    }

  private:
    // Both inputs must be below the modulus, so that the sum is below twice it.
    Number add(const Number& a, const Number& b) const {
        Number sum{};
        Wide carry = 0;
        for (size_t i = 0; i < size_; ++i, carry >>= kLimbBits) sum[i] = Limb(carry += Wide(a[i]) + b[i]);
        reduce(sum, Limb(carry));
        return sum;
    }

    // From below twice the modulus to below it, without a branch.
    void reduce(Number& value, Limb carry) const {
        Number lower;
        Limb borrow = 0;
        for (size_t i = 0; i < size_; ++i) {
            const Wide difference = Wide(value[i]) - modulus_[i] - borrow;
            lower[i] = Limb(difference);
            borrow = Limb(difference >> kLimbBits) & 1;
        }
        // Keeps the value only if subtracting borrowed and there was no carry. With a carry the
        // value exceeds the modulus in spite of the borrow.
        const Limb keep = -(borrow & ~carry);
        for (size_t i = 0; i < size_; ++i) value[i] = (value[i] & keep) | (lower[i] & ~keep);
    }

    size_t size_;
    Number modulus_, one_{}, r_{};
    Limb negatedInverse_;
};

using Powers = std::array<Number, 1 << kWindowBits>;

// Reads the whole table, so that the cache does not tell the index.
Number select(const Powers& powers, Limb index) {
    Number chosen{};
    for (Limb i = 0; i < powers.size(); ++i) {
        // Only equal numbers give 0, which wraps to all ones when 1 is subtracted, so its top bit
        // becomes a full mask. Other indexes differ by 1 to 15 and give an empty one.
        const Limb mask = -(((i ^ index) - 1) >> (kLimbBits - 1));
        for (size_t limb = 0; limb < kMaxLimbs; ++limb) chosen[limb] |= powers[i][limb] & mask;
    }
    return chosen;
}

}  // namespace

ByteView withoutLeadingZeros(ByteView number) {
    // For nothing but zeros the search returns its "not found" value, which the minimum turns into
    // the size, so the result is empty.
    return number.substr(std::min(number.find_first_not_of('\0'), number.size()));
}

Bytes powerModulo(ByteView base, ByteView exponent, ByteView modulus) {
    modulus = withoutLeadingZeros(modulus);
    assert(!modulus.empty() && modulus.size() <= sizeof(Number) && modulus.back() & 1);
    const Residues residues(modulus);
    Powers powers = {residues.one(), residues.enter(base)};
    for (size_t i = 2; i < powers.size(); ++i) powers[i] = residues.multiply(powers[i - 1], powers[1]);

    Number result = residues.one();
    for (const uint8_t byte : exponent) {
        // The high half comes first. For the exponent 0x2b the windows 2 and 11 give base^2, then
        // base^(2 * 16 + 11) = base^43.
        for (const int window : {byte >> kWindowBits, byte & 15}) {
            for (int i = 0; i < kWindowBits; ++i) result = residues.multiply(result, result);
            // Also done for a window of 0, where it multiplies by one, so that the number of steps
            // does not show the exponent's bits.
            result = residues.multiply(result, select(powers, window));
        }
    }
    return residues.leave(result);
}

}  // namespace peer
