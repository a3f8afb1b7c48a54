// How fast text is measured in a font of the device. Word wrapping asks for every beginning of a line.
#include <chrono>
#include <cstdio>
#include <string_view>

#include "fonts/device_font.h"

static void measure(const char* name, std::u16string_view line, int rounds) {
    const DeviceFont font{chooseDeviceFont({"_sans"}), 14};
    font.measure(line);  // loads the font
    const auto start = std::chrono::steady_clock::now();
    for (int round = 0; round < rounds; ++round)
        for (size_t length = 1; length <= line.size(); ++length) font.measure(line.substr(0, length));
    const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
    std::printf("%-22s %8.0f ns a text\n", name, time.count() / rounds / double(line.size()));
}

int main() {
    constexpr std::u16string_view kCyrillic = u"Съешь же ещё этих мягких французских булок, да выпей чаю";
    measure("Latin", u"The quick brown fox jumps over the lazy dog, and back again", 10000);
    measure("Cyrillic, first time", kCyrillic, 1);
    measure("Cyrillic, again", kCyrillic, 10000);
}
