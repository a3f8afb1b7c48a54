#pragma once

#include <map>
#include <string>
#include <unordered_map>

#include "fonts/sfnt/sfnt_font.h"
#include "fonts/unicode/unicode.h"

// Installed fonts as the line-layout engine uses them: opened like fonts from movies, and shaped by us.
namespace fonts {

// Asks the platform once for each name and style, and keeps the fonts open.
class SystemFontCache {
  public:
    // Null, without an error, when nothing of that name with TrueType or CFF outlines is installed.
    const SfntFont* findOrOpen(FontError& error, std::string_view name, int style);

    struct Request {
        std::string name;  // UTF-8
        int style;         // host::kBold, host::kItalic
        auto operator<=>(const Request&) const = default;
    };
    const Request* findByFont(const SfntFont& font) const;

    const std::vector<std::string>& namesWith(char32_t c);  // of fonts that have it, the best first

  private:
    std::map<Request, std::unique_ptr<SfntFont>> fonts_;
    std::unordered_map<char32_t, std::vector<std::string>> namesByCharacter_;
};

// The fonts to try for characters that a text's own font lacks.
class FallbackFontTable {
  public:
    explicit FallbackFontTable(SystemFontCache& cache) : cache_(cache) {}

    void add(Script script, const Locale& locale, std::string name);

    using Accepts = std::function<bool(const SfntFont&)>;

    // For what begins with `c`: the first font that `accepts`, from the locale's own to those of the root,
    // then those for signs that all scripts use, and at last any that has `c`. Fonts are opened as they are
    // reached; those that do not open are passed over. `style` is that of the text's own font.
    const SfntFont* find(char32_t c, Script script, const Locale& locale, int style,
                         const Accepts& accepts) const;
    const SfntFont* findEmoji(const Accepts& accepts) const;  // only among the coloured ones

  private:
    const SfntFont* open(const std::string& name, int style, const Accepts& accepts) const;
    const SfntFont* findListed(Script script, const Locale& locale, int style, const Accepts& accepts) const;

    SystemFontCache& cache_;
    std::map<std::pair<Script, const Locale*>, std::vector<std::string>> names_;
};

void registerFallbackFonts(FallbackFontTable& table);

}  // namespace fonts
