/*
 * Runs a glyph's charstring: numbers go on a stack, and operators turn them into relative steps
 * for the OutlineBuilder. execute reads the bytes and calls itself through call for subroutines,
 * while perform takes the operands of one drawing or hint operator. Stack, stem count, width and
 * operator count are shared by all levels, so a subroutine continues its caller's work. An error
 * is recorded through table_ and stops every level; failed reads give 0 meanwhile, so most methods
 * need no exit of their own.
 */
#include "fonts/cff/type2_interpreter.h"

#include <utility>

namespace fonts::cff {
namespace {

// clang-format off
enum Operator : uint32_t {
    // Names without a number continue from the one before, so their order matters: kHHCurveTo is
    // 27. There is no 28, because that byte begins an integer.
    kHStem = 1, kVStem = 3, kVMoveTo, kRLineTo, kHLineTo, kVLineTo, kRRCurveTo, kCallSubr = 10, kReturn,
    kEndChar = 14, kHStemHm = 18, kHintMask, kCntrMask, kRMoveTo, kHMoveTo, kVStemHm, kRCurveLine, kRLineCurve,
    kVVCurveTo, kHHCurveTo, kCallGSubr = 29, kVHCurveTo, kHVCurveTo, kFixedNumber = 255,
    kHFlex = escaped(34), kFlex, kHFlex1, kFlex1,
};
// clang-format on

constexpr int kMaxDepth = 10, kMaxOperators = 1 << 16;

class Type2Interpreter {
  public:
    Type2Interpreter(FontError& error, const CffFont& font, const CffPrivate& values, OutlineBuilder& outline)
        : table_(font.table, error), font_(font), values_(values), outline_(outline) {}

    Fix16 run(Glyph glyph) {
        code_ = font_.charStrings.entry(table_, glyph);
        execute(0);
        // A charstring may run out without kEndChar; the last contour still has to be closed.
        if (!ended_) endChar();
        return width_.value_or(values_.defaultWidthX);
    }

  private:
    bool check(bool condition) const {
        if (!condition) table_.fail(FontError::kMalformed);
        return condition;
    }

    uint32_t next() {
        if (!check(!code_.empty())) return 0;
        const uint8_t byte = code_[0];
        code_ = code_.subspan(1);
        return byte;
    }

    // Operators take their operands from the bottom of the stack.
    size_t left() const { return count_ - taken_; }
    Fix16 take() { return check(left() > 0) ? stack_[taken_++] : 0; }
    // Braces fix the order of evaluation, so x is taken before y.
    Vector takeVector() { return {take(), take()}; }
    Vector takeAlong(bool horizontal) { return horizontal ? Vector{take(), 0} : Vector{0, take()}; }

    void push(Fix16 value) {
        if (check(count_ < kMaxOperands)) stack_[count_++] = value;
    }

    void execute(int depth) {
        while (!code_.empty() && !ended_ && !table_.failed()) {
            const uint32_t first = next();
            if (const auto integer = readSharedInteger(first, [&] { return next(); })) {
                // These integers lie between -32768 and 32767, so the product fits in 32 bits.
                push(*integer * kOne);
            } else if (first == kFixedNumber) {
                uint32_t value = 0;
                for (int i = 0; i < 4; ++i) value = value << 8 | next();
                // The four bytes are already 16.16 and are not scaled.
                push(Fix16(value));
            } else if (!check(++operators_ <= kMaxOperators) || first == kReturn) {
                // The glyph's own code has nothing to return to. Too many operators end up here as
                // well, after the check above has recorded the error.
                check(depth > 0);
                return;
            } else if (first == kCallSubr || first == kCallGSubr) {
                // The stack is not cleared around a call, so operands may be pushed on one side of
                // it and used on the other.
                call(first == kCallSubr ? values_.subroutines : font_.globalSubroutines, depth + 1);
            } else {
                perform(first == kEscape ? escaped(next()) : first);
                // Operands that an operator leaves over are dropped and never reach the next one.
                count_ = taken_ = 0;
            }
        }
    }

    void call(const CffIndex& subroutines, int depth) {
        // The number of the subroutine is on top of the stack, unlike the operands of other
        // operators, and must be whole.
        if (!check(depth <= kMaxDepth && count_ > 0 && stack_[count_ - 1] % kOne == 0)) return;
        // Numbers are stored less a bias so that the short forms reach more of them: with 200
        // subroutines, -107 means entry 0.
        const int32_t bias = subroutines.count() < 1240 ? 107 : subroutines.count() < 33900 ? 1131 : 32768;
        // What is left of the caller's code is kept here and put back after the run, whether the
        // subroutine ended with kReturn or ran out of bytes.
        const FontBytes caller =
            std::exchange(code_, subroutines.entry(table_, stack_[--count_] / kOne + bias));
        execute(depth);
        code_ = caller;
    }

    // Unknown operators, the arithmetic ones among them, only lose their operands.
    void perform(uint32_t op) {
        switch (op) {
            case kHStem:
            case kHStemHm:
                return addStems(true);
            case kVStem:
            case kVStemHm:
                return addStems(false);
            case kHintMask:
            case kCntrMask:
                return readMask(op == kHintMask);
            case kRMoveTo:
            case kHMoveTo:
            case kVMoveTo:
                return move(op);
            case kRLineTo:
                return linesUntil(0);
            case kHLineTo:
            case kVLineTo:
                for (bool horizontal = op == kHLineTo; left(); horizontal = !horizontal)
                    line(takeAlong(horizontal));
                return;
            case kRRCurveTo:
                return curves();
            case kRCurveLine:
                curves();
                return line(takeVector());
            case kRLineCurve:
                // The last six operands belong to the curve.
                linesUntil(6);
                return curves();
            case kVVCurveTo:
            case kHHCurveTo:
                return parallelCurves(op == kHHCurveTo);
            case kVHCurveTo:
            case kHVCurveTo:
                return turningCurves(op == kHVCurveTo);
            case kFlex:
                curve({takeVector(), takeVector(), takeVector()});
                return curve({takeVector(), takeVector(), takeVector()});
            case kHFlex:
            case kHFlex1:
                return horizontalFlex(op == kHFlex1);
            case kFlex1:
                return flex1();
            case kEndChar:
                return endChar();
        }
    }

    // The first operator that can tell has the width before its own operands, or the glyph has the default.
    void takeWidth(bool hasSpareOperand) {
        // The spare operand is taken even when the width is already known, or it would be read as
        // the first coordinate.
        const Fix16 width = hasSpareOperand ? values_.nominalWidthX + take() : values_.defaultWidthX;
        if (!width_) width_ = width;
    }

    void addStems(bool horizontal) {
        // Stems come as pairs, so an odd count means that a width stands in front.
        takeWidth(left() % 2);
        for (Fix16 edge = 0; left(); ++stemCount_) {
            // Each edge is relative to the one before: 10, 20, 30, 40 give stems from 10 to 30 and
            // from 60 to 100.
            const Fix16 bottom = edge + take();
            edge = bottom + take();
            // Vertical stems are not passed on but still counted, because they have bits in the
            // masks.
            if (horizontal && check(stemCount_ < kMaxStems)) outline_.addHorizontalStem({bottom, edge});
        }
    }

    void readMask(bool isHintMask) {
        // Operands left before a mask are vertical stems whose own operator was omitted. They must
        // be counted first, as the count sets the length of the mask.
        if (left()) addStems(false);
        // Guards the index into the bitset below; vertical stems are not limited anywhere else.
        if (!check(stemCount_ <= kMaxStems)) return;
        HintMask mask;
        for (uint32_t i = 0, byte = 0; i < stemCount_; ++i) {
            if (i % 8 == 0) byte = next();
            // The highest bit comes first: stem 10 is bit 0x20 of the second byte.
            mask[i] = byte << i % 8 & 0x80;
        }
        // The bytes of the other kind of mask are read too, or they would be run as operators.
        if (isHintMask) outline_.setMask(mask);
    }

    void move(uint32_t op) {
        const size_t needed = op == kRMoveTo ? 2 : 1;
        takeWidth(left() > needed);
        // Any surplus beyond the width is skipped, so the move uses the operands nearest to the
        // operator.
        if (left() > needed) taken_ = count_ - needed;
        outline_.moveTo(outline_.current() + (op == kRMoveTo ? takeVector() : takeAlong(op == kHMoveTo)));
    }

    // With four more operands it would build an accented letter of two others, which needs the charset.
    void endChar() {
        check(left() <= 1);
        takeWidth(left() == 1);
        outline_.closePath();
        // Ends the loops of all callers too, since kEndChar may stand in a subroutine.
        ended_ = true;
    }

    void line(Vector step) { outline_.lineTo(outline_.current() + step); }

    // In braces, so that the operands are taken in order.
    void curve(const Vector (&steps)[3]) {
        const Vector first = outline_.current() + steps[0], second = first + steps[1];
        outline_.curveTo(first, second, second + steps[2]);
    }

    void linesUntil(size_t kept) {
        while (left() > kept) line(takeVector());
    }

    void curves() {
        while (left() >= 6) curve({takeVector(), takeVector(), takeVector()});
    }

    void parallelCurves(bool horizontal) {
        while (left() >= 4) {
            // Only the first curve can find an odd count, since each one then takes four. The
            // extra operand shifts its first control point sideways.
            const Vector aside = left() % 2 ? takeAlong(!horizontal) : Vector();
            curve({aside + takeAlong(horizontal), takeVector(), takeAlong(horizontal)});
        }
    }

    void turningCurves(bool horizontal) {
        for (; left() >= 4; horizontal = !horizontal) {
            Vector steps[] = {takeAlong(horizontal), takeVector(), takeAlong(!horizontal)};
            // The final curve may have one operand more, which frees its end from the axis: with
            // five operands it ends on both coordinates.
            if (left() == 1) steps[2] = steps[2] + takeAlong(horizontal);
            curve(steps);
        }
    }

    // Two curves that end at the height where they began. `sloped`: their outer ends need not be level.
    void horizontalFlex(bool sloped) {
        const Fix16 startY = outline_.current().y;
        curve({sloped ? takeVector() : takeAlong(true), takeVector(), takeAlong(true)});
        // Measured after the first curve has moved the current point. The next step is level, so
        // the distance still holds for the steps after it.
        const Fix16 back = startY - outline_.current().y;
        const Vector first = takeAlong(true), second = sloped ? takeVector() : Vector{take(), back};
        curve({first, second, {take(), back - second.y}});
    }

    void flex1() {
        const Vector start = outline_.current();
        curve({takeVector(), takeVector(), takeVector()});
        const Vector first = takeVector(), second = takeVector(),
                     reached = outline_.current() + first + second;
        // The single last operand runs along the axis with the larger distance, and the other
        // coordinate returns to the start. From (0, 0) with (90, 5) reached, it is an x step and y
        // goes back by 5.
        const Vector back = {start.x - reached.x, start.y - reached.y};
        curve({first, second,
               magnitude(back.x) > magnitude(back.y) ? Vector{take(), back.y} : Vector{back.x, take()}});
    }

    const FontDataStream table_;
    const CffFont& font_;
    const CffPrivate& values_;
    OutlineBuilder& outline_;
    FontBytes code_;
    Fix16 stack_[kMaxOperands];
    // Operands wait between taken_ and count_; slots from count_ upward hold nothing valid.
    size_t count_ = 0, taken_ = 0, stemCount_ = 0;
    // The depth alone does not bound the work: ten levels that each call the next twice would run
    // the deepest 1024 times.
    int operators_ = 0;
    std::optional<Fix16> width_;
    bool ended_ = false;
};

}  // namespace

Fix16 runCharstring(FontError& error, const CffFont& font, const CffPrivate& values, Glyph glyph,
                    OutlineBuilder& outline) {
    // A new interpreter for each glyph makes the stack, stems, width and limits start afresh.
    return Type2Interpreter(error, font, values, outline).run(glyph);
}

}  // namespace fonts::cff
