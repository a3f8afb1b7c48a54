/*
 * Measures and places text in a device font, and keeps the platform's answers for each font. A
 * text made only of characters that stand alone is put together from stored single letters. Any
 * other text goes to the platform as a whole, since its characters may change each other's place
 * or width. The store is static and has no lock, which is why the public methods assert the script
 * thread.
 */
#include "fonts/device_font.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <map>
#include <string>
#include <unordered_map>

#include "fonts/unicode/unicode.h"
#include "foundation/numbers.h"
#include "memory/script_thread.h"

namespace {

// Latin letters look the same and are as wide wherever they stand: texts of them need no layout.
constexpr char16_t kLatinEnd = 0x250;
bool standsAlone(char16_t c) {
    // The gaps leave out the control characters, 0x00 to 0x1F and 0x7F to 0x9F. A text with a tab
    // or a line break in it therefore goes to the platform as a whole.
    return (c >= 0x20 && c < 0x7F) || (c >= 0xA0 && c < kLatinEnd);
}

host::TextLine layOutByPlatform(const DeviceFont& font, std::u16string_view text) {
    return host::layoutText(font.id, font.size, font.style, text.data(), static_cast<int>(text.size()));
}

host::TextLine layOutSpaced(const DeviceFont& font, std::u16string_view text, int32_t letterSpacing) {
    host::TextLine line = layOutByPlatform(font, text);
    if (letterSpacing == 0) return line;
    // One entry for each UTF-16 unit, since the glyphs refer to units. With the letters a, mark, b
    // from left to right the entries become 0, 0, 1: the mark takes the count of its letter, and
    // only b moves.
    std::vector<int32_t> before(text.size());  // how many letters stand to the left of each, or of a mark's
    int32_t count = 0;
    const auto pass = [&](size_t at, bool runsLeft) {
        const bool isMark = fonts::Unicode::isMark(text[at]);
        // A mark has been preceded by its letter, which is already counted, hence the step back by
        // one. A mark at the very start would get -1, which the lower bound of 0 prevents.
        before[at] = std::max(isMark && !runsLeft ? count - 1 : count, 0);
        count += !isMark;
    };
    // Without a list of letters the order of the text is also the order from left to right.
    for (size_t at = 0; line.letters.empty() && at < text.size(); ++at) pass(at, false);
    for (host::PlacedLetter& letter : line.letters) {
        // The left edge moves before the letter is counted and the right edge after, so the
        // spacing becomes part of the letter's box. With a spacing of 3 and two letters before it,
        // a single letter moves by 6 on the left and by 9 on the right.
        letter.left = saturateToInt32(letter.left + int64_t{letterSpacing} * count);
        for (int at = letter.begin; at < letter.end; ++at) pass(size_t(at), letter.runsLeft);
        letter.right = saturateToInt32(letter.right + int64_t{letterSpacing} * count);
    }
    for (host::PlacedGlyph& glyph : line.glyphs)
        glyph.x += float(before[size_t(glyph.at)]) * float(letterSpacing);
    return line;
}

// What is known of one font.
class Measures {
  public:
    static Measures& of(const DeviceFont& font) {
        constexpr size_t kMostBytes = 4 << 20;
        static std::map<DeviceFont, Measures> all;
        // The size is checked only here, so the reference handed out stays valid while its user
        // adds entries. The next call may clear everything, so no reference may be kept beyond it.
        if (bytesInAll_ > kMostBytes) {
            all.clear();
            bytesInAll_ = 0;
        }
        return all.try_emplace(font, font).first->second;
    }
    // The table of letters lies inside the object, so a font costs its full size at once, before
    // anything is measured.
    explicit Measures(const DeviceFont& font) : font_(font) { bytesInAll_ += sizeof *this; }

    struct Letter {
        host::PlacedGlyph glyph;  // of no font when there is nothing to draw
        int32_t advance = -1;     // -1: not asked for yet
    };
    const Letter& letter(char16_t c) {
        // The character indexes the table directly and must lie below kLatinEnd; callers check
        // standsAlone first.
        Letter& letter = letters_[c];
        if (letter.advance >= 0) return letter;
        const host::TextLine line = layOutByPlatform(font_, {&c, 1});
        if (!line.glyphs.empty()) letter.glyph = line.glyphs[0];
        letter.advance = line.width;
        return letter;
    }

    int32_t width(std::u16string_view text) {
        constexpr size_t kLongestKept = 1023, kBytesOfEntry = 64;
        // Long texts are measured anew each time, as their keys would soon fill the store.
        if (text.size() > kLongestKept) return layOutByPlatform(font_, text).width;
        const auto [entry, isNew] = widths_.try_emplace(std::u16string(text));
        if (isNew) {
            entry->second = layOutByPlatform(font_, text).width;
            // An estimate: two bytes for each unit of the key and a flat sum for the rest. A text
            // of 100 units counts as 264 bytes.
            bytesInAll_ += 2 * text.size() + kBytesOfEntry;
        }
        return entry->second;
    }

  private:
    static inline size_t bytesInAll_ = 0;
    const DeviceFont font_;
    std::array<Letter, kLatinEnd> letters_;
    std::unordered_map<std::u16string, int32_t> widths_;
};

}  // namespace

int32_t countLetters(std::u16string_view text) {
    // Goes by UTF-16 units with the same test as layOutSpaced, so both agree on the number of
    // letters.
    return int32_t(std::ranges::count_if(text, [](char16_t c) { return !fonts::Unicode::isMark(c); }));
}

DeviceFont::Metrics DeviceFont::metrics(std::string_view names, int32_t sizeTwips, int movieVersion) const {
    assert(script_thread::isCurrent());
    const std::string_view name = findFirstInstalled(names).name;
    const std::optional<FontHeight> generic = genericFontHeight(name);
    FontHeight height = generic.value_or(FontHeight{});
    // Generic names bring their own heights, and the platform is asked only for other fonts. If it
    // has no answer, all metrics are zero.
    if (!generic && !host::fontHeight(id, &height.ascent, &height.descent)) return {};
    const auto pixels = [this](float part) {
        return saturateToInt32(int64_t(double(float(size) * part) + 0.5));
    };
    // Half the height comes from these rounded values, before any adjustment. For "_sans" at size
    // 12, 9.24 and 2.76 become 9 and 3, and the half height is 6.
    const int32_t ascent = pixels(height.ascent), descent = pixels(height.descent);
    return {movieVersion < 6 ? ascent : adjustGenericLineHeight(name, ascent, sizeTwips), descent,
            int32_t((int64_t{ascent} + descent) / 2)};
}

int32_t DeviceFont::measure(std::u16string_view text) const {
    assert(script_thread::isCurrent());
    Measures& measures = Measures::of(*this);
    if (!std::ranges::all_of(text, standsAlone)) return measures.width(text);
    // Summed in 64 bits and saturated once at the end, so a long text cannot overflow on the way.
    // Letter spacing is not part of the result.
    int64_t width = 0;
    for (const char16_t c : text) width += measures.letter(c).advance;
    return saturateToInt32(width);
}

std::vector<host::PlacedGlyph> DeviceFont::layOut(std::u16string_view text, int32_t letterSpacing) const {
    assert(script_thread::isCurrent());
    if (!std::ranges::all_of(text, standsAlone)) return layOutSpaced(*this, text, letterSpacing).glyphs;
    Measures& measures = Measures::of(*this);
    std::vector<host::PlacedGlyph> glyphs;
    glyphs.reserve(text.size());
    // The stored glyph was placed as if alone, so the pen position is added to it. Letters without
    // a glyph, such as blanks, still move the pen: advances of 7 and 5 with a spacing of 1 put
    // three letters at 0, 8 and 14.
    int64_t x = 0;
    for (size_t at = 0; at < text.size(); ++at) {
        const auto& [glyph, advance] = measures.letter(text[at]);
        if (glyph.font != host::kNoFont)
            glyphs.push_back({glyph.font, glyph.glyph, glyph.x + float(x), glyph.y, static_cast<int>(at)});
        x += int64_t{advance} + letterSpacing;
    }
    return glyphs;
}

std::vector<host::PlacedLetter> DeviceFont::reorderedLetters(std::u16string_view text,
                                                             int32_t letterSpacing) const {
    assert(script_thread::isCurrent());
    // In such a text nothing changes places, and an empty list tells the caller so.
    if (std::ranges::all_of(text, standsAlone)) return {};
    return layOutSpaced(*this, text, letterSpacing).letters;
}
