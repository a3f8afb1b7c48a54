/*
 * Converts movie text between UTF-8 and numbered encodings, behind the two hooks that
 * installTextEncodings() sets. That call also picks systemScript from the user's language and
 * derives systemLeadBytes from it; until then the system's script is Western. Both directions try
 * the same routes in the same order: ICU for the numbers in kIcuCodePages, the Windows-1252
 * conversion for Western text, then iconv under the name from nameOf(). An encoding that iconv
 * cannot open is treated as Windows-1252.
 */
#include "platform/shell/text_encodings.h"

#include <iconv.h>
#include <unicode/ucnv.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <string_view>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"
#include "platform/host/system.h"

namespace {

// A Windows code page and who uses it: the languages stand between blanks.
struct Script {
    std::string_view languages;
    const char* encoding;
    // A range that is not given stays 0 to 0 and so matches byte 0 alone.
    uint8_t leads[4] = {};  // first and last of up to two ranges of bytes that begin a character of two
};
// No language stands in two rows, so the order of the rows does not matter.
constexpr Script kScripts[] = {{" ja ", "CP932", {0x81, 0x9F, 0xE0, 0xFC}},
                               {" ko ", "CP949", {0x81, 0xFE}},
                               {" zh-TW ", "BIG5", {0x81, 0xFE}},
                               {" zh-CN ", "GBK", {0x81, 0xFE}},
                               {" th ", "CP874"},
                               {" bs cs hr hu pl ro sk sl sq ", "CP1250"},
                               {" be bg kk ky mk mn ru sr tg tt uk ", "CP1251"},
                               {" el ", "CP1253"},
                               {" az ku tr uz ", "CP1254"},
                               {" he iw yi ", "CP1255"},
                               {" ar fa ps ug ur ", "CP1256"},
                               {" et lt lv ", "CP1257"},
                               {" vi ", "CP1258"}};
// It stands outside kScripts, so the search by language cannot return it; isWestern() recognizes
// it by its address.
constexpr Script kWestern = {"", "CP1252"};  // all others
const Script* systemScript = &kWestern;

struct CodePage {
    int number;
    const char* name;
};
// Where the C library knows a code page by another name than CP and its number, or only a near relative.
constexpr CodePage kCodePages[] = {{37, "IBM037"},
                                   {708, "ASMO-708"},
                                   {936, "GBK"},
                                   {950, "BIG5"},
                                   {10000, "MACINTOSH"},
                                   {10001, "CP932"},
                                   {10029, "MAC-CENTRALEUROPE"},
                                   {20866, "KOI8-R"},
                                   {20932, "EUC-JP"},
                                   {21866, "KOI8-U"},
                                   {38598, "ISO-8859-8"},
                                   {50220, "ISO-2022-JP"},
                                   {50221, "ISO-2022-JP"},
                                   {50225, "ISO-2022-KR"},
                                   {51932, "EUC-JP"},
                                   {51936, "EUC-CN"},
                                   {51949, "EUC-KR"},
                                   {54936, "GB18030"},
                                   {65000, "UTF-7"},
                                   {65001, "UTF-8"}};

// Those that it does not know at all, by ICU's names.
constexpr CodePage kIcuCodePages[] = {{720, "ibm-720"}, {52936, "HZ"}};

// Null sends toUtf8() and fromUtf8() on to their other routes.
const char* icuNameOf(int encoding) {
    for (const CodePage& page : kIcuCodePages)
        if (page.number == encoding) return page.name;
    return nullptr;
}

OwnedText convertWithIcu(const char* text, const char* from, const char* to) {
    // Bytes of room for each byte of input: a text of 10 bytes gets 40.
    constexpr size_t kMostGrowth = 4;
    std::string result(std::strlen(text) * kMostGrowth, '\0');
    UErrorCode error = U_ZERO_ERROR;
    // The -1 makes ICU read up to the terminating null. The call returns the length of the result,
    // and resizing to it cuts off the spare room.
    result.resize(size_t(ucnv_convert(to, from, result.data(), int32_t(result.size()), text, -1, &error)));
    std::ranges::replace_if(
        result, [](char c) { return c == '\x1A' || c == '\x7F'; }, '?');  // what the encoding lacks
    return copyString(result.c_str());
}

// The two special constants come first, then the table, then the rules for numbers: 936 gives
// "GBK" from the table, 28592 is 2 above kIso and gives "ISO-8859-2", and 866 ends up as "CP866".
std::string nameOf(int encoding) {
    if (encoding == kEncodingShiftJis) return "CP932";
    if (encoding == kEncodingSystemScript) return systemScript->encoding;
    for (const CodePage& page : kCodePages) {
        if (page.number == encoding) return page.name;
    }
    constexpr int kIso = 28590;  // 28591 is ISO 8859-1 and so on
    if (encoding > kIso && encoding <= kIso + 16) return "ISO-8859-" + std::to_string(encoding - kIso);
    return "CP" + std::to_string(encoding);
}

// `replacement` stands for what cannot be converted; `skip` tells how many bytes that is.
template <class Skip>
OwnedText convert(const char* text, const std::string& from, const std::string& to, const char* replacement,
                  Skip skip) {
    // iconv_open() wants the target first, the reverse of this function's parameters. Null tells
    // the caller that one of the names is unknown here, so that it can fall back.
    iconv_t converter = iconv_open(to.c_str(), from.c_str());
    if (converter == iconv_t(-1)) return nullptr;
    std::string result;
    char* in = const_cast<char*>(text);
    size_t left = std::strlen(text);
    // Each round converts as much as fits into the block; iconv itself moves `in` and `out` on and
    // counts `left` and `room` down.
    while (left) {
        char block[512];
        char* out = block;
        size_t room = sizeof block;
        const size_t done = iconv(converter, &in, &left, &out, &room);
        // Kept at once, because append() may allocate and change errno.
        const int error = errno;
        result.append(block, out);
        // After success nothing is left and the loop ends. E2BIG only means that the block is
        // full, so the next round goes on with an empty one.
        if (done != size_t(-1) || error == E2BIG) continue;
        // Here `in` stands at a character that is invalid, cut off or lacking in the target. The
        // minimum keeps `left` from wrapping below zero when the text ends inside a character: a
        // lone 0xE2 at the end announces three bytes, but one is skipped.
        const size_t passed = std::min(left, size_t(skip(*in)));
        result += replacement;
        in += passed;
        left -= passed;
    }
    char last[16];  // what waited for an accent, in the encodings that have these behind their letters
    char* out = last;
    size_t room = sizeof last;
    // Without input, iconv writes out what it still holds and returns to its initial state; for
    // ISO-2022-JP that can be the escape sequence back to ASCII. It has to happen before the
    // converter is closed.
    iconv(converter, nullptr, nullptr, &out, &room);
    result.append(last, out);
    iconv_close(converter);
    return copyString(result.c_str());
}

// The C library's converter refuses the bytes that Windows-1252 does not assign.
bool isWestern(int encoding) {
    return encoding == kEncodingKeyboardScript ||
           (encoding == kEncodingSystemScript && systemScript == &kWestern);
}

OwnedText toUtf8(const char* text, int encoding) {
    if (const char* name = icuNameOf(encoding)) return convertWithIcu(text, name, "UTF-8");
    if (isWestern(encoding)) return convertToUtf8(text, kEncodingWindows1252);
    // Only the refused byte is skipped, since the one after it may begin a good character.
    auto oneByte = [](char) { return 1; };
    OwnedText result = convert(text, nameOf(encoding), "UTF-8", "\xEF\xBF\xBD", oneByte);
    return result ? std::move(result) : convertToUtf8(text, kEncodingWindows1252);
}

OwnedText fromUtf8(const char* text, int encoding) {
    if (const char* name = icuNameOf(encoding)) return convertWithIcu(text, "UTF-8", name);
    if (isWestern(encoding)) return convertFromUtf8(text, kEncodingWindows1252);
    // Skips the whole UTF-8 sequence, so that a missing character leaves one question mark and not
    // one for each byte: "я" is D1 8F and becomes a single "?" in CP1250.
    auto character = [](char lead) { return utf8SequenceLength(static_cast<uint8_t>(lead)); };
    OwnedText result = convert(text, "UTF-8", nameOf(encoding), "?", character);
    return result ? std::move(result) : convertFromUtf8(text, kEncodingWindows1252);
}

}  // namespace

void installTextEncodings() {
    platformConvertToUtf8 = toUtf8;
    platformConvertFromUtf8 = fromUtf8;
    // The blanks on both sides make only whole entries match: " sr " is found in the row of
    // CP1251, while a language in no row leads to kWestern.
    const std::string language = ' ' + host::language() + ' ';
    const auto used = std::ranges::find_if(
        kScripts, [&](const Script& script) { return script.languages.find(language) != language.npos; });
    systemScript = used == std::end(kScripts) ? &kWestern : used;
    const uint8_t* leads = systemScript->leads;
    // Begins at 1 because the unused ranges, 0 to 0, would otherwise mark the terminating null as
    // a lead byte. For CP932, 0x82 is marked and 0xB1, between the two ranges, is not.
    for (int byte = 1; byte < 256; ++byte) {
        systemLeadBytes[byte] =
            (byte >= leads[0] && byte <= leads[1]) || (byte >= leads[2] && byte <= leads[3]);
    }
}
