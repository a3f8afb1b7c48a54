/*
 * Splits a style sheet into rules of selectors and declarations without judging the values, and
 * reads font lists and colours from such values. The list parsers share a Scanner, which eats a
 * view of the source from the front; the results are copies. parseCss() alternates readSelectors()
 * and readDeclarations() until the text ends, and an error in either discards the whole sheet.
 */
#include "text/classic/html/css_parser.h"

#include <algorithm>

#include "foundation/strings/byte_text.h"

namespace {

class Scanner {
  public:
    explicit Scanner(std::string_view text) : rest_(text) {}

    bool atEnd() const { return rest_.empty(); }
    bool take(char c) {
        if (!rest_.starts_with(c)) return false;
        rest_.remove_prefix(1);
        return true;
    }
    std::string_view takeUntil(std::string_view stops) {
        // The stop itself stays unread. If there is none, the count is npos and all the rest is
        // taken, which callers notice by atEnd().
        const std::string_view taken = rest_.substr(0, rest_.find_first_of(stops));
        rest_.remove_prefix(taken.size());
        return taken;
    }
    void skipSpaces() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\n\r"), rest_.size())); }
    void skip() {  // comments too
        for (skipSpaces(); rest_.starts_with("/*"); skipSpaces()) {
            const size_t end = rest_.find("*/", 2);
            rest_.remove_prefix(end == rest_.npos ? rest_.size() : end + 2);
        }
    }

  private:
    std::string_view rest_;
};

std::string camelCase(std::string_view name) {
    std::string out;
    for (size_t i = 0; i < name.size(); ++i) {
        const bool joins = name[i] == '-' && i + 1 < name.size();
        // At a joining "-" the index moves on to the next character: "font-size" becomes
        // "fontSize". A "-" at the very end stays.
        const char c = name[i += joins];
        out += joins && c >= 'a' && c <= 'z' ? char(c - 32) : c;
    }
    return out;
}

// Up to and with the "{", or to the end of the text. False: an error.
bool readSelectors(Scanner& text, CssRule* rule) {
    constexpr int kMost = 16;
    for (int count = 1;; ++count) {
        text.skip();
        const std::string_view name = text.takeUntil(" \t\n\r{,");
        // Blanks and comments may end the text, a name without "{" may not.
        if (text.atEnd()) return name.empty();
        if (count > kMost) return false;
        if (!name.empty()) rule->selectors.emplace_back(name);
        text.skip();
        if (text.take('{')) return true;
        // A blank does not join names: "a b {" is an error.
        if (!text.take(',')) return false;
    }
}

// The declarations of a rule, up to the "}".
bool readDeclarations(Scanner& text, int movieVersion, CssRule* rule) {
    while (!text.atEnd() && !text.take('}')) {
        // From version 8 on, blanks or comments may stand before the "}" of an empty rule.
        // Earlier, "{}" is accepted, but in "{ }" the brace is read as the start of a name.
        if (movieVersion >= 8) {
            text.skip();
            if (text.take('}')) break;
        } else {
            text.skipSpaces();
        }
        const std::string_view name = text.takeUntil(" \t\n\r:");
        text.skip();
        if (!text.take(':')) return false;
        text.skip();
        // A line break ends a value too, so the ";" may be missing there. A "}" is left for the
        // loop's condition.
        const std::string_view value = text.takeUntil("};\n\r");
        if (text.atEnd()) return false;
        text.take(';');
        text.skip();
        rule->declarations.emplace_back(camelCase(name), value);
    }
    return true;
}

std::string familyFor(std::string_view item) {
    constexpr std::pair<const char*, const char*> kGeneric[] = {
        {"sans-serif", "_sans"}, {"serif", "_serif"}, {"mono", "_typewriter"}};
    std::string name(item);
    for (const auto& [cssName, family] : kGeneric)
        if (equalsNoCase(name.c_str(), cssName)) return family;
    return name;
}

}  // namespace

std::optional<std::vector<CssRule>> parseCss(std::string_view source, int movieVersion) {
    std::vector<CssRule> rules;
    for (Scanner text(source); !text.atEnd();) {
        CssRule rule;
        if (!readSelectors(text, &rule) || !readDeclarations(text, movieVersion, &rule)) return {};
        rules.push_back(std::move(rule));
    }
    return rules;
}

std::string parseCssFontFamily(std::string_view source) {
    std::string list;
    for (Scanner text(source); !text.atEnd();) {
        text.skipSpaces();
        const char quote = text.take('"') ? '"' : text.take('\'') ? '\'' : '\0';
        const std::string_view item = text.takeUntil(quote ? std::string_view(&quote, 1) : ",");
        if (quote && text.take(quote)) text.skipSpaces();
        // The first malformed item ends the list, and the names before it are kept. Thus Arial,
        // "Times New Roman", serif gives "Arial,Times New Roman,_serif".
        if (item.empty() || !(text.take(',') || text.atEnd())) break;
        list += (list.empty() ? "" : ",") + familyFor(item);
    }
    return list;
}

std::optional<uint32_t> parseCssColor(std::string_view text) {
    if (text.size() != 7 || text[0] != '#') return {};
    uint32_t color = 0;
    for (const char c : text.substr(1)) {
        const int digit = hexDigitValue(c);
        if (digit < 0) return {};
        // Four bits per digit: "#FF8000" gives 0xFF8000, with no alpha.
        color = color << 4 | static_cast<uint32_t>(digit);
    }
    return color;
}
