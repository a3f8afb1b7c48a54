/*
 * Lets scripts count, read, search and select the characters in the static texts of a clip. The
 * constructor builds a TextSnapshot and stores a shared pointer to it in the object; the other
 * natives get a copy of that pointer from snapshot, which also checks the kind of `this` and the
 * number of arguments. On a null answer they return and leave the result alone. Arguments are
 * converted from left to right, which scripts can notice when a conversion runs their code.
 */
#include "display/text_snapshot.h"

#include <memory>
#include <string>

#include "display/display_object.h"
#include "player/core/player.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// TextSnapshot: the static texts of a clip. Calls with another number of arguments than theirs do nothing.
namespace {

using Snapshot = std::shared_ptr<TextSnapshot>;

// Held for the call: converting an argument may run another class's constructor on `this`.
Snapshot snapshot(Ork1NativeCall& call, uint32_t fewest, uint32_t most) {
    Ork1Object* object = call.thisValue.isObject() ? call.thisValue.plain().object() : nullptr;
    // The kind has to be checked before the cast below, since other kinds keep other data there.
    const bool isOne = object && object->kind == kTextSnapshotObject;
    if (!isOne || call.argumentCount < fewest || call.argumentCount > most) return nullptr;
    const auto* const own = static_cast<const Snapshot*>(object->behind().nativeData);
    // Answers a copy of the shared pointer, so the snapshot outlives the object's own reference
    // until the native is done.
    return own ? *own : nullptr;
}

int32_t integer(Ork1NativeCall& call, uint32_t argument) {
    return call.machine().toInt32(call.argument(argument));
}

// Scripts name the first character behind a range, the snapshot the last one in it.
int32_t lastOfRange(Ork1NativeCall& call, uint32_t argument) {
    // A range from 0 to 5 covers the characters 0 to 4, so 5 becomes 4. The subtraction is
    // unsigned because the lowest int32 would overflow as a signed number; it wraps to the
    // highest.
    return int32_t(uint32_t(integer(call, argument)) - 1);
}

Ork1Atom textOf(Ork1NativeCall& call, const std::u16string& text) {
    // The length goes along, so a zero character does not end the text.
    return Ork1Atom::string(Ork1String::fromUtf16Length(call.player, text.data(), uint32_t(text.size()),
                                                        call.machine().version()));
}

void construct(Ork1NativeCall& call) {
    Ork1Object* const object = call.argumentCount == 1 ? call.constructed() : nullptr;
    // Requiring a plain object keeps a second run of the constructor from replacing the data of an
    // object that already has some.
    if (!object || !call.arguments[0].isClip() || object->kind != kPlainObject) return;
    Ork1Object* const source = call.machine().toObject(&call.arguments[0]);
    // The script also needs the right to use the clip; without it the object stays plain, and its
    // methods do nothing.
    if (!source || !call.machine().canAccessObject(source, Access::kUse)) return;
    DisplayObject* const clip = call.clipNamedBy(call.arguments[0]);
    std::unique_ptr<TextSnapshot> made = clip ? TextSnapshot::build(*clip) : nullptr;
    if (!made) return;
    // The object owns this pointer and deletes it, while calls under way may hold copies of their
    // own.
    object->setNativeData(new Snapshot(std::move(made)),
                          [](Ork1Object*, void* data) { delete static_cast<Snapshot*>(data); });
    // Set last, so an object of this kind has its snapshot in place.
    object->kind = kTextSnapshotObject;
}

void getCount(Ork1NativeCall& call) {
    if (const Snapshot own = snapshot(call, 0, 0)) call.result = call.machine().integer(own->charCount());
}

void setSelected(Ork1NativeCall& call) {
    const Snapshot own = snapshot(call, 3, 3);
    if (!own) return;
    const int32_t start = integer(call, 0), last = lastOfRange(call, 1);
    own->setSelected(start, last, call.machine().toBoolean(call.arguments[2]));
}

void getSelected(Ork1NativeCall& call) {
    const Snapshot own = snapshot(call, 2, 2);
    if (!own) return;
    const int32_t start = integer(call, 0), last = lastOfRange(call, 1);
    call.result = Ork1Atom::boolean(own->getSelected(start, last));
}

void getText(Ork1NativeCall& call) {
    const Snapshot own = snapshot(call, 2, 3);
    if (!own) return;
    const int32_t start = integer(call, 0), last = lastOfRange(call, 1);
    // The third argument may be absent, so it is read through argument() and not straight from the
    // array.
    call.result = textOf(call, own->getText(start, last, call.machine().toBoolean(call.argument(2))));
}

void getSelectedText(Ork1NativeCall& call) {
    const Snapshot own = snapshot(call, 0, 1);
    if (own) call.result = textOf(call, own->getSelectedText(call.machine().toBoolean(call.argument(0))));
}

void hitTestTextNearPos(Ork1NativeCall& call) {
    const Snapshot own = snapshot(call, 2, 3);
    if (!own) return;
    Ork1Machine& machine = call.machine();
    const double x = machine.toNumber(call.arguments[0]), y = machine.toNumber(call.arguments[1]);
    // Without a third argument the distance is 0.
    const double distance = call.argumentCount > 2 ? machine.toNumber(call.arguments[2]) : 0;
    call.result = machine.integer(own->hitTestTextNearPos(x, y, distance));
}

void findText(Ork1NativeCall& call) {
    const Snapshot own = snapshot(call, 3, 3);
    if (!own) return;
    const int32_t start = integer(call, 0);
    Ork1String* text = call.machine().toString(call.arguments[1]);
    // Copied with its length, so zero characters stay in the pattern and the search does not lean
    // on the script's string.
    const std::u16string pattern(text->chars(), text->length());
    const bool caseSensitive = call.machine().toBoolean(call.arguments[2]);
    call.result = call.machine().integer(own->findText(start, pattern, caseSensitive));
}

void setSelectColor(Ork1NativeCall& call) {
    constexpr uint32_t kOpaque = 0xFF000000;
    // The selection colour gets full alpha whatever the script passes: 0x00FF00 becomes
    // 0xFF00FF00.
    if (const Snapshot own = snapshot(call, 1, 1)) own->setSelectColor(uint32_t(integer(call, 0)) | kOpaque);
}

Ork1Object* infoObject(Ork1Machine& machine, const TextSnapshot::RunInfo& info) {
    Ork1Object* object = machine.newPlainObject(24);
    // Null tells getTextRunInfo to stop filling its list.
    if (!object) return nullptr;
    object->setStringMemberByName("font", info.font.c_str());
    object->setBooleanMemberByName("selected", info.selected);
    // The snapshot supplies the names together with the numbers, so a number added there becomes a
    // member here without further work.
    info.forEachNumber(
        [object](const char* name, double value) { object->setNumberMemberByName(name, value); });
    return object;
}

void getTextRunInfo(Ork1NativeCall& call) {
    const Snapshot own = snapshot(call, 2, 2);
    if (!own) return;
    // The end is passed on as given; lastOfRange is not applied here, unlike in getText and the
    // selection calls.
    const int32_t start = integer(call, 0), end = integer(call, 1);
    Ork1Object* list = call.machine().newArray();
    if (!list) return;
    // The result is set before the list is filled, so if an object cannot be made the script still
    // gets the runs collected so far.
    call.result = Ork1Atom::rawObject(list);
    for (const TextSnapshot::RunInfo& info : own->getTextRunInfo(start, end)) {
        Ork1Object* object = infoObject(call.machine(), info);
        if (!object) return;
        list->arrayPush(Ork1Atom::rawObject(object));
    }
}

// The numbers are what the natives are called by, so new methods need a free one and old ones must
// keep theirs.
constexpr Ork1NativeMethod kMethods[] = {
    {0, construct},       {1, getCount},           {2, setSelected}, {3, getSelected},    {4, getText},
    {5, getSelectedText}, {6, hitTestTextNearPos}, {7, findText},    {8, setSelectColor}, {9, getTextRunInfo},
};

}  // namespace

const Ork1NativeClass textSnapshotClass{1067, kMethods};
