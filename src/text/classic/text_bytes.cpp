/*
 * Converts text between a field's 16-bit codes, the bytes of its movie and UTF-8. The movie
 * version picks the way: from kFirstWithUnicode on it is a true change between UTF-8 and UTF-16,
 * before that a code merely packs one or two bytes.
 */
#include "text/classic/text_bytes.h"

#include <memory>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/utf.h"

namespace {

std::string textOf(const OwnedText& text) {
    // A conversion that yields null reads as empty text.
    return text ? text.get() : "";
}

}  // namespace

std::u16string codesOf(TextCells cells) {
    std::u16string codes(cells.size(), 0);
    for (size_t i = 0; i < cells.size(); ++i) codes[i] = cells[i].code;
    return codes;
}

std::u16string bytesToCodes(std::string_view bytes, int movieVersion) {
    std::u16string codes;
    if (movieVersion >= kFirstWithUnicode) {
        // Well-formed UTF-8 never has more UTF-16 units than bytes, so this is room enough; the
        // second resize cuts it to what was written.
        codes.resize(bytes.size());
        codes.resize(utf8ToUtf16(bytes.data(), bytes.size(), codes.data(), codes.size()));
        return codes;
    }
    for (size_t i = 0; i < bytes.size(); ++i) {
        char16_t code = static_cast<uint8_t>(bytes[i]);
        if (isDoubleByteLead(bytes[i])) {
            // A lead byte that ends the text has no partner and is dropped.
            if (++i == bytes.size()) break;
            // The bytes 0x82 0xA0 become the code 0x82A0.
            code = static_cast<char16_t>(code << 8 | static_cast<uint8_t>(bytes[i]));
        }
        codes += code;
    }
    return codes;
}

std::string codesToBytes(std::u16string_view codes, int movieVersion) {
    std::string bytes;
    if (movieVersion >= kFirstWithUnicode) {
        // One unit takes three bytes at most; a surrogate pair takes four for its two.
        bytes.resize(3 * codes.size());
        bytes.resize(utf16ToUtf8(codes.data(), codes.size(), bytes.data(), bytes.size()));
        return bytes;
    }
    for (const char16_t code : codes) {
        // The reverse of the packing in bytesToCodes(): 0x82A0 gives two bytes, 0x41 just one.
        if (code > 0xFF) bytes += static_cast<char>(code >> 8);
        bytes += static_cast<char>(code);
    }
    return bytes;
}

std::string bytesToUtf8(const std::string& bytes, int movieVersion, bool shiftJis) {
    if (movieVersion >= kFirstWithUnicode) return bytes;
    return textOf(convertToUtf8(bytes.c_str(), shiftJis ? kEncodingShiftJis : kEncodingSystemScript));
}

std::string utf8ToBytes(const std::string& utf8, int movieVersion) {
    return movieVersion >= kFirstWithUnicode ? utf8
                                             : textOf(convertFromUtf8(utf8.c_str(), kEncodingSystemScript));
}
