/*
 * Decodes the definition record of an editable text and derives from it the format that new text
 * of the field starts with. The constructor reads the bytes once, front to back, and
 * defaultFormatFromDefinition() combines the result with the font found in the movie by class name
 * or id. Bold, italic and language come from the font's own data, or for fonts of the first format
 * from a separate information record. Strings are kept as pointers into the movie's bytes, not
 * copied.
 */
#include "text/classic/field_definition.h"

#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "player/movie/tag_reader.h"
#include "player/movie/tags.h"
#include "text/classic/text_field.h"

namespace {

constexpr int32_t kDefaultSize = -240;
constexpr uint8_t kLatin = 1, kJapanese = 2;

// What follows the name in the information record of a font of the first format.
TagReader infoBehindName(const FontCharacter& font) {
    // The record begins with a length byte and that many bytes of name. Behind them comes the
    // flags byte, where the returned reader stands.
    TagReader info(font.info, 0, font.infoLength);
    info.skipBytes(info.readU8());
    return info;
}

}  // namespace

FieldDefinition::FieldDefinition(const Character& character) : character_(character) {
    TagReader body(character.data, 0, character.dataLength);
    // The flags tell which optional parts follow. The parts have no markers of their own, so they
    // must be read in exactly this order: one read too many or too few shifts everything behind
    // it.
    flags = body.readU16();
    // An id wins when both flags are set. A class name counts only in a movie with usesOrk2();
    // with neither, no height is read and it stays -1.
    if (flags & TextField::kHasFont) {
        fontId = body.readU16();
        height = body.readU16();
    } else if ((flags & TextField::kHasFontClass) && character.movie && character.movie->usesOrk2()) {
        fontClass = body.readString();
        height = body.readU16();
    }
    if (flags & TextField::kHasTextColor) color = body.readRgba(true);
    if (flags & TextField::kHasMaxLength) maxLength = body.readU16();
    if (flags & TextField::kHasLayout) {
        align = body.readU8();
        leftMargin = body.readU16();
        rightMargin = body.readU16();
        indent = body.readI16();
        leading = body.readI16();
    }
    // Present without a flag, between the layout and the initial text.
    variableName = body.readString();
    if (flags & TextField::kHasText) initialText = body.readString();
}

FontCharacter* FieldDefinition::font() const {
    Movie* movie = character_.movie;
    if (!movie || (!fontClass && !fontId)) return nullptr;
    Character* found = fontClass ? movie->characterOfClass(fontClass) : movie->dictionary.find(fontId);
    return found ? found->as<FontCharacter>() : nullptr;
}

void FieldDefinition::applyLayout(ParagraphFormat* out) const {
    if (!(flags & TextField::kHasLayout)) return;
    // A value beyond kJustify falls back to 0.
    out->align = align <= ParagraphFormat::kJustify ? align : 0;
    out->leftMargin = leftMargin;
    out->rightMargin = rightMargin;
    out->indent = indent;
    out->leading = leading;
}

void defaultFormatFromDefinition(const TextField& field, TextFormatRecord* format,
                                 ParagraphFormat* paragraph) {
    format->setUrl("", false);
    format->setTarget("");
    format->color = 0xFF000000;
    // Without a movie there is no definition: size, font name and style keep what the caller
    // passed in.
    if (!field.movie()) return;

    const FieldDefinition definition(*field.displayObject->character);
    const int version = field.movieVersion();
    // Heights in twips are stored negated, as in kDefaultSize: a height of 240 gives the size
    // -240.
    if (definition.height >= 0) format->size = -definition.height;
    format->color = definition.color;
    if (paragraph && version >= 8) definition.applyLayout(paragraph);
    // An id of 0 names no font. init() then sets the size anew, so the height taken above does not
    // count.
    if (!definition.fontId && !definition.fontClass)
        return format->init("Times Roman", kDefaultSize, 0, definition.color, version);

    const FontCharacter* font = definition.font();
    // Size and colour are set by now; font name and style stay as they were.
    if (!font || font->tagCode == kTagFont4 || !font->name) return;
    format->setFontName(font->nameText(), version);
    format->styleFlags = fontStyle(*font);
    // HTML says for itself what is bold.
    if (field.hasFlag(TextField::kHtml)) format->styleFlags &= TextFormatRecord::kShiftJis;
}

uint32_t fontStyle(const FontCharacter& font) {
    constexpr uint8_t kInfoBold = 0x02, kInfoItalic = 0x04, kInfoEncoding = 0xF0, kInfoShiftJis = 0x20;
    if (font.tagCode != kTagFont1)
        return font.flags & (FontCharacter::kBold | FontCharacter::kItalic | FontCharacter::kShiftJis);
    const uint8_t flags = infoBehindName(font).readU8();
    uint32_t style = 0;
    if (flags & kInfoBold) style |= TextFormatRecord::kBold;
    if (flags & kInfoItalic) style |= TextFormatRecord::kItalic;
    // The encoding is a number of four bits and must be compared as a whole: 0x30 contains the bit
    // 0x20 but is another encoding.
    if ((flags & kInfoEncoding) == kInfoShiftJis) style |= TextFormatRecord::kShiftJis;
    return style;
}

uint8_t fontLanguageCode(const FontCharacter& font) {
    if (font.tagCode == kTagFont4) return kLatin;
    uint8_t flags = font.flags;
    if (font.tagCode == kTagFont1) {
        TagReader info = infoBehindName(font);
        flags = info.readU8();
        // Here a language byte follows the flags. Otherwise the flags can tell no more than
        // Japanese from the rest.
        if (font.infoTag == kTagFontInfo2) return info.readU8();
    } else if (getMovieVersion(font.movie) >= 6) {
        return font.language;
    }
    return flags & FontCharacter::kShiftJis ? kJapanese : kLatin;
}

uint8_t fontLanguageCode(const TextField& field) {
    const FontCharacter* font =
        field.movie() ? FieldDefinition(*field.displayObject->character).font() : nullptr;
    return font ? fontLanguageCode(*font) : kLatin;
}
