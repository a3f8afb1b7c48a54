#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <type_traits>
#include <vector>

// A table at rest: rows whose numbers mostly repeat, or grow evenly, from one row to the next take a fraction
// of their room. What comes out is what went in.
class PackedBytes {
  public:
    // Sizes and distances are in bytes; rows are whole 32-bit words.
    void pack(const void* rows, size_t count, size_t rowSize, size_t distance);
    void unpack(void* rows, size_t rowSize, size_t distance) const;

    size_t count() const { return count_; }
    size_t size() const { return size_; }  // in memory

  private:
    std::unique_ptr<uint8_t[]> bytes_;
    uint32_t count_ = 0, size_ = 0;
};

template <class Row>
class PackedTable {
    // Padding would have chance values, which do not repeat.
    static_assert(std::has_unique_object_representations_v<Row> && sizeof(Row) % sizeof(uint32_t) == 0);

  public:
    PackedTable() = default;
    explicit PackedTable(const std::vector<Row>& rows) : PackedTable(rows.data(), rows.size(), sizeof(Row)) {}
    // Rows may be parts of larger records: `distance` bytes lie from one to the next.
    PackedTable(const Row* first, size_t count, size_t distance) {
        bytes_.pack(first, count, sizeof(Row), distance);
    }

    std::vector<Row> unpack() const {
        std::vector<Row> rows(count());
        unpack(rows.data(), sizeof(Row));
        return rows;
    }
    void unpack(Row* first, size_t distance) const { bytes_.unpack(first, sizeof(Row), distance); }

    size_t count() const { return bytes_.count(); }
    size_t size() const { return bytes_.size(); }

  private:
    PackedBytes bytes_;
};
