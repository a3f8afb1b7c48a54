#pragma once

#include <cstdint>
#include <optional>
#include <span>

// Fonts are hostile input, and all of it is read through FontDataStream. A read outside the data gives 0 and
// sets the caller's error word; once the word is set every read gives 0 and the first error stays. So code
// reads a whole structure and asks once, and loops over counts from a damaged font end by themselves.
namespace fonts {

enum class FontError : uint8_t {
    kNone = 0,
    kInvalidArgument = 3,
    kUnsupported = 4,   // a format that the engine does not read
    kNotAvailable = 5,  // a table lies outside the file
    kOutsideData = 6,
    kMalformed = 7,
};

inline bool failed(FontError error) {
    return error != FontError::kNone;
}

inline void fail(FontError& error, FontError cause) {
    if (!failed(error)) error = cause;
}

using FontBytes = std::span<const uint8_t>;
using FontTable = std::optional<FontBytes>;
using Glyph = uint32_t;  // 0 is the font's sign for a missing character

class FontDataStream {
  public:
    FontDataStream(FontBytes bytes, FontError& error) : bytes_(bytes), error_(&error) {}

    bool failed() const { return fonts::failed(*error_); }
    void fail(FontError cause) const { fonts::fail(*error_, cause); }
    size_t size() const { return bytes_.size(); }

    uint32_t readU8(uint64_t at) const { return has(at, 1) ? bytes_[at] : 0; }
    uint32_t readU16(uint64_t at) const { return has(at, 2) ? bytes_[at] << 8 | bytes_[at + 1] : 0; }
    int32_t readS16(uint64_t at) const { return int16_t(readU16(at)); }
    uint32_t readU24(uint64_t at) const { return has(at, 3) ? readU16(at) << 8 | readU8(at + 2) : 0; }
    uint32_t readU32(uint64_t at) const { return has(at, 4) ? readU16(at) << 16 | readU16(at + 2) : 0; }
    FontBytes readBytes(uint64_t at, uint64_t count) const {
        return has(at, count) ? bytes_.subspan(at, count) : FontBytes();
    }

    // What follows `at`, with the same error word. An offset outside shows when something is read there.
    FontDataStream from(uint64_t at) const {
        return {at <= size() ? bytes_.subspan(at) : FontBytes(), *error_};
    }
    // The structure that the 16-bit offset at `at` names; `linked` is for offsets where 0 means none.
    FontDataStream follow(uint64_t at) const { return from(readU16(at)); }
    std::optional<FontDataStream> linked(uint64_t at) const {
        return readU16(at) ? std::optional(follow(at)) : std::nullopt;
    }

    // Binary search among `count` records of `stride` bytes from `first`; gives the record's offset.
    // `compare(offset)` is negative when the wanted record lies before that one, positive when after.
    template <typename Compare>
    std::optional<uint64_t> search(uint64_t first, uint32_t count, uint32_t stride, Compare compare) const {
        for (int64_t low = 0, high = int64_t(count) - 1; low <= high;) {
            const int64_t middle = (low + high) / 2;
            const uint64_t at = first + uint64_t(middle) * stride;
            const int order = compare(at);
            if (failed()) break;
            if (order == 0) return at;
            (order < 0 ? high : low) = middle + (order < 0 ? -1 : 1);
        }
        return {};
    }

  private:
    bool has(uint64_t at, uint64_t count) const {
        if (at > size() || count > size() - at) [[unlikely]]
            fail(FontError::kOutsideData);
        return !failed();
    }

    FontBytes bytes_;
    FontError* error_;
};

// Comparisons for FontDataStream::search.
inline int compareToRange(uint32_t key, uint32_t first, uint32_t last) {
    return key < first ? -1 : key > last;
}
inline int compareTo(uint32_t key, uint32_t value) {
    return compareToRange(key, value, value);
}

}  // namespace fonts
