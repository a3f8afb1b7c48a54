// Values in all their forms: converts between them, and computes with them. A record comes with its form, so
// that conversions are undone where they meet their opposite: a number that passes through an untyped place
// in one block is never boxed.
#pragma once

#include <optional>

#include "vm2/jit/lowering/integers.h"
#include "vm2/jit/lowering/records.h"
#include "vm2/jit/mir/numbers.h"

namespace ork2::jit {

constexpr Kind kindOf(Rep rep) {
    return rep == Rep::kAtom ? Kind::kValue : rep == Rep::kNumber ? Kind::kDouble : Kind::kWord;
}

class ValueCode : public RecordCode {
  protected:
    // A record and its form; Rep::kAtom stands for a Value.
    struct Typed {
        Ref ref;
        Rep rep;

        bool isNumeric() const { return rep == Rep::kInt || rep == Rep::kUint || rep == Rep::kNumber; }
    };

    using RecordCode::RecordCode;

    // --- What is known of a value

    bool isKnownNumber(Ref value) const;
    bool isNumber(Typed value) const { return value.isNumeric() || isKnownNumber(value.ref); }
    bool isLikelyDouble(Typed value) const;
    bool isKnownInstance(Ref pointer, const Traits* type) const;  // or null
    Ref isPlain(Ref value);

    // --- Conversions (conversions.cpp)

    Ref constantOf(Value value, Rep rep);
    Typed unwrap(Typed value);
    Ref box(Typed value);
    Ref boxed(Form form, Ref number);
    Ref toAtom(Typed value);
    Ref valueIn(Ref word, Rep rep);
    Ref toNumber(Typed value);
    Ref toInt(Typed value, bool isProduct = false);
    Ref toPointer(Ref value);
    Ref coerce(Typed value, Traits* type);
    std::optional<Ref> numberFor(Form form, Ref value);
    Ref objectIn(Ref value, uint32_t none = 0);
    Ref objectOf(Ref value, const Traits* type);
    Ref vtableOf(Ref object);

    // --- Arithmetic and comparisons (arithmetic.cpp)

    Ref arithmetic(MirOp op, Typed left, Typed right);
    Ref add(Typed left, Typed right);
    Typed choose(MirOp op, Typed a, Typed b);
    Ref compareValues(MirOp outcome, Routine routine, Typed left, Typed right);
    std::optional<Ref> isOfRep(Ref value, Rep rep);
    Ref toText(Typed value);
    Ref charCodeAt(Ref text, Typed place);

    Integers integers_{b_};

  private:
    // --- Conversions (conversions.cpp)

    bool isLetter(Typed value) const;
    bool isNewArray(Ref ref) const;
    void expectNumber(Typed value);
    Typed expectText(Typed value);
    Ref unbox(MirOp op, Routine routine, Typed value);
    Ref toBoolean(Typed value);

    // --- Arithmetic and comparisons (arithmetic.cpp)

    Ref anyArithmetic(MirOp op, Typed left, Typed right, bool givesNumber);
    bool staysWhole(MirOp op, Typed left, Typed right) const;
    bool addsAsNumber(Typed value) const;
};

}  // namespace ork2::jit
