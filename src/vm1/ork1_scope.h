#pragma once

#include <cstdint>

#include "memory/member.h"
#include "vm1/ork1_atom.h"

// A link of the chain of objects in which the first script machine looks up variables, innermost first.
class Ork1ScopeNode : public GCRefCounted {
  public:
    ~Ork1ScopeNode() override;

    Member<GCFinalizable> handle;  // the clip handle of the object
    Member<Ork1ScopeNode> next;
    const uint8_t* rangeStart = nullptr;  // of a With or catch block's code; null for frames and functions
    const uint8_t* rangeEnd = nullptr;
};

// The texts that code names by their number; `count` atoms follow the record.
struct Ork1ConstantPool {
    uint32_t count = 0;
    Ork1Atom* atoms() { return reinterpret_cast<Ork1Atom*>(this + 1); }
};
