/*
 * Connects a script's style sheet with the text fields that use it. Formats are stored by
 * selector, and each attached field gets a reference through which classic text looks them up.
 * Storing a format does not touch the fields, so update must follow to apply it to them. The parse
 * methods just hand CSS results back to the script and store nothing here.
 */
#include "api/text/style_sheet.h"

#include "api/integration/toplevel.h"
#include "api/text/style_sheet.natives.h"
#include "api/text/text_format.h"
#include "player/movie/movie.h"
#include "text/classic/html/css_parser.h"
#include "text/classic/script_properties.h"
#include "text/classic/set_text.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

class StyleSheetRef final : public TextStyleSheetRef {
  public:
    explicit StyleSheetRef(StyleSheetObject* sheet) : sheet(sheet) {}

    // The pointer leads into the map: it stays good while other selectors come and go, but not
    // after its own is erased.
    const ScriptTextFormat* getStyle(const char* selector) override {
        const auto found = sheet->formats.find(selector);
        return found == sheet->formats.end() ? nullptr : &found->second;
    }

    Member<StyleSheetObject> sheet;
};

}  // namespace

StyleSheetObject* StyleSheetObject::of(const TextField& field) {
    // The cast requires that the field's sheet was set by attachTo, which makes a StyleSheetRef.
    return field.styleSheet ? static_cast<const StyleSheetRef*>(field.styleSheet.get())->sheet.get()
                            : nullptr;
}

TextField* StyleSheetObject::userAt(uint32_t index) {
    // The weak reference yields null once the field is collected; the second test drops a field
    // that has since changed sheets.
    auto* const field = static_cast<TextField*>(users_[index]->get());
    return field && of(*field) == this ? field : nullptr;
}

void StyleSheetObject::attachTo(TextField& field) {
    if (of(field) != this) {
        GCWeakRef* const added = GC::getWeakRef(&field);
        // Slots are never removed, so the first stale one is used again: with slots 0 and 2 in
        // use, the field goes to 1. The entry is stored before the sheet is set, so running out of
        // memory leaves the field as it was.
        uint32_t free = 0;
        while (free < users_.size() && userAt(free)) ++free;
        if (free < users_.size()) {
            users_[free] = added;
        } else if (!users_.add(added)) {
            core().throwOutOfMemory();
        }
    }
    setStyleSheet(field, gcNew<StyleSheetRef>(gc(), 0, this));
}

void StyleSheetNatives::setFormat(NativeCall&, StyleSheetObject* self, String* name,
                                  TextFormatObject* format) {
    if (format) {
        self->formats[name->toUTF8()] = format->format;
    } else {
        // A null format removes the selector.
        self->formats.erase(name->toUTF8());
    }
}

void StyleSheetNatives::update(NativeCall&, StyleSheetObject* self) {
    for (uint32_t i = 0; i < self->users_.size(); ++i) {
        TextField* const field = self->userAt(i);
        if (!field) continue;
        reapplyStyleSheet(*field);
        showChange(*field);
    }
}

ArrayObject* StyleSheetNatives::parseRules(NativeCall& call, StyleSheetObject*, String* text) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(text, "text");
    const int version = getMovieVersion(&top.currentMovie());
    Unwound<std::optional<std::vector<CssRule>>> rules(parseCss(text->toUTF8(), version));
    if (!*rules) return nullptr;
    ArrayObject* const result = ArrayObject::make(top);
    for (const CssRule& rule : **rules) {
        ScriptObject* const style = top.newObject();
        for (const auto& [name, value] : rule.declarations)
            style->setAtomProperty(call.core.internStringUTF8(name)->atom(), top.toAtom(value));
        // The result is flat, selector then style: a rule for "a, b" adds a, style, b, style. Both
        // get the same style object, so a change through one shows in the other.
        for (const std::string& selector : rule.selectors) {
            result->push(top.toAtom(selector));
            result->push(style->atom());
        }
    }
    return result;
}

String* StyleSheetNatives::parseFontFamily(NativeCall& call, ClassClosure*, String* text) {
    return call.core.newString(parseCssFontFamily(text->toUTF8()));
}

Atom StyleSheetNatives::parseColor(NativeCall& call, ClassClosure*, String* text) {
    const std::optional<uint32_t> color = parseCssColor(text->toUTF8());
    // Null keeps text that is no color apart from black, which is 0.
    return color ? call.core.uintToAtom(*color) : Atom::null();
}

}  // namespace ork2
