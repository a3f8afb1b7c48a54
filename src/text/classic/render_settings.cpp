/*
 * Reads how a text is to be smoothed from its character's record and answers it for a display
 * object. The settings hang on the object, made by the first call that needs them, and hold the
 * character's id to show whether they still fit. The getters turn values that leave the matter
 * open into definite ones.
 */
#include "text/classic/render_settings.h"

#include "display/display_object.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "player/movie/tag_reader.h"

TextRenderSettings::TextRenderSettings(const Character& text) : characterId(text.id) {
    constexpr uint32_t kLength = 9;  // the movie reader has seen to it
    const uint8_t* data = nullptr;
    if (const auto* field = text.as<EditTextCharacter>()) data = field->renderingSettings;
    if (const auto* fixed = text.as<StaticTextCharacter>()) data = fixed->renderingSettings;
    if (!data) return;
    TagReader record(data, 0, kLength);
    antiAliasType = record.readUBits(2);
    gridFitType = record.readUBits(3);
    thickness = record.readF32();
    sharpness = record.readF32();
}

TextRenderSettings& ensureTextRenderSettings(DisplayObject& object) {
    // An object may come to show another character. What scripts changed in the old settings is
    // then gone with them.
    const TextRenderSettings* settings = object.ext->fontRenderingState.get();
    if (!settings || settings->characterId != object.character->id)
        object.setFontRenderingState(std::make_shared<TextRenderSettings>(*object.character));
    return *object.ext->fontRenderingState;
}

int32_t gridFitTypeOf(const TextRenderSettings& settings) {
    return settings.gridFitType == TextRenderSettings::kUnsetFit ? TextRenderSettings::kPixelFit
                                                                 : settings.gridFitType;
}

int32_t antiAliasTypeOf(DisplayObject& object) {
    const Movie* movie = object.character->movie;
    // A mode of the whole movie outranks what the object's settings say, and no settings are made
    // then.
    if (movie && movie->antialiasMode != Movie::kDefaultAntialiasMode) return movie->antialiasMode;
    const int32_t type = ensureTextRenderSettings(object).antiAliasType;
    if (type != TextRenderSettings::kByVersion) return type;
    return getMovieVersion(movie) >= 8 ? TextRenderSettings::kAdvanced : TextRenderSettings::kNormal;
}

bool usesAdvancedAntialiasing(DisplayObject& object) {
    return antiAliasTypeOf(object) == TextRenderSettings::kAdvanced;
}
