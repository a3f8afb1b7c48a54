#include "platform/shell/text_encodings.h"

#include <iconv.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"
#include "platform/host/system.h"

namespace {

struct Script {
    const char* language;
    const char* encoding;
    uint8_t leads[4];  // first and last of up to two ranges of bytes that begin a character of two
};
constexpr Script kScripts[] = {{"ja", "CP932", {0x81, 0x9F, 0xE0, 0xFC}},
                               {"ko", "CP949", {0x81, 0xFE, 0, 0}},
                               {"zh-TW", "BIG5", {0x81, 0xFE, 0, 0}},
                               {"zh-CN", "GBK", {0x81, 0xFE, 0, 0}}};
constexpr const char* kRoman = "MACINTOSH";

struct CodePage {
    int number;
    const char* name;
};
constexpr CodePage kCodePages[] = {{936, "GBK"},      {950, "BIG5"},      {10000, kRoman},
                                   {20866, "KOI8-R"}, {21866, "KOI8-U"},  {51932, "EUC-JP"},
                                   {51949, "EUC-KR"}, {54936, "GB18030"}, {65001, "UTF-8"}};

const Script* systemScript() {
    static const std::string language = host::language();
    for (const Script& script : kScripts) {
        if (language.starts_with(script.language)) return &script;
    }
    return nullptr;
}

std::string nameOf(int encoding) {
    if (encoding == kEncodingShiftJis) return "CP932";
    if (encoding == kEncodingSystemScript) return systemScript() ? systemScript()->encoding : kRoman;
    for (const CodePage& page : kCodePages) {
        if (page.number == encoding) return page.name;
    }
    constexpr int kIso = 28590;  // 28591 is ISO 8859-1 and so on
    if (encoding > kIso && encoding <= kIso + 16) return "ISO-8859-" + std::to_string(encoding - kIso);
    return "CP" + std::to_string(encoding);
}

// `replacement` stands for what cannot be converted; `skip` tells how many bytes that is.
template <class Skip>
char* convert(const char* text, const std::string& from, const std::string& to, const char* replacement,
              Skip skip) {
    iconv_t converter = iconv_open(to.c_str(), from.c_str());
    if (converter == iconv_t(-1)) return nullptr;
    std::string result;
    char* in = const_cast<char*>(text);
    size_t left = std::strlen(text);
    while (left) {
        char block[512];
        char* out = block;
        size_t room = sizeof block;
        const size_t done = iconv(converter, &in, &left, &out, &room);
        const int error = errno;
        result.append(block, out);
        if (done != size_t(-1) || error == E2BIG) continue;
        const size_t passed = std::min(left, size_t(skip(*in)));
        result += replacement;
        in += passed;
        left -= passed;
    }
    iconv_close(converter);
    return copyString(result.c_str());
}

char* toUtf8(const char* text, int encoding) {
    if (encoding == kEncodingKeyboardScript) return convertToUtf8(text, kEncodingWindows1252);
    auto oneByte = [](char) { return 1; };
    char* result = convert(text, nameOf(encoding), "UTF-8", "\xEF\xBF\xBD", oneByte);
    return result ? result : convert(text, kRoman, "UTF-8", "\xEF\xBF\xBD", oneByte);
}

char* fromUtf8(const char* text, int encoding) {
    if (encoding == kEncodingKeyboardScript) return convertFromUtf8(text, kEncodingWindows1252);
    auto character = [](char lead) { return utf8SequenceLength(static_cast<uint8_t>(lead)); };
    char* result = convert(text, "UTF-8", nameOf(encoding), "?", character);
    return result ? result : convert(text, "UTF-8", kRoman, "?", character);
}

}  // namespace

void installTextEncodings() {
    platformConvertToUtf8 = toUtf8;
    platformConvertFromUtf8 = fromUtf8;
    if (const Script* script = systemScript()) {
        const uint8_t* leads = script->leads;
        for (int byte = 1; byte < 256; ++byte) {
            systemLeadBytes[byte] =
                (byte >= leads[0] && byte <= leads[1]) || (byte >= leads[2] && byte <= leads[3]);
        }
    }
}
