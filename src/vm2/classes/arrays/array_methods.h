#pragma once

#include <cstdint>
#include <iterator>
#include <span>

#include "vm2/classes/arrays/array.h"
#include "vm2/exec/late/calls.h"

// The methods of Array. They work on any object that has a length and elements, and take short cuts through
// an Array's dense part; Vector shares those that make no Array. `toplevel` is the caller's, whose Arrays and
// errors they make. Arguments do not lie in the object's own elements.

namespace ork2::array_methods {

using Arguments = std::span<const Atom>;

// --- Changing and copying (array_methods.cpp)

uint32_t push(ScriptObject* object, Arguments values);
uint32_t unshift(ScriptObject* object, Arguments values);
Atom pop(ScriptObject* object);
Atom shift(ScriptObject* object);
void reverse(ScriptObject* object);
ArrayObject* concat(const Toplevel& toplevel, Atom first, Arguments others);
ArrayObject* slice(const Toplevel& toplevel, ScriptObject* object, double start, double end);
ArrayObject* splice(const Toplevel& toplevel, ScriptObject* object, Arguments arguments);  // null without any

// A position that counts from the end when it is negative, limited to 0 and `length`.
uint32_t clampIndex(double index, uint32_t length);

// The arguments of splice, of which there is at least one. Converting them may run scripts, so the length is
// asked for afterwards.
class SpliceRequest {
  public:
    SpliceRequest(OrkCore& core, Arguments arguments);

    uint32_t start(uint32_t length) const { return clampIndex(start_, length); }
    uint32_t deleteCount(uint32_t length) const;

    const Arguments inserted;

  private:
    double start_, deleteCount_;
};

// --- Reading (array_reading.cpp)

int32_t indexOf(ScriptObject* object, Atom wanted, int32_t from);
int32_t lastIndexOf(ScriptObject* object, Atom wanted, int32_t from);
String* join(ScriptObject* object, Atom separator);  // undefined: a comma
String* toLocaleString(ScriptObject* object);

// A function that is called as callback(element, index, object), for as many elements as there were at first.
// Only `true` itself counts as true. A null function is never called. What a function runs, and whom it gets
// without a receiver, is found out once for all calls.
class Callback {
  public:
    Callback(ScriptObject* function, Atom receiver);

    Value operator()(Value element, uint32_t index, ScriptObject* object) const {
        Value args[] = {receiver_, element, Value::integer(index), Value::of(object)};
        constexpr int32_t kCount = std::size(args) - 1;
        return callee_ ? late::callChecked(callee_, kCount, args) : late::callBack(*function_, kCount, args);
    }
    bool accepts(Value element, uint32_t index, ScriptObject* object) const {
        return (*this)(element, index, object) == Value::boolean(true);
    }

    bool isNull() const { return !function_; }
    // False when there is nothing to call. A method has its own receiver, and is refused another.
    bool isUsable() const;

  private:
    ScriptObject* const function_;
    MethodEnv* const callee_;  // null for what is no plain function
    const Value receiver_;
};

bool every(ScriptObject* object, const Callback& callback);
bool some(ScriptObject* object, const Callback& callback);
void forEach(ScriptObject* object, const Callback& callback);
ArrayObject* filter(const Toplevel& toplevel, ScriptObject* object, const Callback& callback);
ArrayObject* map(const Toplevel& toplevel, ScriptObject* object, const Callback& callback);

// --- Sorting (array_sorting.cpp). The result is the object, an Array of indexes, or 0 for a duplicate.

Atom sort(const Toplevel& toplevel, ScriptObject* object, Arguments arguments);
Atom sortOn(const Toplevel& toplevel, ScriptObject* object, Atom names, Atom options);

}  // namespace ork2::array_methods
