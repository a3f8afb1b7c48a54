#pragma once

#include <cstdint>

struct Character;
class DisplayObject;

// How the glyphs of a static text or a field are smoothed. It starts as the movie says for the character;
// scripts change it, and invalidate the object then.
class TextRenderSettings {
  public:
    enum AntiAliasType { kNormal = 0, kAdvanced = 1, kByVersion = 3 };
    enum GridFit { kNoFit = 0, kPixelFit = 1, kSubpixelFit = 2, kUnsetFit = 7 };

    explicit TextRenderSettings(const Character& text);
    bool operator==(const TextRenderSettings&) const = default;

    int32_t antiAliasType = kNormal;
    int32_t gridFitType = kUnsetFit;
    float thickness = 0;  // -200 to 200
    float sharpness = 0;  // -400 to 400
    uint16_t characterId;
};

// The object must show a text. Made at first use, and anew for another character.
TextRenderSettings& ensureTextRenderSettings(DisplayObject& object);

int32_t gridFitTypeOf(const TextRenderSettings& settings);  // never unset
int32_t antiAliasTypeOf(DisplayObject& object);             // as its movie and that one's version have it
bool usesAdvancedAntialiasing(DisplayObject& object);
