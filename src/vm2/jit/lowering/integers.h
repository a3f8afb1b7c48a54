// Integers stay integers.
//
// The language computes with doubles, also where all operands are ints. While no result passes 2^53 those
// doubles are exact, so integer instructions give the same; they are used wherever such a double ends as an
// int, an index, a Value or one side of a comparison. The records for the doubles are then dead.
#pragma once

#include <array>
#include <optional>

#include "vm2/jit/mir/builder.h"

namespace ork2::jit {

class Integers {
  public:
    // A double that sums, products and remainders make of whole numbers.
    struct Whole {
        double bound;  // of its magnitude
        int products = 0;
        bool isExact = true;  // no double on the way was rounded
        bool mayBeNegativeZero = false;
        // Letters' codes and remainders within, which make it a NaN behind the text's end or for a divisor of
        // 0.
        std::array<Ref, 2> doubtful = {};

        bool isNumber() const { return !doubtful[0]; }
    };

    explicit Integers(MirBuilder& builder) : b_(builder) {}

    std::optional<Whole> wholeOf(Ref real) const;
    std::optional<Whole> wholeOrNaN(Ref real) const;
    bool isExactWhole(Ref real) const;
    bool isLongAsReal(Ref ref) const;  // such a Long fits a Value

    // Of a double that is whole: its low 32 bits as a word, or all as a Long.
    Ref from(Ref real, Kind kind);
    // `integer` is what from gives; where the double is a NaN it becomes `otherwise`.
    Ref unlessNaN(const Whole& whole, Ref integer, int64_t otherwise);
    // Of any double, as the language converts it. The verifier tells of products that are made for this.
    Ref toInt(Ref real, bool isProduct);
    Ref compare(MirOp outcome, Ref left, Ref right);

  private:
    double boundOfLong(Ref ref, int depth = 4) const;
    std::optional<Whole> describeTree(Ref real, int& budget) const;

    MirBuilder& b_;
};

}  // namespace ork2::jit
