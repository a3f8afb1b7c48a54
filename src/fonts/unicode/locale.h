#pragma once

#include <string_view>

#include "fonts/sfnt/tag.h"

namespace fonts {

// One of the languages that text layout knows. The records are constants, so their addresses tell them apart.
struct Locale {
    enum class Trait : uint8_t { kNone, kRightToLeft, kTurkicCasing };

    std::string_view language, region;
    Tag openTypeTag;
    Trait trait = Trait::kNone;

    static const Locale& root();
    // "zh-Hant-TW", "pt_BR". An unknown region gives the language alone, an unknown language the root.
    static const Locale& parse(std::string_view name);

    const Locale* parent() const;  // zh_TW, zh, the root, null
    bool isRightToLeft() const { return trait == Trait::kRightToLeft; }
    bool usesTurkicCasing() const { return trait == Trait::kTurkicCasing; }
};

}  // namespace fonts
