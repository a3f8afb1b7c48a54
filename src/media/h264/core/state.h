#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <type_traits>
#include <vector>

// A decoder's state as bytes, for the same build of the program. One routine describes each record for both
// directions. Reading ends at the end of the bytes: `failed` is set, and what is read from then on is zero.

class H264StateStream {
  public:
    static H264StateStream writer(uint8_t* to) { return {to, SIZE_MAX, false}; }  // null: only counts
    static H264StateStream reader(const uint8_t* from, size_t size) {
        return {const_cast<uint8_t*>(from), size, true};
    }

    const bool reading;
    bool failed = false;
    size_t position() const { return used_; }

    template <class... T>
    void plain(T&... values) {
        static_assert((std::is_trivially_copyable_v<T> && ...));
        (raw(&values, sizeof values), ...);
    }
    template <class T>
    void list(std::vector<T>& values) {
        if (size_t size = count(values.size(), sizeof(T)); reading) values.resize(size);
        if (!values.empty()) raw(values.data(), values.size() * sizeof(T));
    }
    // The size of a list whose entries take at least `entrySize` bytes each.
    size_t count(size_t size, size_t entrySize = 1) {
        plain(size);
        if (reading && size > (limit_ - used_) / entrySize) {
            failed = true;
            return 0;
        }
        return size;
    }
    // A shared record that may be missing; `transfer` is called for its content.
    template <class T, class Transfer>
    void shared(std::shared_ptr<const T>& record, Transfer transfer) {
        bool present = record != nullptr;
        plain(present);
        if (!present) return record.reset();
        if (reading) {
            auto fresh = std::make_shared<T>();
            transfer(*fresh);
            record = std::move(fresh);
        } else {
            transfer(const_cast<T&>(*record));  // only read from
        }
    }
    void raw(void* data, size_t size) {
        if (reading) {
            failed |= size > limit_ - used_;
            if (failed) {
                memset(data, 0, size);
                return;
            }
            memcpy(data, bytes_ + used_, size);
        } else if (bytes_) {
            memcpy(bytes_ + used_, data, size);
        }
        used_ += size;
    }

  private:
    H264StateStream(uint8_t* bytes, size_t limit, bool reading)
        : reading(reading), bytes_(bytes), limit_(limit) {}

    uint8_t* bytes_;
    size_t limit_, used_ = 0;
};
