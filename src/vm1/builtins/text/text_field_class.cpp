/*
 * Makes text fields for scripts, and changes their text and formats. createTextField places a
 * field through placeEmptyField, which the measuring of texts uses too. Methods called on a field
 * get it from thisField, and those that change it from unstyledField, which refuses a field with a
 * style sheet and settles the layout; showChange follows a change. Converting an argument can run
 * scripts, and these can remove the field, so the field is fetched after the conversions, or a
 * second time.
 */
#include "vm1/builtins/text/text_field_class.h"

#include <algorithm>
#include <memory>

#include "platform/host/font.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "text/classic/bound_variables.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/link_writers.h"
#include "text/classic/script_properties.h"
#include "text/classic/script_text_format.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"
#include "vm1/builtins/clip/clip_looks.h"
#include "vm1/builtins/clip/movie_clip.h"
#include "vm1/builtins/native_call.h"
#include "vm1/builtins/text/text_format_class.h"
#include "vm1/ork1_machine.h"

// TextField: its making and its methods. The properties are in text_field_properties.cpp.

std::string bytesFor(const TextField& field, Ork1Machine& machine, Ork1Atom value) {
    const int32_t own = field.movieVersion(), codes = machine.version();
    const std::string text = bytesOf(machine, value);
    // The bytes of a text depend on the version of the movie it belongs to. They can be taken over
    // unchanged when field and running code are on the same side of kFirstWithUnicode; otherwise
    // they go through UTF-8 into the encoding of the field's movie.
    const bool isSame = (own < kFirstWithUnicode) == (codes < kFirstWithUnicode);
    return isSame ? text : utf8ToBytes(bytesToUtf8(text, codes), own);
}

TextField* thisField(Ork1NativeCall& call) {
    const DisplayObject* object = call.thisClip();
    TextField* field = object ? TextField::of(*object) : nullptr;
    if (field) updateBoundTextField(*field);
    // The display object is tested after the update, so a field that lost its place during it is
    // not handed out.
    return field && field->displayObject ? field : nullptr;
}

TextField* placeEmptyField(DisplayObject& parent, Ork1Atom name, int32_t depth, int32_t width,
                           int32_t height) {
    // The character comes from the parent's movie, so the parent must have a timeline. Null comes
    // back if nothing could be placed.
    Character* const character = emptyFieldCharacter(*parent.timeline->movie);
    DisplayObject* const object = placeClip(parent.player(), parent, character, name, depth, nullptr);
    TextField* field = object ? TextField::of(*object) : nullptr;
    if (field) setFieldSize(*field, width, height);
    return field;
}

namespace {

int32_t integer(Ork1NativeCall& call, uint32_t argument) {
    return call.machine().toInt32(call.argument(argument));
}

// --- Making

void construct(Ork1NativeCall& call) {
    // Without `new` there is no object to set up, and the call does nothing.
    Ork1Object* const object = call.construct ? call.thisObject() : nullptr;
    if (!object) return;
    installFieldProperties(*object);
    if (object->kind == kPlainObject) object->kind = kTextFieldObject;
    Ork1Machine& machine = call.machine();
    // The object is the first of its own listeners, so a broadcast reaches its own handlers
    // without an addListener. Scripts don't see the member when they list the object, and can't
    // delete it.
    if (Ork1Object* listeners = machine.newArray()) {
        listeners->arrayPush(machine.objectAtom(object));
        object->putMember(machine.names.listeners, machine.objectAtom(listeners),
                          kDontEnumerate | kDontDelete);
    }
}

void createTextField(Ork1NativeCall& call) {
    // Name, depth, x, y, width and height are all required; with fewer, no field is made.
    if (call.argumentCount < 6) return;
    const Ork1Atom name = call.machine().toName(call.arguments[0]);
    const int32_t depth = storedDepth(call, 1);
    const int32_t x = integer(call, 2), y = integer(call, 3), width = integer(call, 4),
                  height = integer(call, 5);
    // Fetched after the arguments have been converted, since a script run by a conversion may have
    // removed the clip.
    DisplayObject* const parent = call.thisClip();
    if (!parent || name.type() != Ork1Atom::kName) return;
    TextField* field = placeEmptyField(*parent, name, depth, width, height);
    if (!field) return;
    field->setFlag(TextField::kReadOnly, true);
    DisplayObject& object = *field->displayObject;
    // Scripts count in pixels, the matrix in twips.
    object.matrix.tx = twipsOfPixels(x);
    object.matrix.ty = twipsOfPixels(y);
    validateLayout(*field);
    object.invalidate();
    // Code from version 8 on gets the new field back; older code gets no result and has to find it
    // by name.
    if (call.machine().version() >= 8 && object.hasOwnTimeline())
        call.result = call.machine().clipAtom(object.timeline);
}

void removeTextField(Ork1NativeCall& call) {
    // Lets the removal through for text fields alone; removeMovieClip then works on the same call.
    if (thisField(call)) removeMovieClip(call);
}

void getDepth(Ork1NativeCall& call) {
    // Stored depths are shifted by kFirstDepth; taking it off gives the depth as scripts count it.
    // The 64 bits keep the subtraction from overflowing.
    if (const TextField* field = thisField(call))
        call.result = call.machine().integer(int64_t{field->displayObject->depth} - kFirstDepth);
}

void getFontList(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    Ork1Object* const names = machine.newArray();
    if (!names) return;
    call.result = machine.objectAtom(names);
    for (const std::string& family : host::fontFamilies()) {
        // Families whose names begin with a dot are the system's private ones and are left out.
        if (!family.starts_with('.'))
            names->arrayPush(machine.text(utf8ToBytes(family, machine.version()).c_str()));
    }
}

// --- Changes of the text and its formats. A style sheet keeps scripts from both

TextField* unstyledField(Ork1NativeCall& call, uint32_t fewestArguments) {
    // Null stands for too few arguments, no field, or a field with a style sheet, and callers then
    // do nothing. A field that does come back has a valid layout.
    TextField* field = call.argumentCount >= fewestArguments ? thisField(call) : nullptr;
    if (!field || field->styleSheet) return nullptr;
    validateLayout(*field);
    return field;
}

void replaceSel(Ork1NativeCall& call) {
    TextField* field = thisField(call);
    // The field is wanted here just for its version, which decides the encoding. Making the text
    // may run a script's toString, so this pointer must not be used afterwards.
    const std::string text = field ? bytesFor(*field, call.machine(), call.argument(0)) : "";
    field = unstyledField(call, 1);  // unless a script has removed it
    if (!field) return;
    replaceSelection(*field, bytesToCodes(text, field->movieVersion()));
    showChange(*field);
}

void replaceText(Ork1NativeCall& call) {
    // Both positions are converted before the field is first fetched, for the same reason as the
    // text.
    const int32_t begin = integer(call, 0), end = integer(call, 1);
    TextField* field = thisField(call);
    const std::string text = field ? bytesFor(*field, call.machine(), call.argument(2)) : "";
    field = unstyledField(call, 3);  // unless a script has removed it
    if (!field) return;
    ::replaceText(*field, begin, end, bytesToCodes(text, field->movieVersion()));
    showChange(*field);
}

// Of the first `count` arguments: all text, one character, or from where to where.
TextRange rangeOf(Ork1NativeCall& call, uint32_t count) {
    // INT32_MAX as the end covers the whole text, however long it is.
    if (count == 0) return {0, INT32_MAX};
    const int32_t begin = integer(call, 0);
    // One index stands for one character: 5 gives {5, 6}. The sum is made in 64 bits and then
    // saturated, so INT32_MAX gives an empty range and doesn't overflow.
    return {begin, count == 1 ? saturateToInt32(int64_t{begin} + 1) : integer(call, 1)};
}

void getTextFormat(Ork1NativeCall& call) {
    const TextRange range = rangeOf(call, call.argumentCount);
    if (const TextField* field = thisField(call))
        call.result =
            newTextFormatObject(call.machine(), getTextFormatOfRange(*field, range.begin, range.end));
}

void getFormatForNewText(Ork1NativeCall& call) {
    if (const TextField* field = thisField(call))
        call.result = newTextFormatObject(call.machine(), getNewTextFormat(*field));
}

// Both methods take ranges; they differ only without one.
template <bool forNewText>
void setFormat(Ork1NativeCall& call) {
    constexpr TextRange kNewText{-1, -1};
    // The format is the last argument and the indexes come before it. For (5, format) last is 1,
    // the range is {5, 6} and the format is argument 1. A fourth argument is ignored, and a call
    // with none is refused by unstyledField.
    const uint32_t last = std::clamp<uint32_t>(call.argumentCount, 1, 3) - 1;
    // {-1, -1} marks the format for text still to come. It is also what the indexes -1 and -1
    // give, so either method can reach that format with them.
    const TextRange range = forNewText && last == 0 ? kNewText : rangeOf(call, last);
    TextField* field = unstyledField(call, 1);
    const ScriptTextFormat* format = textFormatOf(call.argument(last));
    if (!field || !format) return;
    // The running script is noted as the writer of a link only if the format brings an address; a
    // missing or empty one makes no link.
    const LinkWriters links =
        format->url.value_or(u"").empty() ? LinkWriters() : LinkWriters::ofRunningScript(*field);
    if (range == kNewText) {
        setNewTextFormat(*field, *format, &links);
        // A range reports whether it changed something, and only then is the field shown anew; the
        // format for new text has no such report.
        showChange(*field);
    } else if (setTextFormatOfRange(*field, *format, range.begin, range.end, &links)) {
        showChange(*field);
    }
}

constexpr Ork1NativeMethod kMethods[] = {
    {0, construct},         {100, replaceSel},          {101, getTextFormat},   {102, setFormat<false>},
    {103, removeTextField}, {104, getFormatForNewText}, {105, setFormat<true>}, {106, getDepth},
    {107, replaceText},     {200, createTextField},     {201, getFontList},     {308, getFilters},
    {309, setFilters},
};

}  // namespace

const Ork1NativeClass textFieldClass{104, kMethods};
