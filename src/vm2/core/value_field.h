#pragma once

#include "memory/member.h"
#include "vm2/core/atom.h"
#include "vm2/core/value.h"

namespace ork2 {

// A Value inside a collected block. It counts what it names, as an AtomField does.
class ValueField {
  public:
    Value get() const { return value_; }
    operator Value() const { return value_; }
    ValueField& operator=(Value value) {
        release();
        start(value);
        return *this;
    }
    // Over one that holds nothing counted.
    void start(Value value) {
        value_ = value;
        if (!isCounted(value)) return;
        payload<GCRefCounted>(value.word())->incrementRef();
        if (GC::marking()) [[unlikely]]
            GC::markStoredInto(&value_, payload(value.word()));
    }
    void release() const {
        if (isCounted(value_)) payload<GCRefCounted>(value_.word())->decrementRef();
    }

    static bool isCounted(Value value) {
        return value.isPlain() && value.atom().tag() < Atom::kUndefined && !value.atom().isNull();
    }

  private:
    Value value_;
};

}  // namespace ork2
