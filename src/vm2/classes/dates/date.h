#pragma once

#include "vm2/classes/dates/date_time.h"
#include "vm2/core/object.h"

namespace ork2 {

class DateObject final : public ScriptObject {
  public:
    DateObject(VTable* vtable, ScriptObject* delegate) : ScriptObject(vtable, delegate, 0) {}

    static DateObject* make(const Toplevel& toplevel, DateTime value);

    String* format(OrkCore& core) const override;

    DateTime value;
};

// Its prototype is an invalid date. Called as a function it gives the present time as text.
class DateClass final : public ClassClosure {
  public:
    explicit DateClass(VTable* vtable);

    Atom call(int32_t argc, Atom* argv) override;
};

}  // namespace ork2
