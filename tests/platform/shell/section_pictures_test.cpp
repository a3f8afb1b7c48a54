// What is seen of a movie inside an older or newer one: the same as when it plays alone.
#include <algorithm>
#include <cstdint>

#include "tests/platform/shell/program_test.h"

namespace {

using Picture = std::vector<uint32_t>;

// Once the Tab key has found the first button.
Picture pictureOf(const std::string& movie) {
    constexpr int kEnough = 500;  // for the disk, too
    constexpr uint8_t kTab = 0x30;
    Application application;
    application.open(movie.c_str());
    host::step(kEnough);
    // The key goes down and up again before the second wait, so no key is held when the picture is
    // taken, and what the focus draws has had time to appear.
    host::sendKey(host::window(0), {.key = kTab});
    host::sendKey(host::window(0), {.key = kTab, .down = false});
    host::step(kEnough);
    const host::Pixels& frame = host::frame(host::window(0));
    Picture picture;
    for (int y = 0; y < frame.height; ++y) {
        // Rows are measured in bytes but the pointer steps over 32-bit pixels, hence the division:
        // with rows of 800 bytes, row 2 begins 400 pixels in. The casts keep the sum signed.
        const uint32_t* const row =
            frame.data + ptrdiff_t{y} * frame.rowBytes / ptrdiff_t{sizeof *frame.data};
        // The top byte is dropped, so that only the colours are compared.
        for (int x = 0; x < frame.width; ++x) picture.push_back(row[x] & 0xFFFFFF);
    }
    return picture;
}

TEST(SectionPictures, AreThoseOfTheMovieAlone) {
    const std::string intoLevel = "loadMovieNum(\"section.zmv\", 1);";
    const std::string intoClip = "createEmptyMovieClip(\"c\", 1).loadMovie(\"section.zmv\");";
    const struct {
        const char* what;
        int shell;
        std::string load;
        int section;
        const char* script;
    } cases[] = {
        {"a scaled text", 6, intoLevel, 8, R"(
            createTextField("t", 1, 0, 0, 130, 30);
            t.text = "Wherever it is";
            t._xscale = t._yscale = 150;)"},
        {"no frames around buttons", 8, intoClip, 8, R"(
            createEmptyMovieClip("button", 1);
            button.beginFill(0);
            button.lineTo(40, 0);
            button.lineTo(0, 40);
            button.onRelease = function() {};
            _focusrect = false;)"},
    };
    for (const auto& c : cases) {
        const auto first = [](int version) { return "#movie " + std::to_string(version) + " 200x50\n"; };
        // The movie that plays alone has the version of the section, not that of the shell: in the
        // first case 8, though the shell is a 6.
        const std::string alone = makeMovie("section.zmv", first(c.section) + c.script);
        const std::string inside = makeMovie("shell.zmv", first(c.shell) + c.load);
        const Picture expected = pictureOf(alone);
        // Two blank pictures would be equal as well, so some black of the text or the triangle
        // must be seen first.
        EXPECT_GT(std::ranges::count(expected, 0u), 0) << c.what;
        EXPECT_TRUE(pictureOf(inside) == expected) << c.what;
    }
}

}  // namespace
