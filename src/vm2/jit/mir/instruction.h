// A record of MIR: an operation (mir.def) on the results of earlier records.
//
// Two of its fields mean something else for each operation: `variant`, one byte that says how it differs from
// others of its kind, and `number`. They are written as they are and read through the readers, which know for
// which operations they are.
#pragma once

#include <array>
#include <bit>
#include <cassert>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "vm2/core/value.h"

namespace ork2 {
class Domain;
class MethodInfo;
class Shape;
class String;
class Traits;
enum class Op : uint8_t;
enum class Rep : uint8_t;
struct PropertySite;
}  // namespace ork2

namespace ork2::jit {

enum class Routine : uint8_t;  // routines.h; 0 is none

enum class MirOp : uint8_t {
#define MIR(Name, text, form) k##Name,
#include "vm2/jit/mir/mir.def"
    kCount
};

// What a record computes.
enum class Kind : uint8_t {
    kNone,
    kWord,    // int, uint, Boolean, atom or low pointer; in a register its upper half is zero
    kLong,    // a signed 64-bit integer, or any address
    kValue,   // a Value
    kDouble,  // any bits, so not yet fit for a Value
};

// What else it does. That decides whether an equal record may stand for it and whether it may be left out.
enum class Effect : uint8_t {
    kPure,   // reused, dropped when unused
    kRead,   // likewise, but reused only while no memory has changed
    kCheck,  // may throw, the first time or never: reused, not dropped
    kOnce,   // likewise, and that first time it may run scripts
    kThrow,  // may throw each time
    kWrite,  // changes memory, or where the code goes on
    kCall,   // may do anything
};

constexpr bool mayThrow(Effect effect) {
    return effect == Effect::kCheck || effect == Effect::kOnce || effect == Effect::kThrow ||
           effect == Effect::kCall;
}
constexpr bool isReused(Effect effect) {
    return effect == Effect::kPure || effect == Effect::kRead || effect == Effect::kCheck ||
           effect == Effect::kOnce;
}
constexpr bool isDroppedUnused(Effect effect) {
    return effect == Effect::kPure || effect == Effect::kRead;
}

// The index of a record; 0 is none.
using Ref = uint32_t;
using LabelId = uint32_t;

constexpr bool isBranch(MirOp op) {
    return op >= MirOp::kJump && op <= MirOp::kJumpNle;
}

constexpr bool isConstant(MirOp op) {
    return op == MirOp::kImm || op == MirOp::kArea;
}

// The parts of the machine frame that records address.
enum class FrameArea : uint8_t {
    kCallStackNode,
    kNodesInside,  // one for each method around which another is put
    kLastNodeInside = kNodesInside + 2,
    kArguments,       // of the call about to be made
    kScopes,          // the scope stack as Values, for the routines that search or capture it
    kExtraArguments,  // of a method that is taken in
    kCount
};

constexpr bool isNode(FrameArea area) {
    return area <= FrameArea::kLastNodeInside;
}
constexpr FrameArea nodeInside(FrameArea node) {  // the next one
    return static_cast<FrameArea>(static_cast<int>(node) + 1);
}
static_assert(nodeInside(FrameArea::kCallStackNode) == FrameArea::kNodesInside);

enum class Incoming : uint8_t { kEnv, kArgumentCount, kArguments };

// How the `holder` of an element keeps it.
enum class Storage : uint8_t {
    kInts,  // in a Vector of numbers, as the next two
    kUints,
    kDoubles,
    kAtoms,  // in any other Vector
    kBytes,
    kArray,        // as Values, in an Array by its static type
    kLikelyArray,  // likewise, in the Array that the Value a mostly is
    kRest,         // as one of `restCount` Values in a row, which is no object
    kTable,        // in the Hashtable of a plain object
    kNamed         // in a plain object, whose Shape has the key, a text
};

// Where code looks for a named property: as the site tells while it runs, or where the site has always found
// it before. Those types outlive the code.
enum class NamedWay : uint8_t {
    kAsSiteTells,
    kSlots,  // of several types
    kTextLength,
    kPlaces,  // of Shapes. The `holder` is any object, or a Shape
    kSlot,    // from here on the `holder` is of the type that the site has met, or has met last
    kPair,
    kArrayLength,
    kClosure
};

constexpr bool isOfOneType(NamedWay way) {
    return way == NamedWay::kSlot || way == NamedWay::kPair || way == NamedWay::kArrayLength ||
           way == NamedWay::kClosure;
}

// How a "jmp" differs.
enum class JumpWay : uint8_t {
    kPlain,
    kIntoLoop,    // from behind, which is no turn of it
    kOverDetour,  // to its `done`; the block of its `call` comes next
    kFromDetour,  // there too, with what stands for the detour's result
};

// What a "rec" tells of a method: that it begins or ends, or both for one that another has taken in.
enum class CallEvent : uint8_t { kEntry, kExit, kWhole };

// By what a maker finds its last object (Mir::lastMadeBy).
enum class LastMadeId : uint8_t { kNone };

// One of the choices above, or yes or no.
class Variant {
  public:
    constexpr Variant() = default;
    template <class T>
    requires std::is_enum_v<T> || std::same_as<T, bool>
    constexpr Variant(T choice) : byte_(static_cast<uint8_t>(choice)) {}

    template <class T>
    constexpr T as() const {
        return static_cast<T>(byte_);
    }
    bool operator==(const Variant&) const = default;

  private:
    uint8_t byte_ = 0;
};

struct MirInstruction {
    static constexpr int kMaxInputs = 4;
    static constexpr size_t kToplevel = 2, kRestCount = 2, kHolder = 3;  // where inputs of that name stand

    MirOp op = MirOp::kBlock;
    Kind kind = Kind::kNone;
    Effect effect = Effect::kPure;
    Variant variant = {};
    Routine routine{};
    bool likelyDouble = false;  // of a Value: which test to put first
    std::array<Ref, kMaxInputs> in = {};
    int64_t number = 0;

    bool operator==(const MirInstruction&) const = default;

    // --- What `variant` says

    bool isSeldom() const { return variantAs<bool, MirOp::kBlock>(); }
    JumpWay jumpWay() const { return variantAs<JumpWay, MirOp::kJump>(); }
    bool givesBack() const { return variantAs<bool, MirOp::kUse>(); }
    bool leadsToScope() const { return variantAs<bool, MirOp::kLoad>(); }
    Rep rep() const { return variantAs<Rep, MirOp::kBox>(); }
    bool isOfSlot() const { return variantAs<bool, MirOp::kAtomToValue>(); }
    bool takesAtom() const { return variantAs<bool, MirOp::kObjectOf>(); }
    bool givesNumber() const { return variantAs<bool, MirOp::kAnyAdd>(); }
    MirOp choice() const { return variantAs<MirOp, MirOp::kAnyChoose>(); }
    MirOp outcome() const { return variantAs<MirOp, MirOp::kAnyCompare>(); }
    Storage storage() const { return variantAs<Storage, MirOp::kGetElement, MirOp::kSetElement>(); }
    NamedWay namedWay() const { return variantAs<NamedWay, MirOp::kGetNamed, MirOp::kSetNamed>(); }
    LastMadeId lastMade() const {
        return variantAs<LastMadeId, MirOp::kNewObject, MirOp::kNewPlain, MirOp::kNewArray,
                         MirOp::kNewActivation, MirOp::kNewFunction>();
    }
    bool replacesLast() const { return variantAs<bool, MirOp::kStartPlace>(); }
    Op memoryOp() const { return variantAs<Op, MirOp::kMemoryLoad, MirOp::kMemoryStore>(); }
    CallEvent callEvent() const { return variantAs<CallEvent, MirOp::kRecordCall>(); }

    // --- Inputs that some operations have, in some of their ways

    // What has the element or property: an object, or with Storage::kRest the address of the first Value.
    // That is a by its type, or else stands beside it, and is 0 while a is nothing of that kind.
    Ref holder() const {
        assert(guessesHolder() || op == MirOp::kGetElement || op == MirOp::kSetElement);
        return guessesHolder() ? in[kHolder] : in[0];
    }
    bool guessesHolder() const {  // does it stand beside a?
        assert(op == MirOp::kGetElement || op == MirOp::kSetElement || op == MirOp::kGetNamed ||
               op == MirOp::kSetNamed || op == MirOp::kArrayPush || op == MirOp::kArrayPop ||
               op == MirOp::kArrayShift);
        return in[kHolder];
    }
    Ref restCount() const {
        assert(storage() == Storage::kRest);
        return in[kRestCount];
    }
    // As whose code the record looks at prototypes or takes a method; 0 where it does neither.
    Ref toplevel() const {
        assert(op == MirOp::kInherits || namedWay() == NamedWay::kPlaces || namedWay() == NamedWay::kClosure);
        return in[kToplevel];
    }

    // --- What `number` is

    LabelId label() const {
        assert(op == MirOp::kBlock || isBranch(op));
        return static_cast<LabelId>(number);
    }
    uint32_t variable() const { return numberAs<uint32_t, MirOp::kUse, MirOp::kDef>(); }
    FrameArea area() const { return numberAs<FrameArea, MirOp::kArea, MirOp::kWithin>(); }
    Incoming incoming() const { return numberAs<Incoming, MirOp::kArg>(); }
    uint32_t count() const {
        return numberAs<uint32_t, MirOp::kCall, MirOp::kCallMethod, MirOp::kNewArray, MirOp::kNewFunction>();
    }
    uint32_t element() const { return numberAs<uint32_t, MirOp::kStartElement>(); }
    int32_t displacement() const {
        return numberAs<int32_t, MirOp::kLoad, MirOp::kStore, MirOp::kIncrease, MirOp::kOptionalArg,
                        MirOp::kStartPlace>();
    }

    // A constant, by its kind; a word may be an address, too.
    uint32_t word() const { return numberAs<uint32_t, MirOp::kImm>(); }
    int64_t integer() const { return numberAs<int64_t, MirOp::kImm>(); }
    double real() const { return std::bit_cast<double>(numberAs<int64_t, MirOp::kImm>()); }
    Value value() const { return Value::fromBits(numberAs<uint64_t, MirOp::kImm>()); }

    uint32_t otherwise() const { return numberAs<uint32_t, MirOp::kObjectIn>(); }  // for what is no object

    String* const* letters() const {
        return reinterpret_cast<String* const*>(numberAs<intptr_t, MirOp::kCharAt>());
    }
    PropertySite* site() const {
        return pointer<PropertySite, MirOp::kGetNamed, MirOp::kSetNamed, MirOp::kGetElement,
                       MirOp::kSetElement, MirOp::kTextUnit>();
    }
    Traits* type() const {
        return pointer<Traits, MirOp::kNewObject, MirOp::kCast, MirOp::kInstanceOf, MirOp::kObjectOf>();
    }
    const Domain* domain() const { return pointer<Domain, MirOp::kMemoryLoad, MirOp::kMemoryStore>(); }
    const Shape* shape() const { return pointer<Shape, MirOp::kNewPlain>(); }
    MethodInfo* method() const { return pointer<MethodInfo, MirOp::kRecordCall>(); }

  private:
    template <class T, MirOp... kOps>
    T variantAs() const {
        assert(((op == kOps) || ...));
        return variant.as<T>();
    }
    template <class T, MirOp... kOps>
    T numberAs() const {
        assert(((op == kOps) || ...));
        return static_cast<T>(number);
    }
    template <class T, MirOp... kOps>
    T* pointer() const {
        return fromWord<T>(numberAs<uint32_t, kOps...>());
    }
};

}  // namespace ork2::jit
