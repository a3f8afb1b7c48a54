// How fast text is measured in a font of the device, beside Pango. Word wrapping asks for every beginning of
// a line. Nanoseconds a text.
#include <pango/pangocairo.h>

#include <chrono>
#include <string>

#include "bench/measure.h"
#include "fonts/device_font.h"

// Measures each beginning of the line, from one character to all of them, and returns the mean for
// one beginning. A line of 59 characters in 100 rounds makes 5900 calls. Cutting out the
// beginnings is part of the time on both sides. The line must not be empty.
template <class Text, class Measure>
static double nanoseconds(const Text& line, int rounds, Measure measure) {
    measure(line.substr(0, 1));  // loads the font
    const auto start = std::chrono::steady_clock::now();
    for (int round = 0; round < rounds; ++round)
        for (size_t length = 1; length <= line.size(); ++length) measure(line.substr(0, length));
    const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
    return time.count() / rounds / double(line.size());
}

// Takes the same text twice, as UTF-16 for our font and as UTF-32 for Pango. The conversion to
// UTF-8, which Pango needs, is counted as part of its price.
static void compare(const char* name, const std::u16string& line, const std::u32string& same, int rounds) {
    constexpr int kSize = 14;
    const DeviceFont font{chooseDeviceFont({"_sans"}), kSize};
    PangoContext* const context = pango_font_map_create_context(pango_cairo_font_map_get_default());
    PangoFontDescription* const sans = pango_font_description_from_string("sans");
    // An absolute size is in pixels and not in points, so both sides set the text at 14 pixels
    // whatever the resolution.
    pango_font_description_set_absolute_size(sans, kSize * PANGO_SCALE);
    pango_context_set_font_description(context, sans);
    PangoLayout* const layout = pango_layout_new(context);
    const double theirs = nanoseconds(same, rounds, [&](const std::u32string& text) {
        char* const utf8 =
            g_ucs4_to_utf8(reinterpret_cast<const gunichar*>(text.c_str()), -1, nullptr, nullptr, nullptr);
        int width = 0;
        pango_layout_set_text(layout, utf8, -1);
        pango_layout_get_pixel_size(layout, &width, nullptr);
        g_free(utf8);
    });
    printRatio(name, nanoseconds(line, rounds, [&](const std::u16string& text) { font.measure(text); }),
               theirs);
    g_object_unref(layout);
    pango_font_description_free(sans);
    g_object_unref(context);
}

// Pastes the prefixes u and U to the text, which must therefore be a literal, as must the name.
#define COMPARE(name, text, rounds) compare(name ", Pango", u##text, U##text, rounds)

int main() {
    COMPARE("Latin", "The quick brown fox jumps over the lazy dog, and back again", 100);
    // One round only, and before the next line: more rounds, or the other order, would hide the
    // cost of characters that have not been met yet.
    COMPARE("Cyrillic, first time", "Съешь же ещё этих мягких французских булок, да выпей чаю", 1);
    COMPARE("Cyrillic, again", "Съешь же ещё этих мягких французских булок, да выпей чаю", 100);
}
