#include "net/io/loaded_text.h"

#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"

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
    return text ? text.get() : "";
}

bool asksForCodePage(const char* variables) {
    for (; *variables; ++variables) {
        const char* rest = matchPrefixNoCase(variables, "useCodepage");
        if (rest && *rest && matchPrefixNoCase(rest + 1, "true")) return true;
    }
    return false;
}
