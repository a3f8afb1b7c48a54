/*
 * Converts UTF-8 text through iconv and takes the number of bytes consumed as the verdict: one
 * function returns the converted text, the other drops it and turns the stopping point into a line
 * number.
 */
#include "odc/letters.h"

#include <iconv.h>

#include <algorithm>

#include "odc/odc.h"

namespace odc {

namespace {

// Answers how many bytes could be converted. The result needs room for them all.
size_t convert(std::string_view utf8, const char* encoding, std::string* result) {
    char *from = const_cast<char*>(utf8.data()), *to = result->data();
    size_t left = utf8.size(), room = result->size();
    const iconv_t converter = iconv_open(encoding, "UTF-8");
    iconv(converter, &from, &left, &to, &room);
    iconv_close(converter);
    // iconv lowers `room` by what it writes, so the difference is the length of the result.
    result->resize(result->size() - room);
    return utf8.size() - left;
}

}  // namespace

std::string toWindowsLetters(std::string_view utf8, int line) {
    std::string result(utf8.size(), '\0');  // never longer
    if (convert(utf8, "WINDOWS-1252", &result) < utf8.size())
        throw Error(line, "movies below version 6 have no such letter in their texts");
    return result;
}

void requireUtf8(std::string_view text) {
    // Each byte of input gives at most one character, and that takes four bytes here.
    std::string ignored(text.size() * sizeof(char32_t), '\0');
    const size_t length = convert(text, "UTF-32LE", &ignored);
    if (length < text.size())
        throw Error(int(std::ranges::count(text.substr(0, length), '\n')) + 1,
                    "this line is not in UTF-8: save the text in that encoding");
}

}  // namespace odc
