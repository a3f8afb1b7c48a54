/*
 * Gives scripts their font objects and keeps the registry of fonts that movies share. A font
 * object stands for a movie's font character, for a device family, or for neither, and the getters
 * and hasGlyphs branch on which of these is set. registerFont fills the registry with at most one
 * entry for a name, style and technique; findRegisteredFont looks one up for text code, and
 * enumerateFonts lists it between the current movie's fonts and the device's.
 */
#include "api/text/font.h"

#include <algorithm>

#include "api/text/font.natives.h"
#include "display/drawing/engine_font.h"
#include "fonts/unicode/unicode.h"
#include "foundation/strings/byte_text.h"
#include "platform/host/font.h"
#include "player/movie/movie.h"
#include "player/movie/tags.h"
#include "text/classic/drawing/embedded_font.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

// Each entry has a character, because registerFont refuses objects without one. findEntry and
// enumerateFonts rely on this and dereference it unchecked.
struct RegisteredFonts final : GCFinalizable {
    CollectedList<Member<FontObject>> fonts{GC::of(this)};
};

// Other flag bits are masked off, so the result is 0 to 3 and can index kFontStyles.
uint8_t styleOf(const FontCharacter& font) {
    return font.flags & (FontCharacter::kBold | FontCharacter::kItalic);
}

FontTechnique techniqueOf(const FontCharacter& font) {
    return font.tagCode == kTagFont4 ? FontTechnique::kCff : FontTechnique::kClassic;
}

// Returns the slot, not the font, so that registerFont can put another object in its place. Names
// match without regard to case: "Body" and "body" with the same style and technique are one entry.
Member<FontObject>* findEntry(PlayerToplevel& top, const char* name, uint8_t style, FontTechnique technique) {
    for (Member<FontObject>& entry : top.state<RegisteredFonts>().fonts) {
        const FontCharacter& font = *entry->character;
        if (styleOf(font) == style && techniqueOf(font) == technique &&
            equalsNoCase(font.nameText().c_str(), name))
            return &entry;
    }
    return nullptr;
}

// The object goes on the list still blank; the caller then sets its character or its deviceFamily.
FontObject* addFont(PlayerToplevel& top, ArrayObject* list) {
    FontObject* const font = top.make<FontObject>(FontNatives::kClass);
    list->push(font->atom());
    return font;
}

// What others would supply in its place does not count.
bool hasDeviceGlyphs(const char* family, std::u16string_view text) {
    // The check below reads just the font and number of each glyph, no positions, so one fixed
    // size will do.
    constexpr int kAnySize = 12;
    const host::FontId font = host::findFont(family);
    const auto glyphs = host::layoutText(font, kAnySize, 0, text.data(), int(text.size())).glyphs;
    // A glyph from a substitute font or with number 0 counts as missing. If the layout yields no
    // glyphs, finding the family is enough.
    return font != host::kNoFont && std::ranges::all_of(glyphs, [font](const host::PlacedGlyph& glyph) {
               return glyph.font == font && glyph.glyph;
           });
}

bool hasCffGlyphs(const fonts::SfntFont& font, std::u16string_view text) {
    fonts::FontError error = fonts::FontError::kNone;
    // nextCodePoint moves i on, so a surrogate pair is looked up as one code. A place that yields
    // no code point makes the answer false.
    for (size_t i = 0; i < text.size();) {
        const auto code = fonts::Unicode::nextCodePoint(text, i);
        if (!code || font.glyphFor(error, *code) == 0 || fonts::failed(error)) return false;
    }
    // Glyphs alone do not suffice: without horizontal metrics the font counts as unable to show
    // even an empty text.
    return font.tables().hmtx.has_value();
}

// Classic fonts are asked for each UTF-16 unit, engine fonts for each code point. A character that
// is neither kind of font has no glyphs.
bool hasEmbeddedGlyphs(FontCharacter& character, std::u16string_view text) {
    if (const EngineFont* const font = EngineFont::of(character)) return hasCffGlyphs(font->sfnt(), text);
    const std::optional<EmbeddedFont> font = EmbeddedFont::of(character);
    return font && std::ranges::all_of(text, [&](char16_t code) {
               return font->glyphIndexOfChar(code) != EmbeddedFont::kNoGlyph;
           });
}

}  // namespace

FontObject::FontObject(VTable* vtable, ScriptObject* prototype) : ScriptObject(vtable, prototype) {
    // A class without a linked font leaves character null, which registerFont uses to tell that
    // there is nothing to register.
    if (Character* const linked =
            PlayerToplevel::of(this).codeContext().findCharacterForClass(traits(), kFontKind))
        setCharacter(linked->as<FontCharacter>());
}

// character is a raw pointer, so both members must change together: movie_ keeps the owner alive
// for as long as this object points into it.
void FontObject::setCharacter(FontCharacter* font) {
    character = font;
    movie_ = font->movie;
}

FontCharacter* findRegisteredFont(PlayerToplevel& top, const char* name, uint8_t style,
                                  FontTechnique technique) {
    const Member<FontObject>* const entry = findEntry(top, name, style, technique);
    return entry ? (*entry)->character : nullptr;
}

String* FontNatives::get_fontName(NativeCall& call, FontObject* self) {
    return self->character ? call.core.newString(self->character->nameText()) : self->deviceFamily.get();
}

String* FontNatives::get_fontStyle(NativeCall& call, FontObject* self) {
    if (!self->character && !self->deviceFamily) return nullptr;
    // The style bits serve as the index: bold and italic together give 3, "boldItalic". A device
    // font is reported as "regular".
    return call.core.internStringUTF8(kFontStyles[self->character ? styleOf(*self->character) : 0].name);
}

String* FontNatives::get_fontType(NativeCall& call, FontObject* self) {
    if (!self->character) return self->deviceFamily ? call.core.internStringUTF8("device") : nullptr;
    return call.core.internStringUTF8(techniqueOf(*self->character) == FontTechnique::kCff ? "embeddedCFF"
                                                                                           : "embedded");
}

bool FontNatives::hasGlyphs(NativeCall& call, FontObject* self, String* text) {
    PlayerToplevel::of(call).checkNullArgument(text, "text");
    if (self->character) return hasEmbeddedGlyphs(*self->character, text->view());
    return self->deviceFamily && hasDeviceGlyphs(self->deviceFamily->toUTF8().c_str(), text->view());
}

void FontNatives::registerFont(NativeCall& call, ClassClosure*, ClassClosure* font) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(font, "font");
    Atom argv[] = {Atom::null()};
    // Making an instance is how the font is found: the constructor of FontObject looks up the
    // character linked to the class. A class that is no font gives null here.
    FontObject* const made = top.as<FontObject>(font->construct(0, argv), kClass);
    if (!made || !made->character) top.throwArgumentError(ErrorId::kInvalidParameter);
    const FontCharacter& character = *made->character;
    // Registering the same name, style and technique again replaces the object in its slot. So the
    // first match in findEntry is the sole one, and the place in the list stays.
    if (Member<FontObject>* const same =
            findEntry(top, character.nameText().c_str(), styleOf(character), techniqueOf(character))) {
        *same = made;
    } else if (!top.state<RegisteredFonts>().fonts.add(made)) {
        top.throwMemoryError();
    }
}

ArrayObject* FontNatives::enumerateFonts(NativeCall& call, ClassClosure*, bool deviceFonts) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    ArrayObject* const list = ArrayObject::make(top);
    // Fonts without glyphs are left out, except CFF ones, for which glyphCount is not decisive.
    for (FontCharacter* own : top.currentMovie().fonts)
        if (own->glyphCount > 0 || techniqueOf(*own) == FontTechnique::kCff)
            addFont(top, list)->setCharacter(own);
    // Two passes put classic fonts before CFF ones: registered as CFF A, classic B, CFF C, they
    // are listed B, A, C. The registered objects themselves are pushed, not new ones.
    for (const FontTechnique technique : {FontTechnique::kClassic, FontTechnique::kCff}) {
        for (const FontObject* registered : top.state<RegisteredFonts>().fonts)
            if (techniqueOf(*registered->character) == technique) list->push(registered->atom());
    }
    if (!deviceFonts) return list;
    Unwound<std::vector<std::string>> families(host::fontFamilies());
    // Families whose names begin with a dot, as hidden system fonts do on macOS, are not listed.
    for (const std::string& family : *families) {
        String* const name = call.core.newString(family);
        if (!family.starts_with('.')) addFont(top, list)->deviceFamily = name;
    }
    return list;
}

}  // namespace ork2
