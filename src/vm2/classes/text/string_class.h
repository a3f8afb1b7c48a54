#pragma once

#include "vm2/classes/numbers/number.h"

namespace ork2 {

class StringClass final : public PrimitiveClass {
  public:
    using PrimitiveClass::PrimitiveClass;

    Atom construct(int32_t argc, Atom* argv) override;
};

// A null String reads as "null".
String* orNullText(OrkCore& core, String* text);

// The part from `start` to before `end`, which lie inside the text. The shortest are the core's own strings.
String* textBetween(OrkCore& core, String* text, uint32_t start, uint32_t end);

}  // namespace ork2
