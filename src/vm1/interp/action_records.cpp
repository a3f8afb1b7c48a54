/*
 * Decodes the operand bytes of a Push into atoms, one value for each call of next(). A type byte
 * selects how the bytes behind it are read, and the result lies in constant, or in registerNumber
 * when kRegister is returned. The next call may overwrite both, so a value must be fetched before
 * going on.
 */
#include "vm1/interp/action_records.h"

#include <bit>

#include "vm1/ork1_machine.h"

// An index past the pool, or no pool at all, reads as undefined and does not end the Push.
Ork1Atom PushedValues::pooled(uint32_t index) const {
    return pool_ && index < pool_->count ? pool_->atoms()[index] : Ork1Atom::undefined();
}

PushedValues::Kind PushedValues::next() {
    enum Type {
        kText,
        kFloat,
        kNull,
        kUndefined,
        kInRegister,
        kBoolean,
        kDouble,
        kInteger,
        kPooled8,
        kPooled16
    };
    constexpr uint8_t kSizes[] = {1, 4, 0, 0, 1, 1, 8, 4, 1, 2};
    // The type is checked before it indexes the sizes. What remains includes the type byte itself,
    // so a double needs 9 bytes here, not 8.
    if (at_ == end_ || *at_ > kPooled16 || end_ - at_ <= kSizes[*at_]) return kEnd;
    switch (Type(take<uint8_t>())) {
        case kText: {
            // The text must have its zero within the operands. Without one, at_ stays at the first
            // character.
            const void* last = std::memchr(at_, 0, size_t(end_ - at_));
            if (!last) return kEndlessText;
            constant = machine_.text(reinterpret_cast<const char*>(at_), version_);
            at_ = static_cast<const uint8_t*>(last) + 1;
            break;
        }
        case kFloat:
            constant = machine_.number(take<float>());
            break;
        case kNull:
            constant = Ork1Atom::null();
            break;
        case kUndefined:
            constant = Ork1Atom::undefined();
            break;
        case kInRegister:
            registerNumber = take<uint8_t>();
            return kRegister;
        case kBoolean:
            constant = Ork1Atom::boolean(take<uint8_t>());
            break;
        case kDouble:  // the upper half comes first
            constant = machine_.number(std::bit_cast<double>(std::rotl(take<uint64_t>(), 32)));
            break;
        case kInteger:
            constant = machine_.integer(take<int32_t>());
            break;
        case kPooled8:
            constant = pooled(take<uint8_t>());
            break;
        case kPooled16:
            constant = pooled(take<uint16_t>());
            break;
    }
    return kConstant;
}
