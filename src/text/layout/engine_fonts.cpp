/*
 * Picks the font for a text from a list of family names, which is walked from left to right until
 * one is found among the movie's fonts or the device's. One object, made on first use, holds the
 * cache of device fonts, the table of fallbacks and four box fonts that answer when no name does.
 * Work starts with get, which asserts the script thread.
 */
#include "text/layout/engine_fonts.h"

#include <algorithm>
#include <cassert>

#include "display/drawing/engine_font.h"
#include "foundation/strings/byte_text.h"
#include "memory/script_thread.h"
#include "player/movie/tags.h"

namespace layout {
namespace {

std::string_view trimLeft(std::string_view text) {
    // A text of blanks alone gives npos, which substr would throw on; the smaller of the two makes
    // it an empty view.
    return text.substr(std::min(text.find_first_not_of(' '), text.size()));
}

// The next of a list of names with commas between them; the last one keeps the blanks behind it.
std::string_view takeName(std::string_view* list) {
    *list = trimLeft(*list);
    const size_t comma = list->find(',');
    std::string_view name = list->substr(0, comma);
    if (comma == list->npos) {
        *list = {};
        return name;
    }
    list->remove_prefix(comma + 1);
    // For a name of blanks alone npos + 1 wraps to 0, which leaves it empty.
    return name.substr(0, name.find_last_not_of(' ') + 1);
}

}  // namespace

std::string_view genericFontFamily(std::string_view name) {
    constexpr std::pair<std::string_view, std::string_view> kFamilies[] = {
        {"_sans", "Helvetica"}, {"_serif", "Times"}, {"_typewriter", "Courier"}};
    // ASCII case does not count: "_SANS" gives Helvetica too.
    for (const auto& [generic, family] : kFamilies)
        if (std::ranges::equal(name, generic, {}, lowerAscii, lowerAscii)) return family;
    return name;
}

EngineFonts& EngineFonts::get() {
    assert(script_thread::isCurrent());
    static EngineFonts fonts;
    return fonts;
}

EngineFonts::EngineFonts() {
    registerFallbackFonts(fallbacks);
    const fonts::FontBytes file = fonts::fallbackFontFile();
    // The index is the style itself, so resolve can pick a box font with its flags.
    for (size_t style = 0; style < boxes_.size(); ++style) {
        boxes_[style].tagCode = kTagFont4;
        boxes_[style].flags = uint8_t(style);
        boxes_[style].fontName = "";
        boxes_[style].data = file.data();
        boxes_[style].dataLength = uint32_t(file.size());
    }
}

const fonts::SfntFont& EngineFonts::resolve(const FontDescriptionRecord& description,
                                            const FindEmbedded& findEmbedded) {
    // Movie fonts and device fonts have flags of their own for bold and italic, so each lookup
    // builds its own set.
    const int embeddedStyle =
        (description.bold ? FontCharacter::kBold : 0) | (description.italic ? FontCharacter::kItalic : 0);
    const auto findInstalled = [&](std::string_view name) {
        const int style = (description.bold ? host::kBold : 0) | (description.italic ? host::kItalic : 0);
        fonts::FontError refused = fonts::FontError::kNone;
        return systemFonts.findOrOpen(refused, genericFontFamily(name), style);
    };
    std::string_view names = description.names;
    // An empty name ends the search, be the list used up or two commas adjacent: of "A,,B" only A
    // is tried.
    for (std::string_view name = takeName(&names); !name.empty(); name = takeName(&names)) {
        if (description.embedded) {
            FontCharacter* const found =
                findEmbedded(std::string(genericFontFamily(name)), uint8_t(embeddedStyle));
            if (EngineFont* const font = found ? EngineFont::of(*found) : nullptr) return font->sfnt();
        } else if (const fonts::SfntFont* const font = findInstalled(name)) {
            return *font;
        }
    }
    // As text fields do.
    if (const fonts::SfntFont* const font = description.embedded ? nullptr : findInstalled("_serif"))
        return *font;
    // Embedded text gets here without a look at the device's serif font.
    return EngineFont::of(boxes_[size_t(embeddedStyle)])->sfnt();
}

}  // namespace layout
