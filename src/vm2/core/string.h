#pragma once

#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "memory/word.h"
#include "vm2/core/atom.h"
#include "vm2/core/scriptable_object.h"

// The text of scripts: UTF-16 units that never change, not zero-terminated.
//
// A short text lies behind its String; a longer one in a StringChars block, which several strings may share.
// A substring points into its source's block. A concatenation writes its right part behind the left one when
// that ends where the block's used part ends, so a text that grows by appending is copied only when its block
// is full, and reading never has to put pieces together.
//
// A view stays valid while it, or its String, lies on the stack; the block goes with the last String that
// shares it. Nothing here answers null: a text that is
// too long or finds no memory raises Error 1000.

namespace ork2 {

using Text = std::u16string_view;

// Raises Error 1000 in the script that runs on this collector.
[[noreturn, gnu::cold]] void throwOutOfMemory(GC* gc);

// A collected block without pointers.
struct StringChars {
    static StringChars* create(GC* gc, uint64_t capacity);

    char16_t* units() { return reinterpret_cast<char16_t*>(this + 1); }

    uint32_t used, capacity;
    uint32_t sharers;  // Strings
};

class String final : public ScriptableObject {
  public:
    static constexpr uint32_t kMaxLength = 0x1FFFFFFF;
    static constexpr uint32_t kMaxShort = 16;  // units that lie behind the String

    // --- Making

    static String* fromChars(GC* gc, Text units);
    static String* fromUTF8(GC* gc, std::string_view bytes);  // malformed bytes are taken as ISO 8859-1
    static String* fromInt(GC* gc, int32_t value);
    static String* fromDouble(GC* gc, double value);
    // The caller writes all units through getBuffer before anybody else sees the string.
    static String* withLength(GC* gc, uint64_t length);
    char16_t* getBuffer() { return const_cast<char16_t*>(getData()); }

    // An empty operand gives the other one itself.
    static String* concat(String* left, String* right);
    // Always a string of its own.
    static String* append(String* left, Text right, Text more = {});
    // For a text that nobody else knows: mostly it becomes the longer one itself.
    static String* grow(String* text, Text right, Text more = {});
    // Start and count are limited to the text. The whole text is the string itself.
    String* substring(uint32_t start, uint32_t count = kMaxLength);

    // --- Reading

    Atom atom() const override { return Atom::fromWord(toWord(this) | 2); }
    uint32_t length() const { return length_; }
    bool empty() const { return length_ == 0; }
    // Compilers that know the upper half of an address to be 0 put only the lower one on the stack. There the
    // collector would take it for a number (memory/gc_scan.h).
    const char16_t* getData() const {
        auto* units = fromWord<const char16_t>(units_);
        asm("" : "+r"(units));
        return units;
    }
    Text view() const { return {getData(), length_}; }
    char16_t getCharAt(uint32_t index) const { return getData()[index]; }  // not checked

    // Lone surrogates become U+FFFD. A script error would jump over the result's destructor.
    std::string toUTF8() const;

    // --- Comparing and searching

    bool equals(const String* other) const {
        return this == other || (length_ == other->length_ && !(interned_ & other->interned_) &&
                                 !std::memcmp(getData(), other->getData(), length_ * sizeof(char16_t)));
    }
    bool equalsLatin1(std::string_view ascii) const;
    // The difference of the first units that differ, else that of the lengths as -1, 0 or 1: negative when
    // this text sorts first.
    int32_t compare(const String* other) const;
    bool isWhitespace() const;  // as XML sees it; true when empty
    bool isWellFormed();        // no lone surrogate; a yes is remembered

    // -1 when not found.
    int32_t indexOf(Text wanted, int32_t start = 0) const;
    int32_t lastIndexOf(Text wanted, int32_t start) const;

    // The string itself when no unit changes.
    String* toUpperCase();
    String* toLowerCase();

    // --- Interning

    bool isInterned() const { return interned_; }
    void markInterned();  // for the intern table only; also caches the array index
    // Of an interned text that spells an index which fits an integer atom.
    bool hasCachedIndex() const { return interned_ && indexPlusOne_; }
    uint32_t cachedIndex() const { return indexPlusOne_ - 1; }
    // The interned text that this one has been found to equal, so that the next search for it is short.
    String* knownTwin() const { return interned_ ? nullptr : fromWord<String>(twin_); }
    void rememberTwin(String* interned);

    uint64_t size() const override;

  private:
    friend class StringBuilder;
    friend struct Layout;

    explicit String(uint32_t length) : ScriptableObject(Atom::kString), length_(length) {}
    ~String() override;
    static String* makeShort(GC* gc, uint32_t length);
    static String* sharing(StringChars* block, Text units, GC* gc);
    StringChars* block() const;  // of a text that is not short
    StringChars* blockWithRoomFor(size_t count) const;
    StringChars* copyWithRoomFor(size_t count) const;
    void moveTo(StringChars* block, StringChars* before);

    uint32_t length_ : 29;
    uint32_t interned_ : 1 = 0;
    uint32_t wellFormed_ : 1 = 0;
    uint32_t startsBlock_ : 1 = 0;  // its units are known to be the first of a StringChars
    uint32_t units_ = 0;            // address of the first unit: behind this object or inside a StringChars
    union {
        uint32_t indexPlusOne_ = 0;  // of an interned text
        uint32_t twin_;              // of a short other one, which keeps it alive; a word, or 0
    };
};

// "0", or up to ten digits without a leading zero that stay below 4294967295.
std::optional<uint32_t> toArrayIndex(Text text);

constexpr bool isXMLSpace(char16_t unit) {
    return unit == ' ' || unit == '\t' || unit == '\n' || unit == '\r';
}

// Puts a String together. For the stack only; a script error may jump over it.
class StringBuilder {
  public:
    explicit StringBuilder(GC* gc) : gc_(gc) {}
    StringBuilder(const StringBuilder&) = delete;
    StringBuilder& operator=(const StringBuilder&) = delete;

    StringBuilder& append(char16_t unit) {
        *extend(1) = unit;
        return *this;
    }
    StringBuilder& append(Text text) {
        text.copy(extend(text.size()), text.size());
        return *this;
    }
    StringBuilder& append(const String* text) { return append(text->view()); }
    StringBuilder& append(std::string_view latin1);
    StringBuilder& appendCodePoint(uint32_t code);  // a surrogate pair above 0xFFFF
    StringBuilder& appendNumber(double value);

    // Room for `count` more units, which the caller writes.
    char16_t* extend(uint64_t count) {
        if (count > capacity_ - length_) [[unlikely]]
            grow(count);
        length_ += uint32_t(count);
        return units_ + length_ - count;
    }

    uint32_t length() const { return length_; }
    Text view() const { return {units_, length_}; }

    String* finish();  // leaves the builder empty

  private:
    static constexpr uint32_t kLocalUnits = 128;

    void grow(uint64_t count);

    GC* gc_;
    StringChars* block_ = nullptr;  // null while the text lies in `local_`
    char16_t* units_ = local_;
    uint32_t length_ = 0, capacity_ = kLocalUnits;
    char16_t local_[kLocalUnits];
};

}  // namespace ork2
