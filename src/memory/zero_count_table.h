#pragma once

#include <cstdint>

#include "memory/word.h"

class GC;
class GCRefCounted;

// The counted objects that no counted reference names, and some that have been stored since they came here.
// The former die at the next reap unless the stack or a root still points to them; the latter leave the table
// then. A list with holes; an object's count word knows its index.
class ZeroCountTable {
  public:
    static constexpr uint32_t kCapacity = (1 << 20) - 1;

    explicit ZeroCountTable(GC* gc);
    ~ZeroCountTable();
    ZeroCountTable(const ZeroCountTable&) = delete;
    ZeroCountTable& operator=(const ZeroCountTable&) = delete;

    // `born`: the object has just been made. Does nothing while the collector sweeps or when the table is
    // full: marking finds such objects later.
    inline void add(GCRefCounted* object, bool born = false);
    inline void remove(GCRefCounted* object);

    uint32_t size() const { return count_; }  // holes included

  private:
    friend struct GCLayout;
    friend class GC;

    static constexpr uint32_t kBornInReap = 1;  // in an entry: its object is as good as pinned

    void addSlowly(GCRefCounted* object, bool born);
    inline void put(GCRefCounted* object, uint32_t index);
    static inline void leave(GCRefCounted* object);
    void tidy();  // keeps only what has to be here, without holes

    uint32_t* entries_;  // addresses; 0 is a hole
    uint32_t count_ = 0;
    uint32_t openSize_ = kCapacity;  // 0 sends every add the slow way: in sweeps, reaps and stress modes
    uint32_t floor_ = 0;             // the table does not shrink below; a reap holds it still
    bool crowded_ = false;           // full, and closing holes did not help
    GC* gc_;
};
