// How values and the names in code become names of XML nodes (ECMA-357, 10.5 and 10.6).
#pragma once

#include <optional>

#include "vm2/core/names.h"
#include "vm2/core/string.h"

namespace ork2 {

class Toplevel;

// A Multiname as a field of a collected object.
class StoredName {
  public:
    void set(const Multiname& name);
    Multiname get() const;
    bool is(const Multiname& name) const;

  private:
    Member<String> name_;
    Member<Namespace> namespace_;
    Member<NamespaceSet> set_;
    uint32_t flags_ = 0;
};

// Both raise TypeError 1010 for what cannot be a name.
Multiname toXMLName(const Toplevel& toplevel, Atom value);
Multiname toAttributeName(const Toplevel& toplevel, Atom value);

// A name without a qualifier also looks in the default XML namespace; "*" and a leading "@" get their
// meaning.
Multiname toXMLMultiname(const Toplevel& toplevel, const Multiname& name);

// Of a name like "3".
std::optional<uint32_t> indexIn(const Multiname& name);

}  // namespace ork2
