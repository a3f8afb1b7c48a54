/*
 * Turns the names a movie asks for into installed fonts. A list of names is tried from the front,
 * with generic names replaced by a family; then comes a default for the movie's version, encoding
 * or language, and last the default family. Lookups end in findDeviceFont, whose static map
 * remembers the answers without a lock. The table of generic names also serves the heights, which
 * are found by an entry's position in it.
 */
#include "fonts/font_names.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <string>

#include "foundation/geometry/point.h"
#include "foundation/strings/byte_text.h"

namespace {

constexpr std::string_view kDefaultFamily = "Times Roman", kGothic = "Osaka", kFixedGothic = "Osaka−等幅",
                           kMincho = "ヒラギノ明朝 Pro W3";
constexpr std::string_view kMinchoInShiftJis = "\x96\xBE\x92\xA9";

// The position of the first three entries is also their index into kGenericHeights and into the
// factors of kLineHeights. Moving one means moving it in all three tables.
constexpr struct {
    std::string_view name, family;
} kGenericFonts[] = {
    {"_sans", "Helvetica"},
    {"_serif", kDefaultFamily},
    {"_typewriter", "Courier"},
    {"_ゴシック", kGothic},
    {"_等幅", kFixedGothic},
    {"_明朝", kMincho},
    {"_\x83\x53\x83\x56\x83\x62\x83\x4E", kGothic},
    {"_\x93\x99\x95\x9D", kFixedGothic},
    {"_\x96\xBE\x92\xA9", kMincho},
};

// Each pair adds up to 1, so ascent and descent together fill the em before rounding.
constexpr FontHeight kGenericHeights[] = {{0.770f, 0.230f}, {0.750f, 0.250f}, {0.754f, 0.246f}};

// Rows must stand in rising order, because the search stops at the first that reaches the size.
// The last one has INT32_MAX, so the search cannot run past the end.
constexpr struct {
    int32_t upToPoints;
    double factors[std::size(kGenericHeights)];
} kLineHeights[] = {
    {6, {1.0, 1.15, 1.0}},
    {7, {1.2, 1.15, 1.25}},
    {8, {1.5, 1.34, 1.0}},
    {9, {1.12, 1.25, 1.125}},
    {10, {1.12, 1.15, 1.0}},
    {12, {1.375, 1.34, 1.34}},
    {13, {1.3, 1.2, 1.2}},
    {15, {1.18, 1.2, 1.2}},
    {16, {1.25, 1.25, 1.2}},
    {17, {1.15, 1.15, 1.15}},
    {18, {1.2, 1.15, 1.07}},
    {19, {1.3, 1.15, 1.122}},
    {20, {1.25, 1.15, 1.122}},
    {32, {1.166, 1.15, 1.122}},
    {48, {1.18, 1.2, 1.025}},
    {64, {1.18, 1.2, 1.05}},
    {72, {1.18, 1.18, 1.05}},
    {80, {1.16, 1.18, 1.05}},
    {INT32_MAX, {1.16, 1.18, 1.075}},
};

bool sameName(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, lowerAscii, lowerAscii);
}

std::string_view trimmed(std::string_view text) {
    // A text of blanks only gives npos here, which the minimum turns into the whole length. On the
    // empty rest the next search gives npos too, and adding 1 wraps it to 0, so the result is
    // empty.
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

// Those that have heights of their own stand first.
std::optional<size_t> westernGenericFont(std::string_view name) {
    for (size_t font = 0; font < std::size(kGenericHeights); ++font)
        if (sameName(name, kGenericFonts[font].name)) return font;
    return {};
}

bool isMincho(std::string_view name) {
    // The mark may stand anywhere in the name, but upper and lower case must agree.
    return std::ranges::any_of(std::initializer_list<std::string_view>{"Mincho", "明朝", kMinchoInShiftJis},
                               [&](std::string_view mark) { return name.find(mark) != name.npos; });
}

host::FontId findDefault(const DeviceFontRequest& request, std::string_view lastName) {
    // Up to version 5 the language is not looked at. kNoFont is no failure here: chooseDeviceFont
    // then takes the default family.
    if (request.movieVersion <= 5) return request.shiftJis ? findDeviceFont(kGothic) : host::kNoFont;
    switch (request.language) {
        case DeviceFontRequest::kJapanese: {
            const host::FontId font = findDeviceFont(isMincho(lastName) ? kMincho : kFixedGothic);
            return font != host::kNoFont ? font : findDeviceFont(kGothic);
        }
        case DeviceFontRequest::kKorean:
            return findDeviceFont("Seoul");
        case DeviceFontRequest::kSimplifiedChinese:
            return findDeviceFont("Beijing");
        case DeviceFontRequest::kTraditionalChinese:
            return findDeviceFont("Taipei");
        default:
            return host::kNoFont;
    }
}

}  // namespace

std::string_view mapGenericFontName(std::string_view name) {
    // The result points either into the static table or into the caller's text, so it must not
    // outlive the argument.
    for (const auto& generic : kGenericFonts)
        if (sameName(name, generic.name)) return generic.family;
    return name;
}

NamedFont findFirstInstalled(std::string_view names) {
    NamedFont font;
    while (!names.empty() && font.id == host::kNoFont) {
        const std::string_view part = names.substr(0, names.find(','));
        // One more than the part is removed to skip the comma. The last part has none, and the
        // minimum keeps the cut within the text: "Foo,_sans" loses 4 bytes, then 5.
        names.remove_prefix(std::min(part.size() + 1, names.size()));
        // Empty parts are passed over and do not replace the last name. The name kept is the one
        // asked for and not its family, since DeviceFont::metrics finds generic heights by it.
        if (const std::string_view name = trimmed(part); !name.empty())
            font = {name, findDeviceFont(mapGenericFontName(name))};
    }
    return font;
}

std::optional<FontHeight> genericFontHeight(std::string_view name) {
    const std::optional<size_t> font = westernGenericFont(name);
    return font ? std::optional(kGenericHeights[*font]) : std::nullopt;
}

int32_t adjustGenericLineHeight(std::string_view name, int32_t value, int32_t sizeTwips) {
    const std::optional<size_t> font = westernGenericFont(name);
    if (!font) return value;
    // A size between two rows takes the higher one: 11 uses the row for 12. There a value of 10
    // for "_sans" becomes 13.75, rounded to 14.
    const auto* row = kLineHeights;
    while (sizeTwips / kTwipsPerPixel > row->upToPoints) ++row;
    return static_cast<int32_t>(std::lround(row->factors[*font] * value));
}

host::FontId findDeviceFont(std::string_view name) {
    // Each run of text asks, and the platform walks all installed fonts for an answer.
    constexpr size_t kMostRemembered = 1024;
    // The transparent comparison lets a string_view be looked up without making a string first.
    static std::map<std::string, host::FontId, std::less<>> answers;
    if (const auto known = answers.find(name); known != answers.end()) return known->second;
    // When the map is full it is emptied as a whole, which spares keeping an order of use. kNoFont
    // is remembered like any other answer.
    if (answers.size() == kMostRemembered) answers.clear();
    const std::string text(name);
    return answers[text] = host::findFont(text.c_str());
}

host::FontId chooseDeviceFont(const DeviceFontRequest& request) {
    const NamedFont named = findFirstInstalled(request.names);
    if (named.id != host::kNoFont) return named.id;
    // With nothing installed, the name is the last of the list. It still decides between the two
    // Japanese styles.
    const host::FontId font = findDefault(request, named.name);
    return font != host::kNoFont ? font : findDeviceFont(kDefaultFamily);
}
