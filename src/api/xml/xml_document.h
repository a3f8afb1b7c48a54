#pragma once

#include "api/integration/toplevel.h"

namespace ork2 {

// Where an XMLDocument stands in the text that it parses.
class XMLParserObject final : public ScriptObject {
  public:
    XMLParserObject(VTable* vtable, ScriptObject* prototype) : ScriptObject(vtable, prototype) {}

    Member<String> text;
    size_t position = 0;
    bool ignoreWhite = false;
};

}  // namespace ork2
