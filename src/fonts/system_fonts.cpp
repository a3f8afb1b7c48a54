/*
 * Finds fonts of the platform by name and style, and picks substitutes for characters that a font
 * lacks. SystemFontCache opens each request through the host layer and owns the resulting fonts,
 * so the pointers given out here belong to it. FallbackFontTable holds ordered lists of names by
 * script and locale and opens them through that cache, leaving it to the caller's `accepts` to
 * judge each candidate. registerFallbackFonts() fills the lists, and has to run before a search
 * can find anything in them.
 */
#include "fonts/system_fonts.h"

#include <algorithm>
#include <array>

#include "platform/host/font_file.h"

namespace fonts {
namespace {

constexpr const char* kEmojiFont = "sans-und-zsye";  // what the system prefers for them

std::unique_ptr<SfntFont> openSystemFont(FontError& error, const SystemFontCache::Request& request) {
    const host::FontId family = host::findFont(request.name.c_str());
    if (family == host::kNoFont) return nullptr;
    const host::FontId id = host::styledFont(family, request.style);
    // The font refers to these bytes in place. Nodes of a map do not move, so tables loaded early
    // stay where they are while others are added.
    std::map<Tag, std::vector<uint8_t>> tables;
    const auto loadTable = [&](Tag name) {
        const auto [table, isNew] = tables.try_emplace(name);
        if (isNew) table->second = host::fontTable(id, name);
        return table->second.empty() ? FontTable() : FontTable(table->second);
    };
    // A table asked for here stays in the map, so loadTables() gets it without a second call to
    // the host.
    const auto hasTable = [&](Tag name) { return loadTable(name).has_value(); };
    // Outlines, or the list of pictures in colour.
    if (std::ranges::none_of(std::array{tag("glyf"), tag("CFF "), tag("CBLC")}, hasTable)) return nullptr;
    auto font = SfntFont::loadTables(error, loadTable);
    if (!font) return nullptr;
    font->platformFont = id;
    font->style = request.style;
    // Moving a vector hands over its buffer, so what the font refers to remains valid.
    for (auto& [name, bytes] : tables) font->ownedTables.push_back(std::move(bytes));
    return font;
}

}  // namespace

const SfntFont* SystemFontCache::findOrOpen(FontError& error, std::string_view name, int style) {
    Request request{std::string(name), style};
    if (const auto known = fonts_.find(request); known != fonts_.end()) return known->second.get();
    auto font = openSystemFont(error, request);
    // A name that the system lacks is stored as null and not searched for again. A font that
    // failed with an error is not stored, so the next request tries it anew.
    return failed(error) ? nullptr : (fonts_[std::move(request)] = std::move(font)).get();
}

const SystemFontCache::Request* SystemFontCache::findByFont(const SfntFont& font) const {
    for (const auto& [request, cached] : fonts_)
        if (cached.get() == &font) return &request;
    return nullptr;
}

const std::vector<std::string>& SystemFontCache::namesWith(char32_t c) {
    constexpr size_t kMostKept = 4096;
    // Clearing ends the life of lists returned earlier, so a caller must be done with one before
    // asking for the next. The test comes before the search, so even a known character can trigger
    // it.
    if (namesByCharacter_.size() >= kMostKept) namesByCharacter_.clear();
    const auto [entry, isNew] = namesByCharacter_.try_emplace(c);
    if (isNew) entry->second = host::fontFamiliesWith(c);
    return entry->second;
}

void FallbackFontTable::add(Script script, const Locale& locale, std::string name) {
    // Locales are compared by address, so a search must come with the same objects that were
    // registered. The order of adding is the order of preference.
    names_[{script, &locale}].push_back(std::move(name));
}

const SfntFont* FallbackFontTable::open(const std::string& name, int style, const Accepts& accepts) const {
    // A font that cannot be opened counts as one that does not suit, and the search goes on.
    FontError ignored = FontError::kNone;
    const SfntFont* const font = cache_.findOrOpen(ignored, name, style);
    return font && accepts(*font) ? font : nullptr;
}

const SfntFont* FallbackFontTable::findListed(Script script, const Locale& locale, int style,
                                              const Accepts& accepts) const {
    // The locale's own names come first, then those of its parents up to the root.
    for (const Locale* step = &locale; step; step = step->parent()) {
        const auto names = names_.find({script, step});
        if (names == names_.end()) continue;
        for (const std::string& name : names->second) {
            // The bold and italic members of many families have fewer scripts than the plain one. Those for
            // common signs have not, and are too large to be opened twice.
            for (const int nearest : {style, style & host::kBold, 0}) {
                // Bold italic falls back to bold and then to plain; italic alone goes straight to
                // plain. For kCommon only the style asked for is tried.
                if (nearest != style && script == Script::kCommon) break;
                if (const SfntFont* const font = open(name, nearest, accepts)) return font;
            }
        }
    }
    return nullptr;
}

const SfntFont* FallbackFontTable::find(char32_t c, Script script, const Locale& locale, int style,
                                        const Accepts& accepts) const {
    // The lists are searched without looking at `c`, so `accepts` has to check that the font has
    // it. Only the last step asks the system about the character itself, and then takes the plain
    // style.
    if (const SfntFont* const font = findListed(script, locale, style, accepts)) return font;
    if (const SfntFont* const font = findListed(Script::kCommon, Locale::root(), style, accepts)) return font;
    // A sign may stand beside letters of a script that does not use it, as the full stop of Hindi does behind
    // a Latin word.
    for (const std::string& name : cache_.namesWith(c))
        if (const SfntFont* const font = open(name, 0, accepts)) return font;
    return nullptr;
}

const SfntFont* FallbackFontTable::findEmoji(const Accepts& accepts) const {
    return open(kEmojiFont, 0, accepts);
}

// The platform layer has stand-ins for these names.
void registerFallbackFonts(FallbackFontTable& table) {
    using enum Script;
    const Locale& root = Locale::root();
    table.add(kCanadianAboriginal, root, "Euphemia UCAS");
    table.add(kCherokee, root, "Plantagenet Cherokee");
    table.add(kHangul, root, "AppleGothic");
    for (const Script script : {kCyrillic, kGreek, kHebrew, kLatin}) {
        table.add(script, root, "Geneva");
        table.add(script, root, "Lucida Grande");
    }
    // Japanese and Chinese share characters but draw them differently, so the locale decides
    // first. The name at the root serves other locales and stands in when a locale's own font is
    // not accepted.
    for (const Script script : {kHan, kHiragana, kKatakana}) {
        table.add(script, Locale::parse("ja"), "ヒラギノ明朝 Pro W3");
        table.add(script, Locale::parse("zh_CN"), "儷黑 Pro");
        table.add(script, Locale::parse("zh_TW"), "Hei");
        table.add(script, root, "华文黑体");
    }
    constexpr std::pair<Script, const char*> kByLanguage[] = {
        {kArabic, "sans-ar"},   {kArmenian, "sans-hy"}, {kBengali, "sans-bn"},  {kDevanagari, "sans-hi"},
        {kEthiopic, "sans-am"}, {kGeorgian, "sans-ka"}, {kGujarati, "sans-gu"}, {kGurmukhi, "sans-pa"},
        {kKannada, "sans-kn"},  {kKhmer, "sans-km"},    {kLao, "sans-lo"},      {kMalayalam, "sans-ml"},
        {kMyanmar, "sans-my"},  {kOriya, "sans-or"},    {kSinhala, "sans-si"},  {kTamil, "sans-ta"},
        {kTelugu, "sans-te"},   {kThaana, "sans-dv"},   {kThai, "sans-th"},     {kTibetan, "sans-bo"},
    };
    // Fonts for the first language of a script may lack letters of the others.
    constexpr std::tuple<Script, const char*, const char*> kOtherLanguages[] = {
        {kArabic, "fa", "sans-fa"},     {kArabic, "ur", "sans-ur"},      {kArabic, "ug", "sans-ug"},
        {kArabic, "ps", "sans-ps-af"},  {kBengali, "as", "sans-as"},     {kDevanagari, "mr", "sans-mr"},
        {kDevanagari, "ne", "sans-ne"}, {kEthiopic, "ti", "sans-ti-er"}, {kTibetan, "dz", "sans-dz"},
        {kLatin, "vi", "sans-vi"},      {kLatin, "yo", "sans-yo"},
    };
    // These go in first, so at the root Arabic tries sans-ar before sans-fa and sans-ur, while a
    // Persian locale begins with sans-fa.
    for (const auto& [script, name] : kByLanguage) table.add(script, root, name);
    for (const auto& [script, language, name] : kOtherLanguages) {
        // Where parse() returns the root itself, this step is skipped, or the name would stand in
        // the root's list twice.
        if (const Locale& own = Locale::parse(language); &own != &root) table.add(script, own, name);
        table.add(script, root, name);
    }
    // find() turns to this list for any script whose own names fail. The emoji font is last, so
    // that the text fonts before it are preferred for signs they have too.
    for (const char* name : {"Lucida Sans Unicode", "华文黑体", "Osaka", "AppleGothic", "Hei", kEmojiFont})
        table.add(kCommon, root, name);
}

}  // namespace fonts
