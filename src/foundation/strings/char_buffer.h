#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

// One argument of CharBuffer::format: an integer, a text or an address.
struct FormatArgument {
    enum Kind : uint8_t { kNone, kSignedInteger, kUnsignedInteger, kText, kAddress };

    Kind kind = kNone;
    uint8_t bytes = 8;  // size of an integer's type, for the hexadecimal form of negative ones
    union {
        int64_t number = 0;
        const char* string;
    };

    FormatArgument() = default;
    template <class T>
    requires std::is_integral_v<T> || std::is_enum_v<T> FormatArgument(T v)
        : kind(std::is_unsigned_v<T> ? kUnsignedInteger : kSignedInteger),
          bytes(sizeof(T)),
          number(int64_t(v)) {}
    FormatArgument(const char* s) : kind(kText), string(s) {}
    FormatArgument(const void* p) : kind(kAddress), number(int64_t(reinterpret_cast<uintptr_t>(p))) {}
};

// A growable byte text that is always NUL-terminated. It may hold no bytes at all (`data` null); text() then
// gives "". When there is no memory to grow, the old content stays; an assignment then leaves no bytes. Null
// texts count as empty. Texts and format arguments may lie in the buffer itself.
class CharBuffer {
  public:
    CharBuffer() = default;
    explicit CharBuffer(uint32_t capacity) { reserve(capacity); }
    CharBuffer(const CharBuffer& from) { assignN(from.bytes_, from.size_); }
    CharBuffer(CharBuffer&& from) noexcept { swap(from); }
    ~CharBuffer() { delete[] bytes_; }
    CharBuffer& operator=(const CharBuffer& from);
    CharBuffer& operator=(CharBuffer&& from) noexcept;

    static CharBuffer fromCString(const char* s) {
        CharBuffer b;
        b.assign(s);
        return b;
    }

    const char* text() const { return bytes_ ? bytes_ : ""; }
    char* data() { return bytes_; }  // to change bytes in place; null when there are none
    uint32_t length() const { return size_; }
    uint32_t capacity() const { return room_; }
    bool isEmpty() const { return size_ == 0; }

    void assign(const char* s);
    void assignN(const char* s, uint32_t n);
    void clear();  // no bytes

    void append(const char* s);
    void appendN(const char* s, uint32_t n);
    void appendChar(char c) {
        if (size_ < room_) {
            bytes_[size_++] = c;
            bytes_[size_] = 0;
        } else {
            appendN(&c, 1);
        }
    }
    void appendInt(int32_t value, int radix = 10);  // lower-case digits; "-" only in radix 10

    // Directives: %d %i %u %x %s %c %ld %% %p (0x and hexadecimal), %2 (two digits, padded with 0) and %3
    // (the first three characters of a text). An argument that does not suit its directive prints nothing, so
    // a wrong call cannot read wild memory. The format must not come from outside.
    template <class... Arguments>
    void format(const char* f, const Arguments&... arguments) {
        CharBuffer made;
        made.appendFormat(f, arguments...);
        swap(made);
    }
    template <class... Arguments>
    void appendFormat(const char* f, const Arguments&... arguments) {
        const FormatArgument list[] = {FormatArgument(arguments)..., FormatArgument()};
        appendFormatV(f, list, sizeof...(arguments));
    }
    void appendFormatV(const char* f, const FormatArgument* arguments, size_t count);

    void truncate(uint32_t n);  // nothing when the text is not longer
    bool reserve(uint32_t capacity);

    bool equals(const char* s) const;  // exact
    bool equalsBuffer(const CharBuffer& b) const { return equals(b.bytes_); }

    // Letters and digits stay, every other byte becomes %XX.
    void appendUrlEncoded(const char* s, int movieVersion, bool spaceAsPlus, bool useCodePage);
    // In place: what cannot stand in a URL becomes %XX. UTF-8 sequences stay.
    void escape();

  private:
    void appendArgument(char directive, const FormatArgument& argument);
    void swap(CharBuffer& b) noexcept;

    char* bytes_ = nullptr;
    uint32_t size_ = 0, room_ = 0;  // without the NUL
};
