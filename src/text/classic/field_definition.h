#pragma once

#include <cstdint>

#include "text/classic/paragraph_format.h"

struct Character;
struct FontCharacter;
class TextField;
struct TextFormatRecord;

// What a movie says about an editable text. What the data lack reads as 0 or null.
struct FieldDefinition {
    explicit FieldDefinition(const Character& character);

    FontCharacter* font() const;  // null: none is named, or what is named is no font
    void applyLayout(ParagraphFormat* out) const;

    uint16_t flags = 0;  // TextField::Flag
    uint16_t fontId = 0;
    const char* fontClass = nullptr;  // instead, in movies of the second script machine
    int32_t height = -1;              // twips; -1: not given
    uint32_t color = 0xFF000000;
    uint16_t maxLength = 0;
    uint8_t align = 0;
    uint16_t leftMargin = 0, rightMargin = 0;
    int16_t indent = 0, leading = 0;
    const char* variableName = nullptr;  // these lie in the movie's bytes
    const char* initialText = nullptr;

  private:
    const Character& character_;
};

// Sets what the field's definition says about new text; `paragraph` may be null.
void defaultFormatFromDefinition(const TextField& field, TextFormatRecord* format,
                                 ParagraphFormat* paragraph);

// Bold, italic and Shift-JIS, as bits of TextFormatRecord::Style.
uint32_t fontStyle(const FontCharacter& font);

// 0: none, 1 Latin or unknown, 2 Japanese, 3 Korean, 4 simplified and 5 traditional Chinese.
uint8_t fontLanguageCode(const FontCharacter& font);
uint8_t fontLanguageCode(const TextField& field);  // of the font that the definition names
