/*
 * Decodes and writes percent escapes in addresses, paths and form data. The decoders and the path
 * check all read an escape through escapedByte, so they agree on what a valid one is.
 * urlDecodeStep handles one piece of text at a time under the caller's options and returns where
 * to go on; decodeUrlVariables first splits at the raw separators and then runs it over each name
 * and value.
 */
#include "foundation/strings/url_text.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"

namespace {

// The byte of the escape at `s`, or -1. Never reads past the text's end.
int escapedByte(const char* s) {
    if (*s != '%') return -1;
    int high = hexDigitValue(s[1]);
    // The second digit is read only after the first proved valid, so a NUL right behind the "%" is
    // not passed.
    int low = high < 0 ? -1 : hexDigitValue(s[2]);
    return low < 0 ? -1 : high << 4 | low;
}

// Does the escape of this byte stay as it is?
bool isKept(int byte, const UrlDecodeOptions& options) {
    // The byte 0 must be handled first: strchr also finds the NUL at the end of its text and would
    // count it as a separator.
    if (byte == 0) return options.keepNul || options.movieVersion >= 9;
    return options.keepSeparators && strchr("&+=%", byte);
}

// Decodes all escapes that follow each other: only together they are whole characters.
const char* appendConvertedRun(const char* position, CharBuffer* out, const UrlDecodeOptions& options) {
    CharBuffer run;
    for (int byte; (byte = escapedByte(position)) > 0 && !isKept(byte, options); position += 3) {
        run.appendChar(char(byte));
    }
    const OwnedText converted = convertToUtf8(run.text(), kEncodingSystemScript);
    // When the conversion fails, the decoded bytes are kept as they are.
    out->append(converted ? converted.get() : run.text());
    return position;
}

}  // namespace

std::string decodeEscapes(const std::string& text) {
    std::string result;
    // Compares with the real end, so a NUL inside the text does not stop the loop. A malformed
    // escape is copied as it stands.
    for (const char* s = text.c_str(); s != text.c_str() + text.size();) {
        const int byte = escapedByte(s);
        result += byte >= 0 ? char(byte) : *s;
        s += byte >= 0 ? 3 : 1;
    }
    return result;
}

std::string_view withoutLineEnd(std::string_view address) {
    // For a text of blanks alone nothing is found, and npos + 1 wraps to 0.
    const size_t end = address.find_last_not_of(" \t\r\n") + 1;
    return address.find_first_of("\r\n", end) == address.npos ? address : address.substr(0, end);
}

bool pathEscapesRoot(const char* path, bool stopAtQuery) {
    int depth = 0, dots = 0, others = 0;  // characters of the current segment
    for (bool ends = !path; !ends;) {
        // The end counts as a separator, so that the last segment is judged too. A "?" is looked
        // for before decoding, so "%3F" belongs to the segment.
        ends = !*path || (stopAtQuery && *path == '?');
        int byte = escapedByte(path);
        char c = byte >= 0 ? char(byte) : *path;
        path += byte >= 0 ? 3 : 1;
        if (!ends && c != '/' && c != '\\') {
            (c == '.' ? dots : others)++;
            continue;
        }
        // A name goes one level down, and three or more dots are a name; "." and empty segments
        // change nothing. "a/../../b" goes to 1, 0 and then -1, which returns true.
        if (others || dots > 2) {
            depth++;
        } else if (dots == 2 && --depth < 0) {
            return true;
        }
        dots = others = 0;
    }
    return false;
}

std::string escapedAddress(const std::string& address) {
    std::string text;
    for (const char c : address) {
        // Where char is signed, bytes from 0x80 on are negative and fail the first test, so they
        // are escaped as well. A "%" passes.
        if (c > ' ' && c < 0x7F && !strchr("\"<>\\^{}`|", c)) {
            text += c;
        } else {
            text += {'%', hexDigit(uint8_t(c) >> 4), hexDigit(c)};
        }
    }
    return text;
}

OwnedText escapeNonAsciiCopy(const char* s) {
    if (!s) return nullptr;
    size_t length = 0;
    // Measures with the same test as the loop that writes; the two must agree, or the copy would
    // not fit.
    for (const char* c = s; *c; c++) length += *c < 0 ? 3 : 1;
    OwnedText copy = allocString(length);
    if (!copy) return nullptr;
    for (char* to = copy.get(); *s; s++) {
        if (*s < 0) {
            *to++ = '%';
            *to++ = hexDigit(uint8_t(*s) >> 4);
            *to++ = hexDigit(*s);
        } else {
            *to++ = *s;
        }
    }
    return copy;
}

const char* urlDecodeStep(const char* position, CharBuffer* out, const UrlDecodeOptions& options) {
    if (!*position) return position;
    if (*position == '+' && !options.keepSeparators) {
        out->appendChar(' ');
        return position + 1;
    }
    if (*position != '%') {
        out->appendChar(*position);
        return position + 1;
    }
    if (!position[1] || !position[2]) return position + strlen(position);  // cut short: the rest is dropped
    int byte = escapedByte(position);
    // A damaged escape writes nothing and is skipped up to and including its bad digit: "%G1x"
    // goes on at "1x", "%1Gx" at "x".
    if (byte < 0) return position + (hexDigitValue(position[1]) < 0 ? 2 : 3);
    if (isKept(byte, options)) {
        out->appendN(position, 3);
        return position + 3;
    }
    // The run ends at a byte of 0 or a kept one without moving. Sent there, such an escape would
    // return the same position and the caller would loop forever.
    if (byte && options.convertEscapes) return appendConvertedRun(position, out, options);
    out->appendChar(char(byte));
    return position + 3;
}

std::vector<std::pair<std::string, std::string>> decodeUrlVariables(std::string_view text,
                                                                    const UrlDecodeOptions& options) {
    const auto decoded = [&](std::string_view part) {
        // urlDecodeStep reads up to a NUL, which a view does not have. The copy also stops a cut
        // escape from reaching into the next pair.
        const std::string piece(part);
        CharBuffer plain;
        for (const char* at = piece.c_str(); *at;) at = urlDecodeStep(at, &plain, options);
        return std::string(plain.text());
    };
    std::vector<std::pair<std::string, std::string>> variables;
    while (!text.empty()) {
        const std::string_view pair = text.substr(0, text.find('&'));
        const std::string_view name = pair.substr(0, pair.find('='));
        // Without a "=" the minimum leaves an empty value. "a=1&b&c=x=y" gives a with "1", b with
        // "" and c with "x=y".
        variables.emplace_back(decoded(name), decoded(pair.substr(std::min(name.size() + 1, pair.size()))));
        text.remove_prefix(std::min(pair.size() + 1, text.size()));
    }
    return variables;
}
