/*
 * Turns the bytes of a loaded text into UTF-8. A byte-order mark decides the encoding, or else the
 * caller's wish for the code page; what counts as UTF-8 then goes through withOldLetters(), which
 * mends stray bytes one by one.
 */
#include "net/io/loaded_text.h"

#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"

std::string withOldLetters(const std::string& bytes) {
    constexpr std::string_view kReplacement = "\xEF\xBF\xBD";
    std::string text;
    size_t taken = 0;
    for (size_t at = 0; at < bytes.size();) {
        if (uint8_t(bytes[at]) < 0x80) {
            ++at;
            continue;
        }
        char16_t first, second;
        const size_t length = size_t(utf8CharToUtf16(&bytes[at], bytes.size() - at, &first, &second));
        const std::string character = bytes.substr(at, length);
        // A replacement character that is really in the text also decodes to 0xFFFD and must stay.
        // With the bytes 61 E9, E9 is no UTF-8: "a" is copied first, then E9 is added as é.
        if (first == 0xFFFD && character != kReplacement) {
            text.append(bytes, taken, at - taken);
            text += convertToUtf8(character.c_str(), kEncodingWindows1252).get();
            taken = at + length;
        }
        at += length;
    }
    return text.append(bytes, taken);
}

std::string decodeLoadedText(const std::string& bytes, bool useCodePage) {
    struct Mark {
        std::string_view bytes;
        int encoding;
    };
    constexpr Mark kMarks[] = {
        {"\xEF\xBB\xBF", kEncodingUtf8}, {"\xFE\xFF", kEncodingUtf16Big}, {"\xFF\xFE", kEncodingUtf16Little}};
    Mark found{"", useCodePage ? kEncodingSystemScript : kEncodingUtf8};
    for (const Mark& mark : kMarks) {
        if (bytes.starts_with(mark.bytes)) found = mark;
    }
    const size_t skipped = found.bytes.size();
    const OwnedText text = convertToUtf8(bytes.c_str() + skipped, found.encoding, bytes.size() - skipped);
    if (!text) return "";
    return found.encoding == kEncodingUtf8 ? withOldLetters(text.get()) : text.get();
}

bool asksForCodePage(const char* variables) {
    for (; *variables; ++variables) {
        const char* rest = matchPrefixNoCase(variables, "useCodepage");
        // One character, whichever it is, may stand between the two words; the check of *rest
        // keeps rest + 1 inside the text.
        if (rest && *rest && matchPrefixNoCase(rest + 1, "true")) return true;
    }
    return false;
}
