// Lays out the input as UTF-16 text. Its first unit chooses font, rules, direction and width.
#include <cstring>

#include "memory/script_thread.h"
#include "tests/fonts/text_fixture.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace fonts;
    if (size < 2) return 0;
    std::u16string text(size / 2 - 1, 0);
    std::memcpy(text.data(), data + 2, 2 * text.size());
    const char* const paths[] = {test::kSans, test::kHindi, test::kThai, test::kJapanese};
    const SpaceRules spaces(Locale::parse("th"));
    const EastAsianRules eastAsian;
    const JustificationRules& rules =
        data[0] & 4 ? static_cast<const JustificationRules&>(spaces) : eastAsian;
    runOnScriptThread([&] {
        test::layOutParagraph(text, test::font(paths[data[0] & 3]), rules, 100 * data[1], data[0] >> 3 & 1);
    });
    return 0;
}
