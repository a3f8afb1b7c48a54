#pragma once

#include "vm2/core/object.h"

namespace ork2 {

// The two ways to make a namespace from values of scripts (ECMA-357, 13.2.2). Neither result is interned.
Namespace* newNamespaceFromAtom(OrkCore& core, Atom value);
// Null for a prefix with the empty URI. A prefix that is no XML name becomes undefined.
Namespace* newNamespacePrefixUri(OrkCore& core, Atom prefix, Atom uri);

class NamespaceClass final : public ClassClosure {
  public:
    using ClassClosure::ClassClosure;

    Atom call(int32_t argc, Atom* argv) override;
    Atom construct(int32_t argc, Atom* argv) override;
};

}  // namespace ork2
