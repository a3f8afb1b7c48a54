/*
 * Cuts XML text into tokens and decodes the references in parts of it. The unread text is kept in
 * rest_, and take moves its front, so a caller repeats getNext until the status is no longer
 * kToken. Token texts and attribute values are views of the source with references left as
 * written; decodeXml turns such a part into a String later. A status other than kToken or kEnd
 * names the fault.
 */
#include "vm2/classes/xml/xml_tokenizer.h"

#include <algorithm>

namespace ork2 {
namespace {

constexpr Text kSpace = u" \t\n\r";
constexpr uint32_t kLastCodePoint = 0x10FFFF;

// What stands between two marks. The token's text begins `skipped` units in.
struct Section {
    Text open, close;
    size_t skipped;
    XMLParseToken::Type type;
    XMLStatus unterminated;
};
// The first match wins, so "<?xml " must stand before "<?". The opening marks are in lower case,
// because the comparison folds only the text.
constexpr Section kSections[] = {
    {u"<?xml ", u"?>", 2, XMLParseToken::kDeclaration, XMLStatus::kOpenDeclaration},
    {u"<![cdata[", u"]]>", 9, XMLParseToken::kCData, XMLStatus::kOpenCData},
    {u"<?", u"?>", 2, XMLParseToken::kInstruction, XMLStatus::kOpenInstruction},
    {u"<!--", u"-->", 4, XMLParseToken::kComment, XMLStatus::kOpenComment},
};

constexpr std::pair<Text, char16_t> kEntities[] = {{u"amp;", u'&'}, {u"quot;", u'"'}, {u"apos;", u'\''},
                                                   {u"lt;", u'<'},  {u"gt;", u'>'},   {u"nbsp;", u'\u00A0'}};

struct Reference {
    uint32_t code = 0;
    size_t length = 0;  // 0: it is none
};

uint32_t digitValue(char16_t unit) {
    if (unit >= u'0' && unit <= u'9') return unit - u'0';
    const uint32_t letter = unit | 0x20;
    return letter >= u'a' && letter <= u'f' ? letter - u'a' + 10 : UINT32_MAX;
}

// Of the text behind an "&".
Reference readReference(Text text) {
    for (const auto& [name, unit] : kEntities)
        if (text.starts_with(name)) return {unit, name.size()};
    if (!text.starts_with(u'#')) return {};
    const bool isHex = text.starts_with(u"#x");
    const uint32_t base = isHex ? 16 : 10;
    const size_t first = 1 + isHex;
    uint32_t code = 0;
    size_t at = first;
    // Checking code before each step keeps it from overflowing: it can grow to 0x10FFFF * 16 + 15
    // at most. "#x41;" gives code 65 and length 5, the semicolon included.
    for (; at < text.size() && digitValue(text[at]) < base && code <= kLastCodePoint; ++at)
        code = code * base + digitValue(text[at]);
    if (at == first || code > kLastCodePoint || !text.substr(at).starts_with(u';')) return {};
    return {code, at + 1};
}

}  // namespace

// Without an "&" the result is a substring at an offset taken from the pointers, so part must be a
// view into source.
String* decodeXml(String* source, Text part) {
    size_t next = part.find(u'&');
    if (next == part.npos)
        return source->substring(uint32_t(part.data() - source->getData()), uint32_t(part.size()));
    StringBuilder text(GC::of(source));
    for (; next != part.npos; next = part.find(u'&')) {
        const Reference reference = readReference(part.substr(next + 1));
        text.append(part.substr(0, next)).appendCodePoint(reference.length ? reference.code : u'&');
        // Decoded text is not scanned again: "&amp;lt;" gives "&lt;". An unknown reference has
        // length 0, so just its "&" is consumed and the rest follows as plain text.
        part.remove_prefix(next + 1 + reference.length);
    }
    return text.append(part).finish();
}

bool startsWithInAnyCase(Text text, Text prefix) {
    const auto lower = [](char16_t unit) {
        return unit >= u'A' && unit <= u'Z' ? char16_t(unit | 0x20) : unit;
    };
    return std::ranges::equal(text.substr(0, prefix.size()), prefix, {}, lower);
}

// A count past the end, npos included, takes all that is left.
Text XMLTokenizer::take(size_t count) {
    const Text taken = rest_.substr(0, count);
    rest_.remove_prefix(taken.size());
    return taken;
}

void XMLTokenizer::skipSpace() {
    while (!rest_.empty() && isXMLSpace(rest_[0])) rest_.remove_prefix(1);
}

XMLStatus XMLTokenizer::getNext(XMLParseToken* token) {
    token->isEmptyTag = false;
    token->attributes.clear();
    if (ignoreWhite_ && !rest_.empty() && isXMLSpace(rest_[0])) {
        // Only a run of space that reaches a "<" or the end is dropped; space before other text
        // belongs to that text.
        const size_t other = rest_.find_first_not_of(kSpace);
        if (other == rest_.npos || rest_[other] == u'<') take(other);
    }
    if (rest_.empty()) return XMLStatus::kEnd;
    if (rest_[0] != u'<') {
        token->type = XMLParseToken::kText;
        token->text = take(rest_.find(u'<'));
        return XMLStatus::kToken;
    }
    if (!rest_.starts_with(u"<!") && !rest_.starts_with(u"<?")) return readTag(token);
    if (startsWithInAnyCase(rest_, u"<!doctype")) return readDocType(token);
    for (const Section& section : kSections) {
        if (!startsWithInAnyCase(rest_, section.open)) continue;
        // The search starts behind the opening mark, so the dashes of "<!-->" cannot serve as its
        // end.
        const size_t end = rest_.find(section.close, section.open.size());
        if (end == rest_.npos) return section.unterminated;
        token->type = section.type;
        token->text = take(end).substr(section.skipped);
        take(section.close.size());
        return XMLStatus::kToken;
    }
    return readTag(token);
}

XMLStatus XMLTokenizer::readDocType(XMLParseToken* token) {
    size_t open = 0;
    // Counts the marks to pass over nested declarations: in "<!DOCTYPE a [<!ENTITY b 'c'>]>" the
    // count goes 1, 2, 1, 0 and ends at the last ">".
    for (size_t at = 0; at < rest_.size(); ++at) {
        if (rest_[at] == u'<') ++open;
        if (rest_[at] != u'>' || --open != 0) continue;
        token->type = XMLParseToken::kDocType;
        token->text = take(at + 1);
        return XMLStatus::kToken;
    }
    return XMLStatus::kOpenDocType;
}

XMLStatus XMLTokenizer::readTag(XMLParseToken* token) {
    take(1);
    size_t end = 0;
    // A slash ends the name only in front of ">", so "</a>" yields "/a".
    while (end < rest_.size() && !isXMLSpace(rest_[end]) && rest_[end] != u'>' &&
           !(rest_[end] == u'/' && rest_.substr(end).starts_with(u"/>")))
        ++end;
    if (end == 0) return XMLStatus::kMalformedTag;
    token->type = XMLParseToken::kTag;
    token->text = take(end);
    for (;;) {
        skipSpace();
        token->isEmptyTag = rest_.starts_with(u"/>");
        if (token->isEmptyTag || rest_.starts_with(u'>')) break;
        // Text that ends inside the tag gives readAttribute an empty name, and its error status
        // leaves the loop.
        if (const XMLStatus status = readAttribute(token); status != XMLStatus::kToken) return status;
    }
    take(1 + token->isEmptyTag);
    return XMLStatus::kToken;
}

XMLStatus XMLTokenizer::readAttribute(XMLParseToken* token) {
    size_t end = 0;
    while (end < rest_.size() && !isXMLSpace(rest_[end]) && rest_[end] != u'=' && rest_[end] != u'>') ++end;
    const Text name = take(end);
    skipSpace();
    if (name.empty() || take(1) != u"=") return XMLStatus::kMalformedTag;
    skipSpace();
    const Text quote = take(1);
    if (quote != u"\"" && quote != u"'") return XMLStatus::kMalformedTag;
    // A "<" stops the value as well, so an unclosed quote is reported there instead of running on
    // through later tags.
    end = 0;
    while (end < rest_.size() && rest_[end] != quote[0] && rest_[end] != u'<') ++end;
    token->attributes.push_back({name, take(end)});
    return take(1) == quote ? XMLStatus::kToken : XMLStatus::kOpenAttribute;
}

}  // namespace ork2
