#pragma once

#include <cstddef>

class GC;

// Base of plain objects that hold collected references: everything their memory points to stays alive while
// they do. No barrier is needed for their fields. An object made with `new` is registered whole, derived
// parts included; the long form serves embedded objects and arrays. One that lives in a stack frame which a
// script error may cross belongs into an UnwindScope.
class GCRootRegion {
  public:
    explicit GCRootRegion(GC* gc);
    GCRootRegion(GC* gc, const void* start, size_t length);
    virtual ~GCRootRegion();
    GCRootRegion(const GCRootRegion&) = delete;
    GCRootRegion& operator=(const GCRootRegion&) = delete;

    void setRange(const void* start, const void* end);
    void clear();  // unregisters early

    static void* operator new(size_t size);  // zeroed
    static void operator delete(void* p);

  private:
    friend class GC;
    friend struct GCStress;

    void enlist(GC* gc);

    const char* first_ = nullptr;
    const char* last_ = nullptr;
    GC* owner_ = nullptr;  // null when not registered
    GCRootRegion* previous_ = nullptr;
    GCRootRegion* next_ = nullptr;
};
