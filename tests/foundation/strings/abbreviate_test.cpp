/*
 * Runs abbreviateText over a table of texts, width limits and ends to cut, with a fake measurer in
 * place of a real font. Limits are written in characters and turned into pixels, so the expected
 * texts can be counted by hand. The rows cover texts that fit, parts dropped at separators, and
 * parts too long to keep whole.
 */
#include "foundation/strings/abbreviate.h"

#include <gtest/gtest.h>

#include <algorithm>

TEST(Abbreviate, keepsWhatTellsMost) {
    const TextMeasurer tenPixelsEach = [](const std::string& text) {
        // Bytes of the form 10xxxxxx continue a UTF-8 character and add no width, so the two bytes
        // of ä measure 10 pixels.
        return 10 * int(std::ranges::count_if(text, [](char byte) { return (byte & 0xC0) != 0x80; }));
    };
    constexpr auto kMiddle = Abbreviation::kMiddle, kStart = Abbreviation::kStart;
    const struct {
        const char* text;
        char separator;
        int characters;
        Abbreviation abbreviation;
        const char* wanted;
    } kCases[] = {
        {"/home/me/x.zmv", '/', 14, kMiddle, "/home/me/x.zmv"},
        {"/home/me/films/old/x.zmv", '/', 20, kMiddle, "/home/me/.../x.zmv"},
        {"/home/me/films/old/x.zmv", '/', 11, kMiddle, "/.../x.zmv"},
        {"/home/me/films/old/x.zmv", '/', 10, kMiddle, "/home/m..."},  // no room for the last part
        {"http://example.com/", '/', 15, kMiddle, "http://.../"},
        {"films/x", '/', 6, kMiddle, "fil..."},
        {"\xC3\xA4\xC3\xB6\xC3\xBC\xC3\x9F\xC3\xA4\xC3\xB6", '/', 5, kMiddle, "\xC3\xA4\xC3\xB6..."},
        {"ab", '/', 1, kMiddle, "ab"},
        {"films.of.example.com", '.', 16, kStart, "...example.com"},
        {"films.of.example.com", '.', 14, kStart, "...example.com"},
        {"averylongname", '.', 7, kStart, "...name"},
        {"example.com.", '.', 6, kStart, "...om."},
        {"example.com", '.', 1, kStart, "..."},
    };
    for (const auto& each : kCases) {
        // Five pixels are half a character, so a limit of 5 characters becomes 55 and falls
        // between two whole widths.
        constexpr int kMargin = 5;
        EXPECT_EQ(abbreviateText(tenPixelsEach, each.text, each.separator, each.characters * 10 + kMargin,
                                 each.abbreviation),
                  each.wanted);
    }
}
