/*
 * Walks a zero-terminated text with one pointer, at_, and fills the caller's token with what comes
 * next. next() looks at the characters there and hands over to the reader for that kind of token,
 * which leaves at_ behind what it took. Texts, tag names and attributes go through decoded(),
 * which replaces references by way of appendReference() and appendCharacter(); declarations,
 * document types and CDATA stay as they are written. Several details depend on the movie's
 * version. Nothing here remembers which tags are open, so an end tag is not matched with its
 * start.
 */
#include "net/io/xml_tokenizer.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <type_traits>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"

namespace {

template <class Char>
Char lower(Char c) {
    return c >= 'A' && c <= 'Z' ? Char(c | 0x20) : c;
}

// Other spaces count as text, among them the no-break space that "&nbsp;" stands for.
template <class Char>
bool isBlank(Char c) {
    return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

template <class Char>
bool equalsNoCase(const std::basic_string<Char>& text, const char* other) {
    size_t i = 0;
    while (i < text.size() && other[i] && lower(text[i]) == Char(lower(other[i]))) ++i;
    return i == text.size() && !other[i];
}

// The number of "#65" or "#x41"; 0: it is none, or not one that a text can hold.
template <class Char>
uint32_t referenceNumber(const Char* first, const Char* last) {
    constexpr uint32_t kLast = 0x10FFFF;
    ++first;
    // An "x" with nothing behind it is no sign of hexadecimal digits; the loop then meets it as a
    // wrong digit and gives 0. A capital "X" fails the same way, while the digits A to F may have
    // either case.
    const bool hex = last - first > 1 && *first == 'x';
    if (hex) ++first;
    uint32_t code = 0;
    for (; first != last; ++first) {
        const auto c = lower(*first);
        if (c >= '0' && c <= '9') {
            code = code * (hex ? 16 : 10) + uint32_t(c - '0');
        } else if (hex && c >= 'a' && c <= 'f') {
            code = code * 16 + uint32_t(c - 'a' + 10);
        } else {
            return 0;
        }
        // Tested after each digit, so that a long row of digits cannot overflow: the largest value
        // that goes on, 0x10FFFF, still fits into 32 bits when multiplied by 16.
        if (code > kLast) return 0;
    }
    return code;
}

// Some programs write a character beyond 0xFFFF as two references, one for each half. `last` is the ";" of
// the first, and moves to that of the second.
template <class Char>
uint32_t joinHalves(uint32_t code, const Char*& last, const Char* textEnd) {
    constexpr uint32_t kHalfMask = 0xFFFFFC00;
    const Char* const next = last + 1;
    // The mask leaves the upper bits, which are 0xD800 for a first half and 0xDC00 for a second.
    // Without a second reference right behind, the number goes back unchanged and `last` stays
    // where it is.
    if ((code & kHalfMask) != 0xD800 || textEnd - next < 2 || next[0] != '&' || next[1] != '#') return code;
    const Char* const end = std::find(next, textEnd, Char(';'));
    const uint32_t low = end == textEnd ? 0 : referenceNumber(next + 1, end);
    if ((low & kHalfMask) != 0xDC00) return code;
    last = end;
    // 0xD7C0 is 0xD800 less 0x40, which adds the 0x10000 that halves leave out. For 0xD83D and
    // 0xDE00: 0x7D shifted by 10 is 0x1F400, and 0x200 more makes 0x1F600.
    return ((code - 0xD7C0) << 10) + (low - 0xDC00);
}

constexpr int kUnicodeFrom = 6;  // movie version; texts before are bytes of the system's code page

}  // namespace

template <class Char>
auto XmlToken<Char>::attribute(const char* name) const -> const Text* {
    // Searches from the back, as the list keeps duplicates. The result points into the token, so
    // it holds until the token is filled again.
    const auto found = std::find_if(attributes.rbegin(), attributes.rend(),
                                    [=](const Attribute& each) { return equalsNoCase(each.name, name); });
    return found == attributes.rend() ? nullptr : &found->value;
}

template <class Char>
XmlResult XmlTokenizer<Char>::next(Token* token) {
    // Another round follows only after a comment or an instruction has been skipped. The token is
    // cleared in each round, so that a reused one keeps no attributes of an earlier tag.
    for (;;) {
        token->text.clear();
        token->attributes.clear();
        token->isEmptyTag = false;
        if (!*at_) return XmlResult::kEnd;
        if (options_.ignoreWhite) {
            const Char* const first = at_;
            skipBlanks();
            // Before version 6, blanks at the very end still give one token, with an empty text:
            // at_ stands at the final 0 and readText() finds nothing. The call after that reports
            // the end.
            if (!*at_ && options_.movieVersion >= kUnicodeFrom) return XmlResult::kEnd;
            // The text holds more than blanks, so it goes back to keep those in front.
            if (*at_ && *at_ != '<') at_ = first;
        }
        if (*at_ != '<') return readText(token);
        if (startsWith("<?xml")) {
            return readSection(token, Token::kDeclaration, "?>", XmlResult::kOpenDeclaration);
        }
        if (startsWith("<!DOCTYPE")) return readDocType(token);
        if (startsWith("<![CDATA[")) return readSection(token, Token::kCdata, "]]>", XmlResult::kOpenCdata);
        if (startsWith("<!--")) {
            // The search starts behind the opening mark, so that its own dashes cannot close the
            // comment. If there is no end, at_ stays, and another call gives the same result.
            const Char* const end = find("-->", at_ + 4);
            if (!end) return XmlResult::kOpenComment;
            at_ = end + 3;
        } else if (const Char* const end = startsWith("<?") ? find("?>", at_ + 2) : nullptr) {
            at_ = end + 2;  // an instruction for another program
        } else {
            // An instruction that is never closed comes here too, and is read as a tag whose name
            // starts with "?".
            return readTag(token);
        }
    }
}

// --- Declarations and sections

template <class Char>
bool XmlTokenizer<Char>::startsWith(const char* prefix) const {
    const Char* text = at_;
    for (; *prefix; ++prefix, ++text) {
        // The final 0 of the text differs from any character of the prefix, so this does not read
        // past the end.
        if (lower(*text) != Char(lower(*prefix))) return false;
    }
    return true;
}

template <class Char>
const Char* XmlTokenizer<Char>::find(const char* mark, const Char* from) const {
    for (; *from; ++from) {
        // Unlike startsWith(), this heeds the case. A mark that is cut off by the end of the text
        // stops at the final 0.
        size_t i = 0;
        while (mark[i] && from[i] == Char(mark[i])) ++i;
        if (!mark[i]) return from;
    }
    return nullptr;
}

template <class Char>
XmlResult XmlTokenizer<Char>::readSection(Token* token, typename Token::Kind kind, const char* mark,
                                          XmlResult open) {
    // The length of "<![CDATA[".
    constexpr size_t kCdataMark = 9;
    const bool whole = kind == Token::kDeclaration;  // with its marks
    const size_t markLength = std::char_traits<char>::length(mark);
    const Char* const first = whole ? at_ : at_ + kCdataMark;
    // If the end mark is missing, neither at_ nor the token's text changes. Otherwise
    // "<![CDATA[a&lt;b]]>" gives "a&lt;b", undecoded, while a declaration keeps its "<?" and "?>".
    const Char* const end = find(mark, first);
    if (!end) return open;
    at_ = end + markLength;
    token->kind = kind;
    token->text.assign(first, whole ? at_ : end);
    return XmlResult::kToken;
}

template <class Char>
XmlResult XmlTokenizer<Char>::readDocType(Token* token) {
    const Char* const first = at_;
    // Counts open angle brackets, as a document type may hold declarations of its own. In
    // "<!DOCTYPE a [<!ELEMENT b ANY>]>" it goes 1, 2, 1, 0, and the last ">" ends the token. The
    // first character is a "<", so the count is at least 1 at the first ">".
    uint32_t open = 0;
    for (const Char* p = at_; *p; ++p) {
        open += *p == '<';
        if (*p != '>' || --open) continue;
        at_ = p + 1;
        token->kind = Token::kDocType;
        token->text.assign(first, at_);
        return XmlResult::kToken;
    }
    return XmlResult::kOpenDocType;
}

// --- Texts and tags

template <class Char>
void XmlTokenizer<Char>::skipBlanks() {
    while (isBlank(*at_)) ++at_;
}

template <class Char>
XmlResult XmlTokenizer<Char>::readText(Token* token) {
    const Char* const first = at_;
    while (*at_ && *at_ != '<') ++at_;
    token->kind = Token::kText;
    // Condensing comes before decoding, so blanks that are written as references, such as
    // "&#32;&#32;", all survive.
    if (options_.condenseWhite) {
        Text condensed;
        for (const Char* p = first; p != at_; ++p) {
            if (!isBlank(*p)) {
                condensed += *p;
            } else if (p == first || !isBlank(p[-1])) {
                // The first blank of a run gives the space and the rest give nothing: "a", a
                // space, a line break and "b" become "a b". Blanks at either end shrink to one
                // space but do not vanish.
                condensed += Char(' ');
            }
        }
        token->text = decoded(condensed.data(), condensed.data() + condensed.size());
    } else {
        token->text = decoded(first, at_);
    }
    return XmlResult::kToken;
}

template <class Char>
XmlResult XmlTokenizer<Char>::readTag(Token* token) {
    // A "/" ends the name only right before ">": "<br/>" is named "br", and "</a>" is named "/a".
    // An empty name, as in "< a>", is an error.
    const Char* const first = ++at_;
    while (*at_ && !isBlank(*at_) && *at_ != '>' && !(*at_ == '/' && at_[1] == '>')) ++at_;
    if (!*at_ || at_ == first) return XmlResult::kBadTag;
    token->kind = Token::kTag;
    token->text = decoded(first, at_);
    // This ends for any text: readAttribute() either moves at_ past a whole attribute or reports
    // an error, as it does at the final 0.
    for (;;) {
        skipBlanks();
        if (*at_ == '>') {
            ++at_;
            return XmlResult::kToken;
        }
        if (*at_ == '/' && at_[1] == '>') {
            at_ += 2;
            token->isEmptyTag = true;
            return XmlResult::kToken;
        }
        const XmlResult result = readAttribute(token);
        if (result != XmlResult::kToken) return result;
    }
}

template <class Char>
XmlResult XmlTokenizer<Char>::readAttribute(Token* token) {
    constexpr int kLinesInValuesFrom = 7;  // movie version
    const Char* const name = at_;
    while (*at_ && !isBlank(*at_) && *at_ != '=' && *at_ != '>') ++at_;
    const Char* const nameEnd = at_;
    if (!*at_ || at_ == name) return XmlResult::kBadTag;
    skipBlanks();
    // An attribute without a value is an error, and so is a value without quotes.
    if (*at_ != '=') return XmlResult::kBadTag;
    ++at_;
    skipBlanks();
    const Char quote = *at_;
    if (quote != '"' && quote != '\'') return XmlResult::kBadTag;
    const Char* const value = ++at_;
    for (; *at_ != quote; ++at_) {
        const bool breaksLine = *at_ == '\r' || *at_ == '\n';
        // The final 0 has to be tested here, since the loop itself stops only at the quote that
        // opened the value. A ">" and the other kind of quote may stand inside.
        if (!*at_ || *at_ == '<' || (breaksLine && options_.movieVersion < kLinesInValuesFrom)) {
            return XmlResult::kBadAttributeValue;
        }
    }
    token->attributes.push_back({decoded(name, nameEnd), decoded(value, at_)});
    ++at_;
    return XmlResult::kToken;
}

// --- References

template <class Char>
auto XmlTokenizer<Char>::decoded(const Char* first, const Char* last) const -> Text {
    Text text;
    text.reserve(size_t(last - first));
    while (first != last) {
        const Char* const mark = std::find(first, last, Char('&'));
        text.append(first, mark);
        if (mark == last) break;
        const Char* end = mark + 1;
        // Stops at the first character that no reference holds, so a lone "&" does not make it
        // search the whole text for a ";".
        while (end != last &&
               (*end == '#' || (*end >= '0' && *end <= '9') || (lower(*end) >= 'a' && lower(*end) <= 'z'))) {
            ++end;
        }
        // `end` may move: when two references make up one character, appendReference() sets it to
        // the ";" of the second.
        const bool known = end != last && *end == ';' && appendReference(mark + 1, end, last, &text);
        if (!known) text += Char('&');
        // Goes on behind the reference, so nothing is decoded twice: "&amp;lt;" gives "&lt;". An
        // "&" that starts no known reference is kept, and what follows it is looked at anew.
        first = known ? end + 1 : mark + 1;
    }
    return text;
}

template <class Char>
bool XmlTokenizer<Char>::appendReference(const Char* first, const Char*& last, const Char* textEnd,
                                         Text* out) const {
    if (first != last && *first == '#') {
        const uint32_t code = referenceNumber(first, last);
        if (code) appendCharacter(joinHalves(code, last, textEnd), out);
        // A number that is 0 or malformed counts as unknown, so decoded() leaves the reference as
        // it was written.
        return code;
    }
    constexpr struct {
        const char* name;
        uint8_t code;
    } kNamed[] = {{"amp", '&'}, {"quot", '"'}, {"apos", '\''}, {"lt", '<'}, {"gt", '>'}, {"nbsp", 0xA0}};
    for (const auto& each : kNamed) {
        // UTF-16 texts need the exact case, byte texts take any: "&LT;" is decoded only in the
        // latter.
        if constexpr (std::is_same_v<Char, char16_t>) {
            if (!std::equal(first, last, each.name, each.name + std::char_traits<char>::length(each.name))) {
                continue;
            }
            *out += Char(each.code);
        } else {
            if (!equalsNoCase(Text(first, last), each.name)) continue;
            // Below 0x80 a character is the same byte in UTF-8. 0xA0 is not: from version 6 on it
            // has to become the two bytes 0xC2 0xA0.
            if (each.code < 0x80 || options_.movieVersion < kUnicodeFrom) {
                *out += Char(each.code);
            } else {
                char utf8[4];
                out->append(utf8, size_t(utf16CharToUtf8(each.code, 0, utf8, std::end(utf8))));
            }
        }
        return true;
    }
    return false;
}

// As one or two bytes of the code page, or as the character of that number.
template <class Char>
void XmlTokenizer<Char>::appendCharacter(uint32_t code, Text* out) const {
    const bool isPair = code > 0xFFFF, isUnicode = options_.movieVersion >= kUnicodeFrom;
    // The reverse of joinHalves(): 0x1F600 gives 0xD7C0 + 0x7D = 0xD83D and 0xDC00 + 0x200 =
    // 0xDE00. A character that needs one unit leaves the second 0, which ends the text early.
    const char16_t units[] = {char16_t(isPair ? 0xD7C0 + (code >> 10) : code),
                              char16_t(isPair ? 0xDC00 + (code & 0x3FF) : 0), 0};
    // A number above 0xFF is taken as two bytes, the high one first: 0x8140 gives 0x81 and 0x40.
    // One beyond 0xFFFF has no such form and becomes "?".
    const char bytes[] = {isPair ? '?' : char(code > 0xFF ? code >> 8 : code),
                          char(code > 0xFF && !isPair ? code : 0), 0};
    OwnedText converted;
    if (isUnicode && !isPair && options_.useCodePage) converted = convertToUtf8(bytes, kEncodingSystemScript);
    if constexpr (std::is_same_v<Char, char16_t>) {
        // Without a conversion, because none was wanted or it gave nothing, the number itself is
        // the character.
        if (!converted) {
            *out += units;
        } else if (const std::unique_ptr<char16_t[]> text(utf8ToUtf16Alloc(converted.get())); text) {
            *out += text.get();
        }
    } else {
        char utf8[4];
        if (converted) {
            *out += converted.get();
        } else if (isUnicode) {
            out->append(utf8, size_t(utf16CharToUtf8(units[0], units[1], utf8, std::end(utf8))));
        } else {
            *out += bytes;
        }
    }
}

// The templates are defined in this file alone and the header declares these as extern, so another
// character type would need its own lines here and there.
template struct XmlToken<char>;
template struct XmlToken<char16_t>;
template class XmlTokenizer<char>;
template class XmlTokenizer<char16_t>;
