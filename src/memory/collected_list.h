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
    explicit CollectedList(GC* gc = nullptr) : gc_(gc) {}
    ~CollectedList() {
        clear();
        freeBlock(data_);
    }
    CollectedList(const CollectedList&) = delete;
    CollectedList& operator=(const CollectedList&) = delete;

    uint32_t size() const { return count_; }
    bool empty() const { return !count_; }
    T& operator[](uint32_t i) { return data_[i]; }
    const T& operator[](uint32_t i) const { return data_[i]; }
    T* begin() { return data_; }
    T* end() { return data_ + count_; }

    // False when there is no memory; the list stays as it was.
    template <class Value>
    bool add(Value value) {  // by value: it may be an element of this list
        return insert(count_, value);
    }

    template <class Value>
    bool insert(uint32_t index, Value value) {
        assert(index <= count_);
        if (count_ == capacity_ && !reserve(capacity_ == 0   ? 128
                                            : capacity_ < 16 ? capacity_ * 2
                                                             : capacity_ + capacity_ / 2)) {
            return false;
        }
        // Elements keep their counts on the way; the gap must hold nothing when it is assigned.
        std::memmove(static_cast<void*>(data_ + index + 1), data_ + index, (count_ - index) * sizeof(T));
        ++count_;
        std::memset(static_cast<void*>(data_ + index), 0, sizeof(T));
        data_[index] = value;
        return true;
    }

    void removeAt(uint32_t index) {
        assert(index < count_);
        data_[index].~T();
        --count_;
        std::memmove(static_cast<void*>(data_ + index), data_ + index + 1, (count_ - index) * sizeof(T));
        std::memset(static_cast<void*>(data_ + count_), 0, sizeof(T));
    }

    void clear() {
        while (count_) removeAt(count_ - 1);
    }

    bool reserve(uint32_t wanted) {
        if (wanted <= capacity_) return true;
        T* block = allocBlock(wanted);
        if (!block) return false;
        if (count_) std::memcpy(static_cast<void*>(block), data_, count_ * sizeof(T));
        T* old = data_;
        GC::writeBarrier(&data_, block);
        capacity_ = wanted;
        freeBlock(old);
        return true;
    }

  private:
    T* allocBlock(uint32_t n) {
        if (gc_) return static_cast<T*>(gc_->calloc(n, sizeof(T), GC::kRecord));
        assert(std::is_trivially_copyable_v<T>);
        return allocArray<T>(n);
    }
    void freeBlock(T* block) {
        if (gc_) {
            GC::free(block);
        } else {
            delete[] reinterpret_cast<char*>(block);
        }
    }

    T* data_ = nullptr;
    uint32_t count_ = 0, capacity_ = 0;
    GC* gc_;
};
