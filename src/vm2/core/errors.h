// The errors of errors.def as an enumeration, and the values that fill their texts.
#pragma once

#include <cstdint>
#include <string_view>
#include <variant>

#include "memory/member.h"

namespace ork2 {

class MethodInfo;
class Multiname;
class OrkCore;
class String;
class Traits;

enum class ErrorId : int32_t {
#define ERROR(id, Name, text) k##Name = id,
#include "vm2/core/errors.def"
};

std::string_view errorText(ErrorId id);  // empty for a number that is not in the list

// What stands for a placeholder. A thrower passes the thing itself, and it becomes text when the message is
// made.
class ErrorArg {
  public:
    ErrorArg() = default;
    ErrorArg(String* s) : value_(s) {}  // null leaves the place empty
    ErrorArg(const char* utf8) : value_(std::string_view(utf8)) {}
    ErrorArg(std::string_view utf8) : value_(utf8) {}
    ErrorArg(int32_t i) : value_(double(i)) {}
    ErrorArg(uint32_t u) : value_(double(u)) {}
    ErrorArg(double d) : value_(d) {}
    ErrorArg(const Traits* type) : value_(type) {}  // null is "*"
    ErrorArg(const Multiname& name) : value_(&name) {}
    ErrorArg(MethodInfo* method) : value_(method) {}
    template <class T>
    ErrorArg(const Member<T>& field) : ErrorArg(field.get()) {}

    String* toString(OrkCore& core) const;  // never null

  private:
    std::variant<String*, std::string_view, double, const Traits*, const Multiname*, MethodInfo*> value_;
};

}  // namespace ork2
