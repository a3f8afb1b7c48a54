// Formats of the line-layout engine. One that is in use is locked: whoever wants another look makes a clone.
#pragma once

#include "api/integration/toplevel.h"
#include "text/layout/engine_fonts.h"

namespace ork2 {

inline constexpr Choice<fonts::Rotation> kRotations[] = {{"rotate0", fonts::Rotation::kNone},
                                                         {"rotate90", fonts::Rotation::kThreeQuarters},
                                                         {"rotate180", fonts::Rotation::kHalf},
                                                         {"rotate270", fonts::Rotation::kQuarter}};
inline constexpr Choice<fonts::Baseline> kBaselines[] = {
    {"ideographicTop", fonts::Baseline::kIdeographicTop},
    {"ideographicCenter", fonts::Baseline::kIdeographicCenter},
    {"ideographicBottom", fonts::Baseline::kIdeographicBottom},
    {"roman", fonts::Baseline::kRoman},
    {"ascent", fonts::Baseline::kAscent},
    {"descent", fonts::Baseline::kDescent}};

class FontDescriptionObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    layout::FontDescriptionRecord record;
    bool locked = false;
};

class ElementFormatObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    layout::ElementFormatRecord record;
    Member<FontDescriptionObject> fontDescription;
    bool locked = false;
};

// The running movie's fonts come first, then those that scripts have registered.
const fonts::SfntFont& resolveFont(PlayerToplevel& top, const FontDescriptionObject* description);
void throwIfFailed(PlayerToplevel& top, fonts::FontError error);  // Error 2161

}  // namespace ork2
