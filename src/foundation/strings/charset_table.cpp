/*
 * Finds the number of the Windows code page that belongs to a character set's name. The data is
 * one constant table whose rows pair a number with a string of several names, so one code page can
 * have many names without a second table. The lookup goes through the rows in order and through
 * the names of each row in place, without splitting or copying them, and ignores case. It keeps no
 * state between calls.
 */
#include <cstring>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"

namespace {

struct CodePage {
    // The largest number here, 65001, still fits in 16 bits. The lookup returns an int, which
    // leaves -1 free for unknown names.
    uint16_t id;
    // A name cannot hold a blank itself: the search would take it for the end of the name.
    const char* names;  // separated by blanks
};

// Registered names and the common other ones.
// clang-format off
constexpr CodePage kCodePages[] = {
    {37, "IBM037"},
    {437, "IBM437 cp437"},
    {500, "IBM500"},
    {708, "ASMO-708"},
    {720, "DOS-720"},
    {737, "IBM737"},
    {775, "IBM775"},
    {850, "IBM850 cp850"},
    {852, "IBM852 cp852"},
    {855, "IBM855"},
    {857, "IBM857"},
    {858, "IBM00858"},
    {860, "IBM860"},
    {861, "IBM861"},
    {862, "IBM862 DOS-862"},
    {863, "IBM863"},
    {864, "IBM864"},
    {865, "IBM865"},
    {866, "IBM866 cp866"},
    {869, "IBM869"},
    {870, "IBM870"},
    {874, "windows-874 TIS-620"},
    {932, "shift_jis shift-jis sjis ms_Kanji csShiftJIS x-sjis windows-31j"},
    {936, "gb2312 gbk chinese GB_2312-80 csGB2312 csISO58GB231280 x-cp936 cn-gb"},
    {949, "ks_c_5601-1987 ks_c_5601-1989 KS_C_5601 KSC_5601 korean csKSC56011987 iso-ir-149"},
    {950, "big5 big5-hkscs cn-big5 csbig5 x-x-big5"},
    {1026, "IBM1026"},
    {1047, "IBM1047"},
    {1200, "utf-16 utf-16le unicode ISO-10646-UCS-2"},
    {1201, "utf-16be unicodeFFFE"},
    {1250, "windows-1250 x-cp1250"},
    {1251, "windows-1251 x-cp1251"},
    {1252, "windows-1252 x-ansi"},
    {1253, "windows-1253"},
    {1254, "windows-1254"},
    {1255, "windows-1255"},
    {1256, "windows-1256 cp1256"},
    {1257, "windows-1257"},
    {1258, "windows-1258"},
    {1361, "Johab"},
    {10000, "macintosh x-mac-roman"},
    {10001, "x-mac-japanese"},
    {10007, "x-mac-cyrillic"},
    {10029, "x-mac-ce"},
    {20127, "us-ascii ascii ANSI_X3.4-1968 ISO646-US us csASCII iso-ir-6"},
    {20866, "koi8-r koi koi8 csKOI8R"},
    {20932, "x-euc-jp-0208-0212"},
    {21866, "koi8-u koi8-ru"},
    {28591, "iso-8859-1 iso8859-1 iso_8859-1 latin1 l1 csISOLatin1 iso-ir-100 cp819 ibm819"},
    {28592, "iso-8859-2 iso8859-2 iso_8859-2 latin2 l2 csISOLatin2 iso-ir-101"},
    {28593, "iso-8859-3 iso_8859-3 latin3 l3 csISOLatin3 iso-ir-109"},
    {28594, "iso-8859-4 iso_8859-4 latin4 l4 csISOLatin4 iso-ir-110"},
    {28595, "iso-8859-5 iso_8859-5 cyrillic csISOLatinCyrillic iso-ir-144"},
    {28596, "iso-8859-6 iso_8859-6 arabic csISOLatinArabic ECMA-114 iso-ir-127"},
    {28597, "iso-8859-7 iso_8859-7 greek greek8 csISOLatinGreek ECMA-118 iso-ir-126"},
    {28598, "iso-8859-8 iso_8859-8 hebrew csISOLatinHebrew visual iso-ir-138"},
    {28599, "iso-8859-9 iso_8859-9 latin5 l5 csISOLatin5 iso-ir-148"},
    {28603, "iso-8859-13"},
    {28605, "iso-8859-15 iso_8859-15 latin9 l9 csISOLatin9"},
    {38598, "iso-8859-8-i logical"},
    {50220, "iso-2022-jp"},
    {50221, "csISO2022JP"},
    {50225, "iso-2022-kr csISO2022KR"},
    {51932, "euc-jp x-euc x-euc-jp csEUCPkdFmtJapanese"},
    {51936, "euc-cn x-euc-cn"},
    {51949, "euc-kr csEUCKR"},
    {52936, "hz-gb-2312"},
    {54936, "gb18030"},
    {65000, "utf-7 csUnicode11UTF7 unicode-1-1-utf-7"},
    {65001, "utf-8 unicode-1-1-utf-8 unicode-2-0-utf-8"},
};
// clang-format on

}  // namespace

int codePageOfCharset(const char* name) {
    // A request with a blank is refused, or "IBM437 cp437" would match the text of a row across
    // two of its names.
    if (!name || !*name || strchr(name, ' ')) return -1;
    for (const CodePage& page : kCodePages) {
        for (const char* candidate = page.names; candidate;) {
            const char *end = matchPrefixNoCase(candidate, name), *blank = strchr(candidate, ' ');
            // A prefix is not enough: the candidate has to end where the request does. "koi"
            // passes over "koi8-r", where an "8" follows, then matches the next name of that row
            // and gives 20866.
            if (end && (!*end || *end == ' ')) return page.id;
            // The last name of a row has no blank behind it, so the null pointer ends this loop
            // and the next row follows.
            candidate = blank ? blank + 1 : nullptr;
        }
    }
    return -1;
}
