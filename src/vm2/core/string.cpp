/*
 * Makes, joins, cuts, searches and converts UTF-16 texts. A short String has its units right
 * behind itself; a longer one points into a StringChars block, which several Strings may share and
 * which counts them in `sharers`. Joining and cutting try to share: append() writes behind the
 * used part of a block, concat() may write in front of a text, and substring() points into the
 * middle. Units that a String already shows stay as they are in all of this, and `used` says where
 * free room begins. StringBuilder collects units first and hands its block over to a String at the
 * end.
 */
#include "vm2/core/string.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "foundation/strings/letter_case.h"
#include "memory/gc_layout.h"
#include "memory/pinned.h"
#include "vm2/core/core.h"
#include "vm2/core/number_text.h"
#include "vm2/core/unicode_utils.h"

namespace ork2 {

namespace {

// The collector's fastest way needs a size that the compiler knows.
template <uint32_t units>
void* allocString(GC* gc) {
    // With 0 units it makes the bare String that sharing() needs.
    return gc->allocFixed<sizeof(String) + units * sizeof(char16_t), GC::kCountedObject>();
}

// What a text that grows is given: small ones double.
uint64_t withRoomToSpare(uint64_t length) {
    constexpr uint64_t kDoubleUpTo = 1 << 16;
    const uint64_t wanted = length + (length < kDoubleUpTo ? length : length / 2);
    // 100 units get room for 200, and 100000 for 150000. A length above the limit comes back as it
    // is, so that StringChars::create() refuses it.
    return std::max(length, std::min<uint64_t>(wanted, String::kMaxLength));
}

// A text that gets something shorter in front has room for more in its block, on both sides. The block's
// `capacity` then has this bit, and its first units hold the place where the text starts.
constexpr uint32_t kGrowsInFront = 1u << 31;
// Two units, which hold one 32-bit number.
constexpr uint32_t kUnitsOfStart = sizeof(uint32_t) / sizeof(char16_t);

// Valid only while `capacity` has kGrowsInFront. In other blocks these units belong to the text.
uint32_t& startOfText(StringChars* block) {
    return *reinterpret_cast<uint32_t*>(block->units());
}

[[gnu::noinline]] void copyLong(char16_t* to, Text from) {
    from.copy(to, from.size());
}

// Of texts that are mostly short: no call, and no loop.
[[gnu::always_inline]] inline void copyUnits(char16_t* to, Text from) {
    // For 5 units and a part of 4, the first part covers 0 to 3 and the last one 1 to 4. The text
    // must have at least one whole part, or `last` would wrap around.
    const auto copy = [&]<class Part>(Part) {  // the first and the last part, which may overlap
        const size_t last = from.size() - sizeof(Part) / sizeof(char16_t);
        Part first, second;
        std::memcpy(&first, from.data(), sizeof first);
        std::memcpy(&second, from.data() + last, sizeof second);
        std::memcpy(to, &first, sizeof first);
        std::memcpy(to + last, &second, sizeof second);
    };
    struct Block {
        uint64_t halves[2];
    };
    // More than 16 units go to copyLong(). Below that the size chooses the largest part that fits:
    // 8 units, 4 or 2. A single unit is copied alone, and an empty text copies nothing.
    if (from.size() > 2 * sizeof(Block) / sizeof(char16_t)) {
        copyLong(to, from);
    } else if (from.size() >= sizeof(Block) / sizeof(char16_t)) {
        copy(Block());
    } else if (from.size() >= sizeof(uint64_t) / sizeof(char16_t)) {
        copy(uint64_t());
    } else if (from.size() >= 2) {
        copy(uint32_t());
    } else if (from.size() == 1) {
        *to = from.front();
    }
}

[[gnu::always_inline]] inline void copyUnits(char16_t* to, Text from, Text more) {
    copyUnits(to, from);
    if (!more.empty()) copyUnits(to + from.size(), more);
}

// The first one from `at` on that passes; the text's length when none does. Most blocks of a long text have
// none, which vector code sees at once.
template <class Test>
size_t findUnit(Text text, size_t at, Test passes) {
    constexpr size_t kBlock = 32;
    const auto blockHasSome = [&](size_t start) {
        char16_t some = 0;
        // Goes through the whole block without leaving early, which is what lets the compiler use
        // vector code.
        for (size_t i = 0; i < kBlock; ++i) some |= passes(text[start + i]);
        return some != 0;
    };
    const auto search = [&](size_t end) {
        while (at < end && !passes(text[at])) ++at;
        return at < end;
    };
    // The first 32 units are tried one by one, as a hit is often near. Then whole blocks without a
    // hit are skipped, and the last search finds the exact place in the block that has one, or
    // runs to the end.
    if (search(std::min(at + kBlock, text.size()))) return at;
    while (at + kBlock <= text.size() && !blockHasSome(at)) at += kBlock;
    search(text.size());
    return at;
}

// -1 when there is none.
int32_t findLetter(Text text, size_t at, char16_t letter) {
    const __m128i wanted = _mm_set1_epi16(int16_t(letter));
    for (constexpr size_t kStep = sizeof wanted / sizeof letter; at + kStep <= text.size(); at += kStep) {
        const __m128i units = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text.data() + at));
        const auto found = uint32_t(_mm_movemask_epi8(_mm_cmpeq_epi16(units, wanted)));
        // The mask has two bits for each unit: a hit in the fourth unit sets bits 6 and 7, and 6 /
        // 2 gives 3.
        if (found) return int32_t(at + std::countr_zero(found) / sizeof letter);
    }
    while (at < text.size() && text[at] != letter) ++at;
    return at < text.size() ? int32_t(at) : -1;
}

// Texts of the first 255 codes keep their own rule: the micro sign has no capital there.
char16_t upperLatin1(char16_t unit) {
    // Capital and small letters differ by 0x20 here: 0xE9 becomes 0xC9. The division sign 0xF7 is
    // no letter. 255 would fit the test but has its capital elsewhere, so callers have to keep it
    // away.
    const bool small = (unit >= 'a' && unit <= 'z') || (unit >= 0xE0 && unit != 0xF7);
    return small ? unit ^ 0x20 : unit;
}

char16_t lowerLatin1(char16_t unit) {
    // 0xD7 is the multiplication sign, which stays.
    const bool capital = (unit >= 'A' && unit <= 'Z') || (unit >= 0xC0 && unit <= 0xDE && unit != 0xD7);
    return capital ? unit ^ 0x20 : unit;
}

template <char16_t (*mapLatin1)(char16_t), char16_t (*mapAny)(char16_t)>
String* mapCase(String* source) {
    // From the first unit of 255 or more on, `mapAny` takes over for whatever is not ASCII, also
    // for units below 255 that follow.
    constexpr char16_t kFirstBeyondLatin1Rule = 255;
    const Text text = source->view();
    size_t at = 0;
    while (at < text.size() && text[at] < kFirstBeyondLatin1Rule && mapLatin1(text[at]) == text[at]) ++at;
    if (at == text.size()) return source;

    if (text.size() == 1 && text[0] < 0x80) {
        // A single ASCII letter goes through fromChars(), which may have it ready.
        const char16_t mapped = mapLatin1(text[0]);
        return String::fromChars(source->gc(), {&mapped, 1});
    }
    String* result = String::withLength(source->gc(), text.size());
    char16_t* out = result->getBuffer();
    text.copy(out, at);
    for (; at < text.size() && text[at] < kFirstBeyondLatin1Rule; ++at) out[at] = mapLatin1(text[at]);
    for (; at < text.size(); ++at) out[at] = text[at] < 0x80 ? mapLatin1(text[at]) : mapAny(text[at]);
    // `mapAny` may have changed nothing. Then the caller gets the source, as above.
    return result->view() == text ? source : result;
}

}  // namespace

StringChars* StringChars::create(GC* gc, uint64_t capacity) {
    // Every text that needs a block comes through here, so this is where one that is too long
    // ends. The test has to come before the size is cut to 32 bits.
    if (capacity > String::kMaxLength) throwOutOfMemory(gc);
    GCLayout::reapIfDue(gc);
    void* block = gc->alloc(uint32_t(sizeof(StringChars) + capacity * sizeof(char16_t)), 0);
    if (!block) throwOutOfMemory(gc);
    // The collector's block may be larger than asked for, and the surplus counts as capacity.
    // Nobody shares the block yet; sharing() or String::moveTo() counts the first.
    const uint32_t usable = (GC::blockSize(block) - sizeof(StringChars)) / sizeof(char16_t);
    return new (block) StringChars{0, std::min(usable, String::kMaxLength), 0};
}

// --- Making

String* String::makeShort(GC* gc, uint32_t length) {
    GCLayout::reapIfDue(gc);
    // `length` must not be above kMaxShort. The caller fills in the units.
    void* block = length <= 4   ? allocString<4>(gc)
                  : length <= 8 ? allocString<8>(gc)
                                : allocString<kMaxShort>(gc);
    auto* string = ::new (block) String(length);
    // That `units_` points right behind the String is also the mark by which the destructor and
    // rememberTwin() know such a text.
    string->units_ = toWord(string + 1);
    if (!gc->core->hooks) GCLayout::noteHoldingNothing(*string);  // a sampler wants to hear of its end
    return string;
}

inline StringChars* String::block() const {
    // Only for texts that lie in a StringChars. From the start of a block its head is found by
    // subtraction; a text that begins further in has to ask the collector.
    if (startsBlock_) return fromWord<StringChars>(units_ - sizeof(StringChars));
    return static_cast<StringChars*>(GC::findContainer(getData()));
}

String::~String() {
    // Units that lie in the String itself go with it.
    if (units_ == toWord(this + 1)) return;
    StringChars* const block = this->block();
    if (!--block->sharers) freeUnlessPinned(block);
}

// The collector knows long texts by whole pointers. `units_` is one: twin_ behind it is 0 there.
String* String::sharing(StringChars* block, Text units, GC* gc) {
    auto* string = ::new (allocString<0>(gc)) String(uint32_t(units.size()));
    string->units_ = toWord(units.data());
    // Spares block() the search for the container later.
    string->startsBlock_ = units.data() == block->units();
    ++block->sharers;
    // The collector may be marking already, so it has to hear of the new reference to the block.
    if (GC::marking()) [[unlikely]]
        gc->markStored(string, block);
    return string;
}

String* String::withLength(GC* gc, uint64_t length) {
    if (length <= kMaxShort) return makeShort(gc, uint32_t(length));
    StringChars* block = StringChars::create(gc, length);
    // The whole length counts as used at once, though the caller has still to write it. Whatever
    // is appended later goes behind it.
    block->used = uint32_t(length);
    return sharing(block, {block->units(), block->used}, gc);
}

String* String::fromChars(GC* gc, Text units) {
    if (units.size() == 1 && units[0] < OrkCore::kCachedChars) {
        // The entry may still be null; then a new String is made.
        if (String* letter = gc->core->charStrings[units[0]]) return letter;
    }
    String* string = withLength(gc, units.size());
    copyUnits(string->getBuffer(), units);
    return string;
}

String* String::fromUTF8(GC* gc, std::string_view bytes) {
    // Goes over the bytes twice: utf8Length() counts the units that they will need, and then they
    // are written.
    String* string = withLength(gc, UnicodeUtils::utf8Length(bytes));
    UnicodeUtils::utf8ToUtf16(bytes, string->getBuffer());
    return string;
}

String* String::fromInt(GC* gc, int32_t value) {
    return fromChars(gc, NumberText::ofInteger(value));
}

String* String::fromDouble(GC* gc, double value) {
    return fromChars(gc, NumberText(value));
}

String* String::concat(String* left, String* right) {
    if (left->empty()) return right;
    if (right->empty()) return left;
    const Text head = left->view(), tail = right->view();
    // A tail that is short, or no longer than the head, is copied behind the head. Only a long
    // tail with a shorter head goes on, so that a text built from its end does not copy everything
    // each time.
    if (tail.size() <= std::max<size_t>(head.size(), kMaxShort)) return append(left, tail);

    StringChars* block = right->block();
    const uint32_t length = left->length() + right->length();
    auto start = uint32_t(tail.data() - block->units());
    // The room in front can be taken when this text is the foremost in its block and the head fits
    // in behind the stored start. Had another text been put in front before, the stored start
    // would differ, and writing there would destroy it.
    const bool frontIsFree = (block->capacity & kGrowsInFront) && startOfText(block) == start &&
                             head.size() + kUnitsOfStart <= start;
    if (!frontIsFree) {
        constexpr uint32_t kShareOfRoom = 8;  // few such texts get more
        // A head of 300 and a tail of 500 make 800 units, so `room` is 102 and the block is asked
        // for 1004. The tail goes to 402 and the head to 102, which leaves 100 units in front,
        // besides the two that hold the start.
        const uint32_t room = length / kShareOfRoom + kUnitsOfStart;
        // Room on both sides would exceed the limit, while the text alone may still fit.
        if (uint64_t{length} + 2 * room > kMaxLength) return append(left, tail);
        block = StringChars::create(right->gc(), length + 2 * room);
        start = room + left->length();
        block->used = start + uint32_t(tail.copy(block->units() + start, tail.size()));
        block->capacity |= kGrowsInFront;
    }
    start -= uint32_t(head.copy(block->units() + start - head.size(), head.size()));
    // From now on the old text is no longer the foremost, so a second concat() with it makes a new
    // block.
    startOfText(block) = start;
    return sharing(block, {block->units() + start, length}, right->gc());
}

// Its used part ends with this text.
[[gnu::always_inline]] inline StringChars* String::blockWithRoomFor(size_t count) const {
    if (length_ > kMaxShort) {
        StringChars* const block = this->block();
        // If the used part does not end with this text, units of another one stand behind it, and
        // the text has to be copied. The flag is taken off `capacity` before counting.
        if (getData() + length_ == block->units() + block->used &&
            count <= (block->capacity & ~kGrowsInFront) - block->used) {
            return block;
        }
    }
    return copyWithRoomFor(count);
}

// Leaves `left` as it was. The new String may share its block and simply reach further.
String* String::append(String* left, Text tail, Text more) {
    GC* gc = left->gc();
    const Text head = left->view();
    const uint64_t added = tail.size() + more.size(), length = head.size() + added;
    if (length <= kMaxShort) {
        String* string =
            makeShort(gc, std::min(2 * uint32_t(length), kMaxShort));  // mostly something follows
        // The block has room for more, but the text is only as long as this.
        string->length_ = uint32_t(length);
        copyUnits(string->getBuffer(), head);
        copyUnits(string->getBuffer() + head.size(), tail, more);
        return string;
    }
    StringChars* block = left->blockWithRoomFor(added);
    copyUnits(block->units() + block->used, tail, more);
    block->used += uint32_t(added);
    // The new text is the last `length` units of the used part: 40 used units and 5 more give 45,
    // and a text of 45 starts at 0. `used` must have grown before this.
    return sharing(block, {block->units() + block->used - length, length}, gc);
}

// Changes `text` itself where it can, so the caller must not need the old text any more. It has to
// go on with the returned String, which may be another.
String* String::grow(String* text, Text tail, Text more) {
    const uint64_t added = tail.size() + more.size(), length = text->length() + added;
    // An interned text is found by its contents and must keep them.
    if (text->interned_) return append(text, tail, more);
    // The twin has the old contents. For a text that moves to a block, this word must be 0 anyway.
    text->twin_ = 0;
    if (length <= kMaxShort) {
        // The String's own block may have room left, as append() asks for twice the length.
        if (sizeof(String) + length * sizeof(char16_t) > GC::blockSize(text)) return append(text, tail, more);
        copyUnits(text->getBuffer() + text->length(), tail, more);
    } else {
        // `before` is the block that moveTo() has to give back; null when the units were in the
        // String itself.
        StringChars *const before = text->length() > kMaxShort ? text->block() : nullptr,
                           *const block = text->blockWithRoomFor(added);
        copyUnits(block->units() + block->used, tail, more);
        block->used += uint32_t(added);
        if (block != before) text->moveTo(block, before);
    }
    // Set after the copying, as the steps above find the end of the text by the old length.
    text->length_ = uint32_t(length);
    // The tail may bring half a surrogate pair, so isWellFormed() has to look again.
    text->wellFormed_ = false;
    return text;
}

// It starts the new block. The old one may hold what has just been put behind it.
void String::moveTo(StringChars* block, StringChars* before) {
    // Until now the String may have been noted as holding nothing. From here on it has a block to
    // give back.
    GCLayout::noteHolding(*this);
    units_ = toWord(block->units());
    startsBlock_ = true;
    ++block->sharers;
    if (GC::marking()) [[unlikely]]
        gc()->markStored(this, block);
    // Only after the copying, and only when no other text shares the old block.
    if (before && !--before->sharers) GC::free(before);
}

[[gnu::noinline]] StringChars* String::copyWithRoomFor(size_t count) const {
    const Text head = view();
    const uint64_t length = head.size() + uint64_t{count};
    // Spare room is for texts that grow by little: 100 units and 20 more get 240, but 20 and 100
    // more get just 120.
    auto* block = StringChars::create(gc(), head.size() >= count ? withRoomToSpare(length) : length);
    copyUnits(block->units(), head);
    block->used = uint32_t(head.size());
    return block;
}

String* String::substring(uint32_t start, uint32_t count) {
    // substr() must not start beyond the end, so `start` is limited; a `count` that is too large
    // it cuts itself.
    const Text part = view().substr(std::min(start, length()), count);
    if (part.size() == length()) return this;
    // Short parts are copied, so that a token does not keep a whole document alive.
    if (part.size() <= kMaxShort) return fromChars(gc(), part);
    // A long part shares the block without copying. If the whole was well formed, a cut through a
    // surrogate pair can harm only the first or the last unit, so those two tell whether the part
    // is.
    String* const rest = sharing(block(), part, gc());
    // Scripts that cut one token after another from a text search each rest anew.
    rest->wellFormed_ = wellFormed_ && !UnicodeUtils::isLowSurrogate(part.front()) &&
                        !UnicodeUtils::isHighSurrogate(part.back());
    return rest;
}

// --- Reading

std::string String::toUTF8() const {
    // utf16Length() gives the number of UTF-8 bytes that the units need.
    std::string bytes(UnicodeUtils::utf16Length(view()), '\0');
    UnicodeUtils::utf16ToUtf8(view(), bytes.data());
    return bytes;
}

bool String::equalsLatin1(std::string_view ascii) const {
    // The bytes are taken as signed, so one from 0x80 on is negative and equals no unit: 0xE9
    // would be -23, against 233.
    return std::ranges::equal(view(), ascii, [](char16_t unit, signed char byte) { return unit == byte; });
}

int32_t String::compare(const String* other) const {
    const Text a = view(), b = other->view();
    const size_t common = std::min(a.size(), b.size());
    size_t at = 0;
    for (constexpr size_t kStep = sizeof(uint64_t) / sizeof(char16_t); at + kStep <= common; at += kStep) {
        uint64_t inA, inB;
        std::memcpy(&inA, a.data() + at, sizeof inA);
        std::memcpy(&inB, b.data() + at, sizeof inB);
        if (inA == inB) continue;
        // The first unit lies in the lowest bits. If the lowest different bit is one of 32 to 47,
        // the third unit differs, and the result is the difference of the two units.
        at += std::countr_zero(inA ^ inB) / 16;
        return a[at] - b[at];
    }
    for (; at < common; ++at) {
        if (a[at] != b[at]) return a[at] - b[at];
    }
    // With all common units equal, the shorter text comes first.
    return (a.size() > b.size()) - (a.size() < b.size());
}

bool String::isWhitespace() const {
    return std::ranges::all_of(view(), isXMLSpace);
}

bool String::isWellFormed() {
    // Only a yes is remembered; false means that it is not known.
    if (wellFormed_) return true;
    const Text text = view();
    const auto isHalf = [](char16_t unit) { return UnicodeUtils::isSurrogate(unit); };
    // Goes from one surrogate to the next and passes over whole pairs. One that does not begin a
    // pair ends the search.
    for (size_t at = 0; (at = findUnit(text, at, isHalf)) < text.size(); at += 2)
        if (!UnicodeUtils::isPairAt(text, at)) return false;
    wellFormed_ = true;
    return true;
}

int32_t String::indexOf(Text wanted, int32_t start) const {
    const Text text = view();
    // A start before the text counts as 0, and one behind it as its end, where an empty text is
    // still found.
    size_t at = std::clamp<int32_t>(start, 0, length());
    if (wanted.empty()) return int32_t(at);
    if (wanted.size() == 1) return findLetter(text, at, wanted[0]);
    OrkCore& core = *GC::of(this)->core;
    const auto isFirst = [first = wanted.front()](char16_t unit) { return unit == first; };
    for (; at + wanted.size() <= text.size(); ++at) {
        // May return the text's length; then the comparison below fails and the loop ends.
        at = findUnit(text, at, isFirst);
        core.checkInterrupt();  // a long text may begin to stand at each place
        if (text.substr(at).starts_with(wanted)) return int32_t(at);
    }
    return -1;
}

int32_t String::lastIndexOf(Text wanted, int32_t start) const {
    const Text text = view();
    if (start < 0 || wanted.size() > text.size()) return -1;
    OrkCore& core = *GC::of(this)->core;
    // One more than the last place that is possible, as the loop subtracts first. For "bc" in
    // "abcabc" from 10 on, this is 5, and the first place tried is 4.
    size_t at = std::min(size_t(start), text.size() - wanted.size()) + 1;
    while (at--) {
        // An empty text skips this test and is found at once, at `start` or at the text's end.
        if (!wanted.empty() && text[at] != wanted.front()) continue;
        core.checkInterrupt();
        if (text.substr(at).starts_with(wanted)) return int32_t(at);
    }
    return -1;
}

String* String::toUpperCase() {
    return mapCase<upperLatin1, upperCaseOf>(this);
}

String* String::toLowerCase() {
    return mapCase<lowerLatin1, lowerCaseOf>(this);
}

void String::markInterned() {
    constexpr uint32_t kIntegerAtomLimit = 0x10000000;
    interned_ = true;
    const std::optional<uint32_t> index = toArrayIndex(view());
    // Stored plus one, so that 0 can mean that there is no index: "7" gives 8, while "07" gives 0.
    indexPlusOne_ = index && *index < kIntegerAtomLimit ? *index + 1 : 0;
}

void String::rememberTwin(String* interned) {
    // Only texts that have their units in themselves remember a twin. In the others the word has
    // to stay 0 for the collector.
    if (units_ != toWord(this + 1)) return;
    twin_ = toWord(interned);
    if (GC::marking()) gc()->markStored(this, interned);
}

uint64_t String::size() const {
    // Counts the full length even when the units are shared, so two texts in one block both report
    // them.
    return sizeof(String) + uint64_t{length()} * sizeof(char16_t);
}

std::optional<uint32_t> toArrayIndex(Text text) {
    constexpr size_t kMaxDigits = 10;
    // An index has one spelling only: "0" is one, but "00" and "07" are not.
    if (text.empty() || text.size() > kMaxDigits || (text[0] == '0' && text.size() > 1)) return {};
    // Ten digits may exceed 32 bits, so 64 are needed until the test below. The largest index is
    // 4294967294.
    uint64_t index = 0;
    for (const char16_t unit : text) {
        if (unit < '0' || unit > '9') return {};
        index = index * 10 + (unit - '0');
    }
    if (index >= UINT32_MAX) return {};
    return uint32_t(index);
}

// --- StringBuilder

StringBuilder& StringBuilder::append(std::string_view latin1) {
    // The bytes are taken as unsigned, so 0xE9 becomes the unit 0xE9.
    std::ranges::transform(latin1, extend(latin1.size()), [](unsigned char byte) { return byte; });
    return *this;
}

StringBuilder& StringBuilder::appendCodePoint(uint32_t code) {
    // A code beyond 0xFFFF takes two units: 0x1F600 becomes 0xD83D and 0xDE00.
    if (code <= 0xFFFF) return append(char16_t(code));
    return append(UnicodeUtils::highSurrogateOf(code)).append(UnicodeUtils::lowSurrogateOf(code));
}

StringBuilder& StringBuilder::appendNumber(double value) {
    return append(Text(NumberText(value)));
}

// The old block is left to the collector: what is being appended may lie in it.
void StringBuilder::grow(uint64_t count) {
    // Makes room for `count` more units but does not count them in `length_`.
    StringChars* block = StringChars::create(gc_, withRoomToSpare(length_ + count));
    view().copy(block->units(), length_);
    block_ = block;
    units_ = block->units();
    capacity_ = block->capacity;
}

String* StringBuilder::finish() {
    // While building, only `length_` is kept up to date. The block has to know it before a String
    // shares it, as later appending starts at `used`.
    if (block_) block_->used = length_;
    // A block is handed over without copying; units that still lie in the builder itself are
    // copied.
    String* string = block_ ? String::sharing(block_, view(), gc_) : String::fromChars(gc_, view());
    // The String has the block now, so the builder must let go of it. It is empty again and can be
    // used for the next text.
    block_ = nullptr;
    units_ = local_;
    length_ = 0;
    capacity_ = kLocalUnits;
    return string;
}

}  // namespace ork2
