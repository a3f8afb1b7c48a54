#pragma once

#include <map>

#include "odc/writer.h"

namespace odc {

enum class Op : uint8_t {
#define ACTION(code, name, operands) name = code,
#include "vm1/interp/actions.def"
};

struct Action {
    Op op;
    std::string_view name;
    const char* operands;  // their form, see vm1/interp/actions.def
};

const Action* findAction(std::string_view name);  // null when there is none

// A value as Push stores it: a type byte, then the value.
enum PushType {
    kString,
    kFloat,
    kNull,
    kUndefined,
    kRegister,
    kBoolean,
    kDouble,
    kInteger,
    kConstant8,
    kConstant16
};
Writer typedNumber(double value);
Writer typedByte(PushType type, uint32_t byte);
Writer typedLiteral(std::string_view word);  // true, false, null, undefined

// Writes the records of one action list. Jumps and lengths are filled in when their end is known; one that is
// too long is an Error in `line`, which the caller keeps at the line being compiled.
class ActionWriter {
  public:
    int line = 0;
    [[noreturn]] void fail(const std::string& text) const { throw Error(line, text); }

    void emit(Op op);
    void record(Op op, const Bytes& operands);
    void raw(const Bytes& bytes);

    void push(const Writer& typedValue);
    void pushNumber(double value) { push(typedNumber(value)); }
    void pushRegister(int number) { push(typedByte(kRegister, uint32_t(number))); }
    void pushNull() { push(typedLiteral("null")); }
    void pushUndefined() { push(typedLiteral("undefined")); }
    void pushString(const std::string& s);
    void storeRegister(int number) { record(Op::StoreRegister, {uint8_t(number)}); }

    size_t here();  // a place that jumps may lead to
    // A jump to a place that comes later; land() puts it here.
    size_t jump(Op op);
    void land(size_t jump) { setOffset(jump, here()); }
    void land(const std::vector<size_t>& jumps);
    void jumpBack(Op op, size_t to) { setOffset(jump(op), to); }

    // Writes the length of the code since `start` to `at`, in the record that owns the code.
    void setLength(size_t at, size_t start, const char* owner);

    // The list with its constant pool in front and its final 0.
    Bytes finish();

  private:
    void setOffset(size_t jump, size_t to);

    Writer code_;
    size_t lastPush_ = 0;            // place of the length of a Push that can take more values; 0: none
    std::vector<std::string> pool_;  // in order of first use
    std::map<std::string, size_t> poolIndex_;
    size_t poolBytes_ = 2;  // of the pool's record: the count, then the texts
};

}  // namespace odc
