#pragma once

#include <vector>

// Objects that point to the owner of this list, each with the address of its pointer. Whoever leaves the
// list, at the latest when the owner goes, finds that pointer null.
class BackPointerList {
  public:
    BackPointerList() = default;
    ~BackPointerList() { clear(); }
    BackPointerList(const BackPointerList&) = delete;
    BackPointerList& operator=(const BackPointerList&) = delete;

    template <class T>
    void addUnique(void* object, T** slot) {
        addUnique(object, reinterpret_cast<void**>(slot));
    }
    void addUnique(void* object, void** slot);
    void remove(void* object);
    void clear();

    bool isEmpty() const { return entries_.empty(); }
    template <class Visit>
    void forEach(Visit visit) const {  // newest first; visit(object) must not change the list
        for (auto entry = entries_.rbegin(); entry != entries_.rend(); ++entry) visit(entry->object);
    }

  private:
    struct Entry {
        void* object;
        void** slot;
    };
    std::vector<Entry> entries_;
};
