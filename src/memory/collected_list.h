#pragma once

#include <cassert>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "memory/member.h"
#include "memory/plain_heap.h"

// A growable list inside a collected object (or on the stack): its elements lie in a collected block. T is a
// field type that knows its barrier, such as Member<Thing> or an AtomMember, or plain data. Without a
// collector the elements lie in plain memory and must be plain data.
template <class T>
class CollectedList {
  public:
    explicit CollectedList(GC* gc = nullptr) : gc(gc) {}
    ~CollectedList() {
        clear();
        freeBlock(data);
    }
    CollectedList(const CollectedList&) = delete;
    CollectedList& operator=(const CollectedList&) = delete;

    uint32_t size() const { return count; }
    bool empty() const { return !count; }
    T& operator[](uint32_t i) { return data[i]; }
    const T& operator[](uint32_t i) const { return data[i]; }
    T* begin() { return data; }
    T* end() { return data + count; }

    // False when there is no memory; the list stays as it was.
    template <class Value>
    bool add(Value value) {  // by value: it may be an element of this list
        return insert(count, value);
    }

    template <class Value>
    bool insert(uint32_t index, Value value) {
        assert(index <= count);
        if (count == capacity && !reserve(capacity == 0   ? 128
                                          : capacity < 16 ? capacity * 2
                                                          : capacity + capacity / 2)) {
            return false;
        }
        // Elements keep their counts on the way; the gap must hold nothing when it is assigned.
        std::memmove(static_cast<void*>(data + index + 1), data + index, (count - index) * sizeof(T));
        ++count;
        std::memset(static_cast<void*>(data + index), 0, sizeof(T));
        data[index] = value;
        return true;
    }

    void removeAt(uint32_t index) {
        assert(index < count);
        data[index].~T();
        --count;
        std::memmove(static_cast<void*>(data + index), data + index + 1, (count - index) * sizeof(T));
        std::memset(static_cast<void*>(data + count), 0, sizeof(T));
    }

    void clear() {
        while (count) removeAt(count - 1);
    }

    bool reserve(uint32_t wanted) {
        if (wanted <= capacity) return true;
        T* block = allocBlock(wanted);
        if (!block) return false;
        if (count) std::memcpy(static_cast<void*>(block), data, count * sizeof(T));
        T* old = data;
        GC::writeBarrier(&data, block);
        capacity = wanted;
        freeBlock(old);
        return true;
    }

  private:
    T* allocBlock(uint32_t n) {
        if (gc) return static_cast<T*>(gc->calloc(n, sizeof(T), GC::record));
        assert(std::is_trivially_copyable_v<T>);
        return allocArray<T>(n);
    }
    void freeBlock(T* block) {
        if (gc) {
            GC::free(block);
        } else {
            delete[] reinterpret_cast<char*>(block);
        }
    }

    T* data = nullptr;
    uint32_t count = 0, capacity = 0;
    GC* gc;
};
