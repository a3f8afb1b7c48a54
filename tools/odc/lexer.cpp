/*
 * Cuts source text into tokens by steadily shortening one view of what is still unread. Each step
 * skips blanks and comments, then takes a regular expression, an XML literal or a plain token;
 * which of them a "/" or "<" begins depends on the token before it, so tokens must be read in
 * order. XML literals are split into strings and embedded expressions, whose tokens come from the
 * same reading step, so the two call each other. Comments may leave expected trace lines with the
 * caller, and an error ends the reading by exception.
 */
#include "odc/lexer.h"

#include <algorithm>
#include <cctype>
#include <charconv>

#include "odc/letters.h"

namespace odc {
namespace {

// Longer signs first: the first one that fits is taken.
constexpr std::string_view kSigns[] = {
    ">>>=", "===", "!==", ">>>", "<<=", ">>=", "==", "!=", "<=", ">=", "&&", "||", "++", "--", "+=", "-=",
    "*=",   "/=",  "%=",  "&=",  "|=",  "^=",  "<<", ">>", "{",  "}",  "(",  ")",  "[",  "]",  ";",  ",",
    "<",    ">",   "+",   "-",   "*",   "/",   "%",  "&",  "|",  "^",  "!",  "~",  "?",  ":",  "=",  "."};

// Tried before kSigns, and only for OD3: otherwise "&&=" would be cut into "&&" and "=". Here too
// a longer sign precedes its own beginning, "..." before "..".
constexpr std::string_view kOd3Signs[] = {"...", "&&=", "||=", "..", ".<", "::", "@"};

// A value may begin behind these words, and behind every sign but the ones that follow them here.
constexpr std::string_view kWordsBeforeValues[] = {"return", "throw", "case", "typeof", "void",
                                                   "delete", "in",    "do",   "else"};
constexpr std::string_view kSignsEndingValues[] = {")", "]", "}", "++", "--", "*"};

bool isDigit(char c) {
    return c >= '0' && c <= '9';
}

// Beyond ASCII every character may stand in a name but these signs and blanks.
constexpr std::pair<char32_t, char32_t> kNoLetters[] = {
    {0x80, 0xA9},     {0xAB, 0xB4},     {0xB6, 0xB9},     {0xBB, 0xBF},     {0xD7, 0xD7},
    {0xF7, 0xF7},     {0x2000, 0x2BFF}, {0x3000, 0x3004}, {0x3008, 0x3020}, {0xFE00, 0xFE6F},
    {0xFEFF, 0xFF0F}, {0xFF1A, 0xFF20}, {0xFFF0, 0xFFFF}};

// The bytes of the letter that the text begins with; 0 when that is none.
size_t letterLength(std::string_view text) {
    if (text.empty()) return 0;
    const uint8_t first = uint8_t(text[0]);
    if (first < 0x80) return std::isalpha(first) || first == '_' || first == '$';
    const size_t length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
    if (first < 0xC0 || text.size() < length) return 0;
    // The mask keeps the payload of the first byte: 0x1F, 0x0F or 0x07 for lengths 2, 3 and 4. C3
    // A4 gives 3, then 3 << 6 | 0x24 = 0xE4, a letter.
    char32_t code = first & (0x7F >> length);
    for (char c : text.substr(1, length - 1)) code = code << 6 | (c & 0x3F);
    const bool isLetter = std::ranges::none_of(
        kNoLetters, [code](const auto& range) { return code >= range.first && code <= range.second; });
    return isLetter ? length : 0;
}

// A type of its own, so that endsInComment can tell this error from the others.
struct OpenComment : Error {
    explicit OpenComment(int line) : Error(line, "this comment has no end") {}
};

class Lexer {
  public:
    // `tab_` becomes 8 only if some line after the first begins with a tab and four blanks and
    // none begins with eight blanks; else it is 4.
    Lexer(std::string_view source, Language language, int line, bool byteStrings,
          std::vector<Expectation>* expected)
        : rest_(source),
          od3_(language == Language::kOd3),
          line_(line),
          lineStart_(source.data()),
          tab_(source.find("\n\t    ") == source.npos || source.find("\n        ") != source.npos ? 4 : 8),
          byteStrings_(byteStrings),
          expected_(expected) {}

    std::vector<Token> run() {
        do read();
        while (tokens_.back().kind != Token::End);
        return std::move(tokens_);
    }

  private:
    void read() {
        skipBlanks();
        // The first token of a line measures the indent, and later ones share it. Tokens made by
        // add keep an indent of 0.
        if (tokens_.empty() || tokens_.back().line != line_) indent_ = indentHere();
        if (od3_ && rest_.starts_with('/') && valueMayBegin()) return regExp();
        if (od3_ && rest_.starts_with('<') && valueMayBegin()) return xml();
        tokens_.push_back(next());
        tokens_.back().indent = indent_;
    }

    int indentHere() const {
        const std::string_view before(lineStart_, size_t(rest_.data() - lineStart_));
        // A tab is already counted as one byte, hence tab_ - 1: a tab and four blanks give 5 + 7 =
        // 12 when tab_ is 8.
        return int(before.size()) + (tab_ - 1) * int(std::ranges::count(before, '\t'));
    }

    void add(Token::Kind kind, std::string_view text) {
        tokens_.push_back({kind, std::string(text), 0, line_});
    }

    bool valueMayBegin() const {
        if (tokens_.empty()) return true;
        const Token& last = tokens_.back();
        if (last.kind == Token::Name) return std::ranges::count(kWordsBeforeValues, last.text) != 0;
        if (last.kind == Token::Sign) return std::ranges::count(kSignsEndingValues, last.text) == 0;
        // The expression in braces starts right behind XmlValue. Numbers, strings, regular
        // expressions and XmlEnd end a value, so a "/" divides there.
        return last.kind == Token::XmlValue;
    }

    std::string_view word() {
        size_t n = 0;
        for (size_t more = 1; more > 0 && n < rest_.size(); n += more)
            more = isDigit(rest_[n]) ? 1 : letterLength(rest_.substr(n));
        return take(n);
    }

    void regExp() {
        bool inClass = false;
        size_t end = 1;
        // A "/" inside "[ ]" does not end the pattern: /[/]a/g gives the pattern [/]a and the
        // flags g.
        for (; end < rest_.size() && rest_[end] != '\n' && (inClass || rest_[end] != '/'); end++) {
            if (rest_[end] == '[' || rest_[end] == ']') inClass = rest_[end] == '[';
            // Skips the escaped character, so "\/" does not end the pattern. This can move `end`
            // past the text, which the check below the loop catches.
            if (rest_[end] == '\\') end++;
        }
        if (end >= rest_.size() || rest_[end] != '/')
            throw Error(line_, "this regular expression has no end");
        add(Token::RegExp, take(end + 1).substr(1, end - 1));
        add(Token::String, word());
    }

    // --- XML literals. Only their extent is found here; the player parses them.

    void xml() {
        const bool isList = rest_.starts_with("<>");
        add(Token::Xml, isList ? "XMLList" : "XML");
        if (isList) take(2);
        // The "<>" of a list counts as one open element, closed by "</>" at depth 1; neither sign
        // gets into the pieces. Without a list, <a><b/></a> changes the depth by 1, 0 and -1 and
        // ends, while a lone comment ends after one item.
        int depth = isList;
        do {
            if (isList && depth == 1 && rest_.starts_with("</>")) {
                take(3);
                break;
            }
            depth += xmlItem();
        } while (depth > 0);
        add(Token::XmlEnd, "");
    }

    // Returns by how much the item changes the count of open elements.
    int xmlItem() {
        constexpr std::pair<std::string_view, std::string_view> kVerbatim[] = {
            {"<!--", "-->"}, {"<![CDATA[", "]]>"}, {"<?", "?>"}};
        for (const auto& [open, close] : kVerbatim) {
            if (!rest_.starts_with(open)) continue;
            xmlText(xmlFind(close, open.size()) + close.size());
            return 0;
        }
        if (rest_.starts_with('<')) return xmlTag();
        if (rest_.starts_with('{')) {
            xmlValue("esc_xelem");
        } else {
            xmlText(std::min(xmlFind("<", 0), rest_.find('{')));
        }
        return 0;
    }

    int xmlTag() {
        const bool closes = rest_.starts_with("</");
        char last = 0;  // blanks do not count
        while (!rest_.starts_with('>')) {
            // Called for its error alone: it makes sure that a ">" is still ahead, so rest_[0]
            // exists.
            xmlFind(">", 0);
            const char c = rest_[0];
            // An expression behind "=" is a whole attribute value. The source has no quotes around
            // it, so they are added as strings.
            if (c == '{' && last == '=') {
                add(Token::String, "\"");
                xmlValue("esc_xattr");
                add(Token::String, "\"");
            } else if (c == '{') {
                xmlValue("convert_s");
            } else {
                // A quoted attribute is taken in one piece, so that a ">", "{" or "/" inside it
                // has no effect on the tag.
                xmlText(c == '"' || c == '\'' ? xmlFind({&c, 1}, 1) + 1 : 1);
            }
            if (c > ' ') last = c;
        }
        xmlText(1);
        // `last` is "/" for <b/> and <b />, which open nothing; for <a b="/"> it is the quote, so
        // the element stays open.
        return closes ? -1 : last == '/' ? 0 : 1;
    }

    size_t xmlFind(std::string_view end, size_t from) const {
        const size_t at = rest_.find(end, from);
        if (at == rest_.npos) throw Error(line_, "this XML has no end");
        return at;
    }

    void xmlText(size_t length) {
        const std::string_view text = take(length);
        // Neighbouring text joins one String, which keeps the line of its first character; hence
        // the lines are counted afterwards.
        if (tokens_.back().kind != Token::String) add(Token::String, "");
        tokens_.back().text += text;
        line_ += int(std::ranges::count(text, '\n'));
    }

    void xmlValue(std::string_view conversion) {
        take(1);
        add(Token::XmlValue, conversion);
        // Goes through read, so braces within strings or nested XML do not count. The "}" that
        // brings the count to 0 stays as the last token.
        for (int open = 1; open > 0;) {
            read();
            if (tokens_.back().kind == Token::End) throw Error(line_, "this XML has no end");
            open += tokens_.back().is("{") - tokens_.back().is("}");
        }
    }

    // --- what both languages have

    void skipBlanks() {
        while (!rest_.empty()) {
            if (rest_.starts_with("//")) {
                lineComment();
            } else if (rest_.starts_with("/*")) {
                const size_t end = rest_.find("*/", 2);
                if (end == rest_.npos) throw OpenComment(line_);
                for (char c : rest_.substr(0, end)) line_ += c == '\n';
                rest_.remove_prefix(end + 2);
            } else if (std::string_view(" \t\r\n").find(rest_[0]) != std::string_view::npos) {
                const bool endsLine = take(1)[0] == '\n';
                line_ += endsLine;
                if (endsLine) lineStart_ = rest_.data();
            } else {
                return;
            }
        }
    }

    void lineComment() {
        // The line end is left for skipBlanks, which counts it. "//= 5" and "//~ 5" both leave "5"
        // for the caller, the latter with `prefix` set; other comments are dropped.
        std::string_view comment = take(std::min(rest_.find('\n'), rest_.size())).substr(2);
        if (comment.ends_with('\r')) comment.remove_suffix(1);
        const bool prefix = comment.starts_with('~');
        if (!prefix && !comment.starts_with('=')) return;
        comment.remove_prefix(1);
        if (comment.starts_with(' ')) comment.remove_prefix(1);
        expected_->push_back({line_, std::string(comment), prefix});
    }

    Token next() {
        if (rest_.empty()) return {Token::End, "the end", 0, line_};
        if (isDigit(rest_[0]) || (rest_[0] == '.' && rest_.size() > 1 && isDigit(rest_[1]))) return number();
        if (rest_[0] == '"' || rest_[0] == '\'') return {Token::String, quoted(), 0, line_};
        if (letterLength(rest_) > 0) {
            Token name{Token::Name, "", 0, line_};
            append(word(), &name.text);
            return name;
        }
        for (std::string_view sign : kOd3Signs)
            if (od3_ && rest_.starts_with(sign))
                return {Token::Sign, std::string(take(sign.size())), 0, line_};
        for (std::string_view sign : kSigns)
            if (rest_.starts_with(sign)) return {Token::Sign, std::string(take(sign.size())), 0, line_};
        if (rest_[0] == '#') throw Error(line_, "a directive has its own line, and no blanks before it");
        size_t length = 1;
        while (length < rest_.size() && (rest_[length] & 0xC0) == 0x80) length++;
        throw Error(line_, "unknown character '" + std::string(rest_.substr(0, length)) + "'");
    }

    Token number() {
        double value = 0;
        const char* end = nullptr;
        if (rest_.starts_with("0x") || rest_.starts_with("0X")) {
            uint64_t digits = 0;
            end = std::from_chars(rest_.data() + 2, rest_.data() + rest_.size(), digits, 16).ptr;
            if (end == rest_.data() + 2) throw Error(line_, "0x without digits");
            value = double(digits);
        } else {
            end = std::from_chars(rest_.data(), rest_.data() + rest_.size(), value).ptr;
            // from_chars finds the end but sets no value for 1e999; strtod gives infinity for it.
            value = std::strtod(std::string(rest_.data(), end).c_str(), nullptr);  // also beyond the range
        }
        Token token{Token::Number, std::string(take(size_t(end - rest_.data()))), value, line_};
        if (letterLength(rest_) > 0) throw Error(line_, "a name right behind a number");
        return token;
    }

    std::string quoted() {
        const char quote = take(1)[0], ends[] = {quote, '\\', '\n', '\0'};
        std::string value;
        for (;;) {
            const size_t plain = std::min(rest_.find_first_of(ends), rest_.size());
            append(take(plain), &value);
            if (rest_.empty() || rest_[0] == '\n') throw Error(line_, "this text has no closing quote");
            const char c = take(1)[0];
            if (c == quote) break;
            // A backslash as the last character is left to the next round, which reports the
            // missing quote.
            if (!rest_.empty()) escape(&value);
        }
        // The texts of the first machine end at the character 0.
        return od3_ ? value : value.substr(0, value.find('\0'));
    }

    void append(std::string_view utf8, std::string* value) {
        *value += byteStrings_ ? toWindowsLetters(utf8, line_) : utf8;
    }

    void escape(std::string* value) {
        constexpr std::string_view kLetters = "ntrbfv\\\"'", kValues = "\n\t\r\b\f\v\\\"'";
        const char c = take(1)[0];
        const size_t simple = kLetters.find(c);
        if (simple != kLetters.npos) {
            *value += kValues[simple];
        } else if (c == 'x' || c == 'u') {
            uint32_t code = hexDigits(c == 'x' ? 2 : 4);
            if (code >= 0xD800 && code < 0xDC00 && lowSurrogateFollows()) {
                take(2);
                code = 0x10000 + ((code - 0xD800) << 10) + ((hexDigits(4) - 0xDC00) & 0x3FF);
            }
            if (c == 'x' && byteStrings_) {
                *value += char(code);
            } else {
                std::string character;
                appendUtf8(code, &character);
                append(character, value);
            }
        } else if (c == '0') {
            *value += '\0';
        } else if (od3_) {
            *value += c;
        } else {
            throw Error(line_, std::string("unknown escape \\") + c);
        }
    }

    bool lowSurrogateFollows() const {
        // Setting bit 0x20 makes a capital small and leaves digits below 'c', so DC to DF fit.
        // Nothing is taken yet.
        return rest_.size() > 3 && (rest_.starts_with("\\uD") || rest_.starts_with("\\ud")) &&
               (rest_[3] | 0x20) >= 'c';
    }

    uint32_t hexDigits(size_t count) {
        uint32_t code = 0;
        const char* start = rest_.data();
        // The length is checked first, for from_chars must not read past the text; a result short
        // of `count` digits, as in "\x4g", is an error.
        if (rest_.size() < count || std::from_chars(start, start + count, code, 16).ptr != start + count)
            throw Error(line_, "this escape needs " + std::to_string(count) + " hexadecimal digits");
        take(count);
        return code;
    }

    static void appendUtf8(uint32_t code, std::string* out) {
        if (code < 0x80) {
            *out += char(code);
        } else if (code < 0x800) {
            *out += {char(0xC0 | code >> 6), char(0x80 | (code & 63))};
        } else if (code < 0x10000) {
            *out += {char(0xE0 | code >> 12), char(0x80 | (code >> 6 & 63)), char(0x80 | (code & 63))};
        } else {
            *out += {char(0xF0 | code >> 18), char(0x80 | (code >> 12 & 63)), char(0x80 | (code >> 6 & 63)),
                     char(0x80 | (code & 63))};
        }
    }

    // `n` must not exceed what is left: substr would cut it, remove_prefix would not. The result
    // points into the source and stays valid after further calls.
    std::string_view take(size_t n) {
        const std::string_view taken = rest_.substr(0, n);
        rest_.remove_prefix(n);
        return taken;
    }

    std::string_view rest_;
    const bool od3_;
    int line_;
    const char* lineStart_;
    const int tab_;  // columns; an editor with tabs of eight begins no line with eight blanks
    int indent_ = 0;
    bool byteStrings_;
    std::vector<Expectation>* expected_;
    std::vector<Token> tokens_;
};

}  // namespace

std::vector<Token> readTokens(std::string_view source, Language language, int firstLine, bool byteStrings,
                              std::vector<Expectation>* expected) {
    return Lexer(source, language, firstLine, byteStrings, expected).run();
}

bool endsInComment(std::string_view source, Language language) {
    const size_t last = source.rfind("/*");
    if (last == source.npos || source.find("*/", last + 2) != source.npos) return false;
    std::vector<Expectation> ignored;
    try {
        readTokens(source, language, 1, false, &ignored);
    } catch (const OpenComment&) {
        return true;
    } catch (const Error&) {  // told once the script is compiled
    }
    return false;
}

}  // namespace odc
