#pragma once

#include <utility>
#include <vector>

#include "vm2/core/object.h"

namespace ork2 {

class NewObjectSampleObject final : public ScriptObject {
  public:
    NewObjectSampleObject(VTable* vtable, ScriptObject* prototype) : ScriptObject(vtable, prototype) {}

    Member<GCWeakRef> allocated;  // null when it had died before the sample was asked for
};

// A list that only "for each" reads: asking for a name ends it.
class ReadOnceList : public ScriptObject {
  public:
    ReadOnceList(VTable* vtable, ScriptObject* prototype) : ScriptObject(vtable, prototype) {}

    bool hasPlainProperties() const final { return false; }
    int32_t nextNameIndex(int32_t index, ForInSite) final { return position_ < size_ ? index + 1 : 0; }
    Atom nextName(int32_t) final {
        position_ = size_;
        return Atom::undefined();
    }

  protected:
    uint32_t position_ = 0, size_ = 0;
};

// The samples that there were when it was made.
class SampleListObject final : public ReadOnceList {
  public:
    using ReadOnceList::ReadOnceList;

    void setSize(uint32_t size) { size_ = size; }
    Atom nextValue(int32_t index) override;
};

// The members of a type, then those of its bases.
class MemberNameListObject final : public ReadOnceList {
  public:
    using ReadOnceList::ReadOnceList;

    void list(const Traits* type);
    Atom nextValue(int32_t index) override;

  private:
    Member<const Traits> type_;  // keeps the names alive
    std::vector<std::pair<String*, Namespace*>> names_;
};

}  // namespace ork2
