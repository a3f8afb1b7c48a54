#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "platform/host/font.h"

// From the names that movies give to the fonts that are installed: the device fonts.
//
// Names are UTF-8; the Japanese generic names are known in Shift-JIS too.

// The family for "_sans", "_serif", "_typewriter" and their Japanese fellows; any other name stays.
std::string_view mapGenericFontName(std::string_view name);

// Names may be a list with commas between them, in which the first that is installed counts.
struct NamedFont {
    std::string_view name;  // without the blanks around it; the last of the list when none is installed
    host::FontId id = host::kNoFont;
};
NamedFont findFirstInstalled(std::string_view names);

// The generic fonts are as high everywhere, whatever stands in for their families. In parts of the em.
struct FontHeight {
    float ascent, descent;
};
std::optional<FontHeight> genericFontHeight(std::string_view name);

// They stand higher than that, by a factor that depends on the size.
int32_t adjustGenericLineHeight(std::string_view name, int32_t value, int32_t sizeTwips);

host::FontId findDeviceFont(std::string_view name);  // exactly that font, or kNoFont

struct DeviceFontRequest {
    enum Language { kJapanese = 2, kKorean = 3, kSimplifiedChinese = 4, kTraditionalChinese = 5 };

    std::string_view names;
    int movieVersion = 10;
    int language = 0;       // chooses the default from version 6 on
    bool shiftJis = false;  // chooses it before
};
// A default when none of the names is installed; kNoFont only when that is missing too.
host::FontId chooseDeviceFont(const DeviceFontRequest& request);
