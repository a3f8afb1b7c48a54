/*
 * Checks URL decoding and encoding, the splitting of form variables, and the test for paths that
 * climb above their start. Decoding works in steps, and the options and the movie version decide
 * which escapes stay as written. Much of the data is damaged on purpose, to show how far a broken
 * escape reaches.
 */
#include "foundation/strings/url_text.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace {

// Each step appends what it decoded and returns where the next one begins; the loop ends at the
// terminating NUL.
std::string decode(const char* text, UrlDecodeOptions options) {
    CharBuffer out;
    while (*text) text = urlDecodeStep(text, &out, options);
    return out.text();
}

}  // namespace

TEST(UrlText, Decodes) {
    struct Case {
        const char *text, *decoded;
    };
    // A broken escape is dropped up to and including the first character that is no hexadecimal
    // digit: "%4zab" loses "%4z" and leaves "ab".
    const Case cases[] = {
        {"a+b%20c%4A%4a", "a b cJJ"},
        {"%zab", "ab"},
        {"%4zab", "ab"},
        {"100%", "100"},
        {"a%4", "a"},
        {"%26%2B", "&+"},
        {"%C3%A9\u00E9", "\u00E9\u00E9"},
        {"\xE2", "\xE2"},
    };
    for (const Case& t : cases) EXPECT_EQ(decode(t.text, {.movieVersion = 8}), t.decoded) << t.text;

    // Up to this version a decoded NUL ends the text, which is why "b" is missing; version 9 or
    // keepNul leaves the escape as written.
    EXPECT_EQ(decode("a%00b", {.movieVersion = 8}), "a");
    EXPECT_EQ(decode("a%00b", {.movieVersion = 9}), "a%00b");
    EXPECT_EQ(decode("a%00b", {.movieVersion = 8, .keepNul = true}), "a%00b");
    // Escapes for &, +, = and % stay encoded, so a later split at separators is not misled. %41 is
    // no separator and becomes A.
    EXPECT_EQ(decode("a+%26%2B%3d%25%41", {.movieVersion = 8, .keepSeparators = true}), "a+%26%2B%3d%25A");
    // The bytes E9 and 80 are no complete UTF-8 here and come out as the Windows-1252 characters é
    // and €.
    EXPECT_EQ(decode("%E9%80 %E9", {.movieVersion = 8, .convertEscapes = true}), "\u00E9\u20AC \u00E9");
}

TEST(UrlText, DamageInOneVariableDoesNotReachTheNext) {
    // A broken escape stops at & or =, so "10%&price" still yields two variables. The first =
    // splits name from value, and an empty stretch between two & gives an empty pair.
    const std::vector<std::pair<std::string, std::string>> variables = decodeUrlVariables(
        "discount=10%&price=5&%=1&a=b=c&&city=K\xF6ln+S%FCd&zip=5%30&flag&x=%4", {.movieVersion = 8});
    // The literal is divided before "d" because a \x escape would take that letter as another
    // hexadecimal digit.
    const std::vector<std::pair<std::string, std::string>> expected = {{"discount", "10"},
                                                                       {"price", "5"},
                                                                       {"", "1"},
                                                                       {"a", "b=c"},
                                                                       {"", ""},
                                                                       {"city",
                                                                        "K\xF6ln S\xFC"
                                                                        "d"},
                                                                       {"zip", "50"},
                                                                       {"flag", ""},
                                                                       {"x", ""}};
    EXPECT_EQ(variables, expected);
}

TEST(UrlText, Encodes) {
    CharBuffer b;
    b.appendUrlEncoded("aZ9 -_\u00E9", 8, false, false);
    // The third argument turns a space into + instead of %20.
    b.appendUrlEncoded(" &", 8, true, false);
    // With the last argument set, version 8 writes é as the single byte E9, while version 5 keeps
    // the two UTF-8 bytes.
    b.appendUrlEncoded("\u00E9", 8, false, true);
    b.appendUrlEncoded("\u00E9", 5, false, true);
    EXPECT_STREQ(b.text(), "aZ9%20%2D%5F%C3%A9+%26%E9%C3%A9");
    b = CharBuffer::fromCString("http://a.b/\u00E9 <x>\"%");
    b.escape();
    EXPECT_STREQ(b.text(), "http://a.b/\u00E9%20%3Cx%3E%22%25");
    OwnedText ascii = escapeNonAsciiCopy("a \u00E9%");
    EXPECT_STREQ(ascii.get(), "a %C3%A9%");
}

TEST(UrlText, PathsThatClimbAboveTheirStart) {
    // The depth must not fall below zero on the way. Three dots, "a.." and "a%2e%2e" are ordinary
    // names, not steps upward.
    const char* inside[] = {"",     "a/b",  "a/../b",   "./a/./..", "a/b/../../c", "...",
                            "a..b", "..a/", "/a//../b", "%2e/%2e",  "a%2e%2e"};
    const char* outside[] = {"..",   "../a",        "a/../..",      "/..",  "%2e%2E/a",
                             ".%2e", "a%2f..%2f..", "a\\..\\..\\b", "./..", "a/../../a/b/c"};
    // Escaped dots and slashes and backslashes count like plain ones. The last path ends below its
    // start but still fails, as it passes above it in between.
    for (const char* path : inside) EXPECT_FALSE(pathEscapesRoot(path, false)) << path;
    for (const char* path : outside) EXPECT_TRUE(pathEscapesRoot(path, true)) << path;
    // The flag makes ? end the path. Without it "a?" is a directory, and the second ".." already
    // climbs out.
    EXPECT_FALSE(pathEscapesRoot("a?/../../..", true));
    EXPECT_TRUE(pathEscapesRoot("a?/../../..", false));
}
