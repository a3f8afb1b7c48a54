#pragma once

#include <cstdint>

#include "memory/word.h"

class GC;
class GCRefCounted;

// The counted objects that no counted reference names. They die at the next reap unless the stack or a root
// still points to them. A list with holes; an object's count word knows its index.
class ZeroCountTable {
  public:
    static constexpr uint32_t kCapacity = (1 << 20) - 1;

    explicit ZeroCountTable(GC* gc);
    ~ZeroCountTable();
    ZeroCountTable(const ZeroCountTable&) = delete;
    ZeroCountTable& operator=(const ZeroCountTable&) = delete;

    // Does nothing while the collector sweeps or when the table is full: marking finds such objects later.
    inline void add(GCRefCounted* object);
    inline void remove(GCRefCounted* object);

    uint32_t size() const { return count_; }  // holes included

  private:
    friend class GC;

    void addSlowly(GCRefCounted* object);
    void closeHoles();

    uint32_t* entries_;
    uint32_t count_ = 0;
    uint32_t open_ = kCapacity;  // 0 sends every add the slow way: during sweeps, reaps and in stress modes
    GC* gc_;
};
