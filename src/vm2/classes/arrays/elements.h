#pragma once

#include <cstdint>
#include <span>
#include <type_traits>

#include "vm2/core/value_field.h"

namespace ork2 {

// The elements of an Array, a Vector or a list: Values, atoms, or numbers or bytes without boxes. It lies
// inside a collected object and is valid when zeroed.
//
// They stand in a collected block with room at both ends, so a queue costs the same at either. The block is
// zero outside them. Growing frees the old block: a span is valid until the next change, and so not beyond a
// call of a script. Where there is no memory Error 1000 is thrown and nothing has changed.
//
// The collector looks through a block of Values only from the first one on that names something: many a
// number would read as an address.
//
// The first few may lie in the object itself (startInside), which then needs no block.
template <class T>
class Elements {
  public:
    static constexpr uint32_t kMaxCount = 0x3FFFFFFF / sizeof(T);

    Elements() = default;
    ~Elements() {
        if (!namesNothing()) release();
        if (first_ && !areInside_) GC::free(first_ - lead_);
    }
    Elements(const Elements&) = delete;
    Elements& operator=(const Elements&) = delete;

    uint32_t size() const { return count_; }
    uint32_t room() const { return room_; }
    bool empty() const { return !count_; }
    std::span<const T> view() const { return {first_, count_}; }
    std::span<T> numbers() requires std::is_arithmetic_v<T> { return {first_, count_}; }

    // No index is checked.
    T operator[](uint32_t index) const { return first_[index]; }
    void set(uint32_t index, T value) {
        admit(value);
        reinterpret_cast<Field&>(first_[index]) = value;
    }

    void push(T value) {
        admit(value);
        if (count_ == room_) [[unlikely]]
            growFor(1);
        set(count_++, value);
    }
    T pop() {  // of one that is not empty
        const T value = first_[count_ - 1];
        set(count_ - 1, T{});
        if (!--count_) rewind();
        return value;
    }
    T shift() {  // likewise
        const T value = first_[0];
        set(0, T{});
        ++first_, ++lead_, --room_;
        if (!--count_) rewind();
        return value;
    }

    // `values` are not these elements themselves.
    void append(std::span<const T> values) { splice(count_, 0, values); }
    void splice(uint32_t at, uint32_t deleteCount, std::span<const T> values);
    void spliceAtoms(uint32_t at, uint32_t deleteCount,
                     std::span<const Atom> values) requires std::is_same_v<T, Value>;
    void removeAt(uint32_t index) { splice(index, 1, {}); }
    void insertAt(uint32_t index, T value) { splice(index, 0, {&value, 1}); }

    void resize(uint32_t count);  // new elements are zero; an atom that is zero reads as null
    [[nodiscard]] bool tryResize(uint64_t count);  // false in place of the error
    void reserve(uint64_t count);
    void reverse();
    void clear();  // also frees the block

    // For new elements of a new object, which has zeroed room for them.
    void startInside(T* place, uint32_t room) {
        first_ = place;
        room_ = room;
        areInside_ = true;
    }
    // Over new ones, which have room for them.
    void start(std::span<const T> values) requires std::is_same_v<T, Value> {
        for (const T value : values) start(count_++, value);
    }
    void start(uint32_t index, T value) {  // Clang compiles it for every T, whatever it requires
        admit(value);
        if constexpr (std::is_same_v<T, Value>) reinterpret_cast<Field&>(first_[index]).start(value);
    }

  private:
    friend struct Layout;

    static constexpr bool kCounts = std::is_same_v<T, Atom> || std::is_same_v<T, Value>;
    using Field = std::conditional_t<std::is_same_v<T, Atom>, AtomField,
                                     std::conditional_t<std::is_same_v<T, Value>, ValueField, T>>;

    [[gnu::always_inline]] void admit(T value) {
        if constexpr (std::is_same_v<T, Value>) {
            if (!areScanned_ && ValueField::isCounted(value)) [[unlikely]]
                startScanning();
        }
    }
    bool namesNothing() const { return !kCounts || (std::is_same_v<T, Value> && !areScanned_); }
    void release();  // the counts on what they name
    void startScanning();

    // Keeps `first_` inside the block, which nothing else points to.
    void rewind() {
        first_ -= lead_;
        room_ += lead_;
        lead_ = 0;
    }
    void growFor(uint64_t more);
    uint64_t roomFor(uint64_t more) const;
    bool tryMove(uint64_t lead, uint64_t room);
    T* tryNewBlock(uint64_t room) const;
    void useBlock(T* block, uint64_t lead);
    void leaveBlock();
    void moveToNewBlock(uint64_t lead, uint64_t room);
    void closeGap(uint32_t at, uint32_t count);
    void openGap(uint32_t at, uint64_t count);
    void erase(uint32_t at, uint32_t count);
    template <class Fill>
    void replace(uint32_t at, uint32_t deleteCount, size_t count, Fill fill);
    void fill(uint32_t at, std::span<const T> values);

    T* first_ = nullptr;
    uint32_t count_ = 0;
    uint32_t room_ = 0;        // from `first_` to the block's end
    uint32_t lead_ = 0;        // from the block's start to `first_`
    bool areScanned_ = false;  // of Values
    bool areInside_ = false;   // the object
};

using AtomArray = Elements<Atom>;
using ValueArray = Elements<Value>;

}  // namespace ork2
