/*
 * Joins the StyleSheet objects of scripts to text fields: parses CSS for the class library, finds
 * the format for a selector, and sets fields anew when a sheet has changed. A field holds an
 * Ork1StyleSheetRef, which looks into the script object at each request and keeps no copy of the
 * styles. A change therefore shows once update has walked the fields that use the sheet; setStyle
 * calls _store and then update for this.
 */
#include "vm1/builtins/text/style_sheet.h"

#include "display/display_list.h"
#include "display/tree_walk.h"
#include "player/core/player.h"
#include "security/scoped_context.h"
#include "text/classic/html/css_parser.h"
#include "text/classic/script_properties.h"
#include "text/classic/set_text.h"
#include "text/classic/text_field.h"
#include "vm1/builtins/native_call.h"
#include "vm1/builtins/text/text_field_class.h"
#include "vm1/builtins/text/text_format_class.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

// TextField.StyleSheet: what its scripts in the class library build on.
namespace {

// A field's hold on a sheet. It is made by newStyleSheetRef and belongs to the garbage collector.
class Ork1StyleSheetRef final : public TextStyleSheetRef {
  public:
    const ScriptTextFormat* getStyle(const char* selector) override {
        Ork1Object* const object = sheet.get().object();
        // The lookups run with the rights of the sheet's own context, whichever movie is running.
        // The wider rights further down begin after them and serve only to read the format.
        const ExactRights its(object->player(), object->securityContext);
        const Ork1Property* styles =
            object->kind == kStyleSheetObject ? object->findPropertyByCString("_styles") : nullptr;
        if (!styles || !styles->value.get().isObject()) return nullptr;
        const Ork1Property* style = styles->value.get().object()->findPropertyForBinding(selector);
        const AllRights rights(object->player());  // a page may have set styles in the sheet of its guest
        return style ? textFormatOf(style->value) : nullptr;
    }

    AtomMember1 sheet;
};

void construct(Ork1NativeCall& call) {
    Ork1Object* const object = call.construct ? call.thisObject() : nullptr;
    // Marks the object for getStyle, which finds no styles in any other kind. An object that
    // already has a special kind keeps it.
    if (object && object->kind == kPlainObject) object->kind = kStyleSheetObject;
}

void update(Ork1NativeCall& call) {
    if (!call.thisValue.isObject()) return;
    const auto usesIt = [&](const DisplayObject& object) {
        const TextField* field = TextField::of(object);
        // The test for Ork2 content has to come before styleSheetOf, whose cast holds only for
        // fields of this machine. Both sides of the comparison are plain atoms, since
        // newStyleSheetRef stores the sheet in that form.
        return field && !object.isOrk2Content() && styleSheetOf(*field) == call.thisValue.plain();
    };
    const auto restyle = [](DisplayObject& object) {
        // Not null, because restyle is for objects that usesIt has accepted.
        TextField& field = *TextField::of(object);
        reapplyStyleSheet(field);
        showChange(field);
    };
    DisplayObject& stage = *call.player.displayList.stageRoot;
    forEachThatStays(stage, usesIt, restyle);
    const std::vector<Movie*>& movies = call.player.loadedMovies;
    // Counts by index and asks for the size each time round: an iterator would become invalid if
    // restyling changed the list.
    for (size_t i = 0; i < movies.size(); ++i) {  // scripts may load and unload some
        DisplayObject* const guest = movies[i]->displayObject;
        // A guest that hangs in the stage's tree is left out, or it could be walked twice.
        if (guest && isOldGuest(*guest) && &topOf(*guest) != &stage)
            forEachThatStays(*guest, usesIt, restyle);
    }
}

// An object with a member for each selector, and in these the declarations as texts.
void parseCssInternal(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    // Stays null without an argument, when the CSS can't be parsed, and when an object can't be
    // made halfway through.
    call.result = Ork1Atom::null();
    const auto rules =
        call.argumentCount ? parseCss(bytesOf(machine, call.arguments[0]), machine.version()) : std::nullopt;
    Ork1Object* const styles = rules ? machine.newPlainObject() : nullptr;
    if (!styles) return;
    for (const CssRule& rule : *rules) {
        for (const std::string& selector : rule.selectors) {
            // A new object for each selector: "h1, h2 { color: red }" gives two, so a script that
            // changes the style of h1 leaves h2 alone. If a selector comes again, its new object
            // takes the place of the earlier one.
            Ork1Object* const style = machine.newPlainObject();
            if (!style) return;
            for (const auto& [name, value] : rule.declarations)
                style->setStringMemberByName(name.c_str(), value.c_str());
            styles->setMemberByName(selector.c_str(), machine.objectAtom(style));
        }
    }
    call.result = machine.objectAtom(styles);
}

void parseFontFamily(Ork1NativeCall& call) {
    call.result = Ork1Atom::null();
    if (call.argumentCount)
        call.result =
            call.machine().text(parseCssFontFamily(bytesOf(call.machine(), call.arguments[0])).c_str(), 7);
}

void parseColor(Ork1NativeCall& call) {
    const std::optional<uint32_t> color = parseCssColor(bytesOf(call.machine(), call.argument(0)));
    // Null marks a text that is no color; 0 would not do, as it is black.
    call.result = color ? call.machine().integer(*color) : Ork1Atom::null();
}

void setStyle(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    Ork1Object* const sheet = call.thisObject();
    if (!sheet) return;
    const Ork1Atom arguments[] = {call.argument(0), call.argument(1).plain()};
    machine.callMethod(sheet, "_store", arguments, 2);
    // If _store has thrown, the machine is already unwinding, so no further script is called and
    // the fields aren't set anew.
    if (!machine.unwindState) machine.callMethod(sheet, "update");
}

constexpr Ork1NativeMethod kMethods[] = {{0, construct},         {100, update},     {101, parseCssInternal},
                                         {102, parseFontFamily}, {103, parseColor}, {104, setStyle}};

}  // namespace

TextStyleSheetRef* newStyleSheetRef(Ork1Machine& machine, Ork1Atom sheet) {
    // The caller must pass an object. A sheet that the running code may not use gives null, just
    // as failed memory does.
    const bool isOpen = machine.canAccessObject(sheet.plain().object(), Access::kUse);
    auto* ref = isOpen ? gcNew<Ork1StyleSheetRef>(machine.player.gc, 0) : nullptr;
    if (!ref) return nullptr;
    ref->sheet = sheet.plain();
    return ref;
}

Ork1Atom styleSheetOf(const TextField& field) {
    const auto* ref = static_cast<const Ork1StyleSheetRef*>(field.styleSheet.get());
    return ref ? ref->sheet.get() : Ork1Atom::undefined();
}

const Ork1NativeClass styleSheetClass{113, kMethods};
