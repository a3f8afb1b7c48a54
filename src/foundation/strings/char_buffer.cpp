/*
 * Implements a growable byte text and the formatting and URL escaping built on it. Most writing
 * ends in `appendN`, which grows the buffer and keeps the NUL behind the text. Operations that
 * replace or compose content first build a second buffer and then swap or append it, so their
 * sources may lie in the old bytes. Failed growth is silent: the append is left out.
 */
#include "foundation/strings/char_buffer.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <memory>
#include <new>
#include <utility>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"

namespace {

// One less than 0x3FFFFFFF, leaving a byte for the NUL. At this size the growth sum in `appendN`
// still fits 32 bits.
constexpr uint32_t kLargestRoom = 0x3FFFFFFE;

bool isLetterOrDigit(char c) {
    return (c >= '0' && c <= '9') || (lowerAscii(c) >= 'a' && lowerAscii(c) <= 'z');
}

void appendEscape(CharBuffer* out, char c) {
    // The cast keeps the sign of bytes from 0x80 up out of the shift; `hexDigit` masks the low
    // half itself. 0xE9 gives "%E9".
    const char escape[] = {'%', hexDigit(uint8_t(c) >> 4), hexDigit(c)};
    out->appendN(escape, 3);
}

}  // namespace

CharBuffer& CharBuffer::operator=(const CharBuffer& from) {
    if (&from != this) assignN(from.bytes_, from.size_);
    return *this;
}

CharBuffer& CharBuffer::operator=(CharBuffer&& from) noexcept {
    // Takes the bytes out of `from` first, so moving a buffer onto itself keeps its text. The old
    // content is freed with `taken`.
    CharBuffer taken(std::move(from));
    swap(taken);
    return *this;
}

void CharBuffer::swap(CharBuffer& b) noexcept {
    std::swap(bytes_, b.bytes_);
    std::swap(size_, b.size_);
    std::swap(room_, b.room_);
}

void CharBuffer::clear() {
    delete[] bytes_;
    bytes_ = nullptr;
    size_ = room_ = 0;
}

bool CharBuffer::reserve(uint32_t capacity) {
    // A buffer without bytes allocates even for capacity 0, so that the NUL has a place.
    if (bytes_ && capacity <= room_) return true;
    if (capacity > kLargestRoom) return false;
    char* larger = new (std::nothrow) char[size_t(capacity) + 1];
    if (!larger) return false;
    if (size_) memcpy(larger, bytes_, size_);
    larger[size_] = 0;
    delete[] bytes_;
    bytes_ = larger;
    room_ = capacity;
    return true;
}

void CharBuffer::assign(const char* s) {
    assignN(s, s ? uint32_t(strlen(s)) : 0);
}

void CharBuffer::assignN(const char* s, uint32_t n) {
    CharBuffer copy;
    if (s) copy.appendN(s, n);
    // If the copy could not grow, this swaps in a buffer without bytes.
    swap(copy);
}

void CharBuffer::append(const char* s) {
    if (s) appendN(s, uint32_t(strlen(s)));
}

void CharBuffer::appendN(const char* s, uint32_t n) {
    // `size_` never exceeds the limit, so the subtraction cannot wrap. A text that is too long is
    // left out whole, not cut.
    if (n > kLargestRoom - size_) return;
    if (!bytes_ || n > room_ - size_) {
        // The text may be our own, so the old bytes live until it is copied.
        CharBuffer larger;
        // Grows by half plus 15, so repeated short appends seldom reallocate: a full room of 15
        // becomes 15 + 7 + 15 = 37. If that much is not to be had, the exact size is tried.
        uint32_t wanted = std::max(size_ + n, std::min(kLargestRoom, room_ + room_ / 2 + 15));
        if (!larger.reserve(wanted) && !larger.reserve(size_ + n)) return;
        if (size_) memcpy(larger.bytes_, bytes_, size_);
        memcpy(larger.bytes_ + size_, s, n);
        larger.size_ = size_ + n;
        larger.bytes_[larger.size_] = 0;
        swap(larger);
        return;
    }
    // `s` may overlap the end of this text, which `memcpy` does not allow.
    memmove(bytes_ + size_, s, n);
    size_ += n;
    bytes_[size_] = 0;
}

void CharBuffer::appendInt(int32_t value, int radix) {
    if (radix < 2 || radix > 36) return;
    // Radix 2 needs up to 32 digits; no NUL is written here.
    char digits[33];
    // Other radixes show the 32-bit pattern: -1 is "-1" in radix 10 but "ffffffff" in radix 16.
    char* end = radix == 10 ? std::to_chars(digits, digits + 33, value).ptr
                            : std::to_chars(digits, digits + 33, uint32_t(value), radix).ptr;
    appendN(digits, uint32_t(end - digits));
}

void CharBuffer::appendFormatV(const char* f, const FormatArgument* arguments, size_t count) {
    const FormatArgument none{}, *end = arguments + count;
    // Collects the result apart, because text arguments may point into this buffer and growing it
    // would free them.
    CharBuffer made;
    while (const char* directive = strchr(f, '%')) {
        made.appendN(f, uint32_t(directive - f));
        f = directive + 1;
        if (*f == 'l') f++;  // an argument knows its size
        // A lone "%" at the end prints nothing.
        if (!*f) break;
        if (*f == '%') {
            made.appendChar('%');
        } else {
            // When arguments run out, `none` takes their place and suits no directive, so nothing
            // is read behind the list.
            made.appendArgument(*f, arguments < end ? *arguments++ : none);
        }
        f++;
    }
    made.append(f);
    appendN(made.text(), made.size_);
}

void CharBuffer::appendArgument(char directive, const FormatArgument& argument) {
    // The longest number, 64 bits in decimal, takes 20 characters with its sign.
    char digits[24];
    auto number = [&](auto value, int radix) {
        appendN(digits, uint32_t(std::to_chars(digits, digits + sizeof digits, value, radix).ptr - digits));
    };
    bool isInteger =
        argument.kind == FormatArgument::kSignedInteger || argument.kind == FormatArgument::kUnsignedInteger;
    // Without the sign bits that widening put in front of a negative number.
    uint64_t plain = uint64_t(argument.number) & (~uint64_t(0) >> (64 - 8 * argument.bytes));
    switch (directive) {
        case 's':
            if (argument.kind == FormatArgument::kText) append(argument.string);
            break;
        case '3':
            if (argument.kind == FormatArgument::kText && argument.string) {
                appendN(argument.string, uint32_t(strnlen(argument.string, 3)));
            }
            break;
        case 'd':
        case 'i':
            if (argument.kind == FormatArgument::kSignedInteger) number(argument.number, 10);
            // Values above the signed maximum are stored as negative numbers; `plain` has them
            // unsigned again.
            if (argument.kind == FormatArgument::kUnsignedInteger) number(plain, 10);
            break;
        case '2':
            if (!isInteger) break;
            // 7 gives "07", while 12 and -7 print as they are.
            if (argument.number >= 0 && argument.number < 10) appendChar('0');
            number(argument.number, 10);
            break;
        case 'u':
            if (isInteger) number(plain, 10);
            break;
        case 'x':
            // For an `int16_t` of -1 the mask is ~0 >> 48 = 0xFFFF, so this prints "ffff" and not
            // sixteen digits.
            if (isInteger) number(plain, 16);
            break;
        case 'c':
            if (isInteger) appendChar(char(argument.number));
            break;
        case 'p':
            if (argument.kind == FormatArgument::kNone || argument.kind == FormatArgument::kText) break;
            appendN("0x", 2);
            number(plain, 16);
            break;
    }
}

void CharBuffer::truncate(uint32_t n) {
    // Also returns for a buffer without bytes, whose size is 0, before `bytes_` is written to.
    if (n >= size_) return;
    size_ = n;
    bytes_[n] = 0;
}

bool CharBuffer::equals(const char* s) const {
    // Compares up to the first NUL, so bytes behind an embedded one do not count.
    return strcmp(text(), s ? s : "") == 0;
}

void CharBuffer::appendUrlEncoded(const char* s, int movieVersion, bool spaceAsPlus, bool useCodePage) {
    if (!s) return;
    OwnedText converted;
    if (movieVersion > 5 && useCodePage) converted = convertFromUtf8(s, kEncodingSystemScript);
    // Encodes the original bytes when no conversion was asked for or it gave null.
    for (const char* c = converted ? converted.get() : s; *c; c++) {
        if (isLetterOrDigit(*c)) {
            appendChar(*c);
        } else if (*c == ' ' && spaceAsPlus) {
            appendChar('+');
        } else {
            appendEscape(this, *c);
        }
    }
}

void CharBuffer::escape() {
    CharBuffer escaped;
    for (const char* c = text(); *c; c++) {
        // Where `char` is signed, the test below 0 lets UTF-8 bytes through. "%" is not in the
        // list, so escaping twice changes the text: "a b" becomes "a%20b", then "a%2520b".
        if (*c < 0 || isLetterOrDigit(*c) || strchr(";,/?:@&=+$-_.!~*'()#", *c)) {
            escaped.appendChar(*c);
        } else {
            appendEscape(&escaped, *c);
        }
    }
    swap(escaped);
}
