/*
 * Lets scripts read, search, select and hit-test the text of a container through a TextSnapshot.
 * The container's getter makes the script object first and fills in its snapshot afterwards; the
 * other natives forward to that snapshot and rely on it being there. Most work here is translation
 * between script values and the snapshot's own, such as ranges, colors and lists of run
 * information.
 */
#include "api/text/text_snapshot.h"

#include "api/display/container.natives.h"
#include "api/display/objects.h"
#include "api/integration/toplevel.h"
#include "api/text/text_snapshot.natives.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

// Scripts name the first character behind a range, the snapshot the last one in it.
int32_t lastBefore(int32_t end) {
    // Raising the end first keeps the subtraction from overflowing. An end of 5 gives 4, 0 gives
    // -1, and INT32_MIN gives INT32_MIN itself.
    return std::max(end, INT32_MIN + 1) - 1;
}

ScriptObject* infoObject(PlayerToplevel& top, const TextSnapshot::RunInfo& info) {
    ScriptObject* const object = top.newObject();
    const auto put = [&](std::string_view name, Atom value) {
        object->setAtomProperty(top.core().internStringUTF8(name)->atom(), value);
    };
    put("font", top.toAtom(info.font));
    put("selected", top.toAtom(info.selected));
    // The snapshot's side supplies both name and value of the numbers, so this code need not know
    // which there are.
    info.forEachNumber([&](const char* name, double value) { put(name, top.toAtom(value)); });
    return object;
}

}  // namespace

TextSnapshotObject::TextSnapshotObject(VTable* vtable, ScriptObject* prototype)
    : ScriptObject(vtable, prototype) {
    // Refuses construction by scripts; constructInternal in get_textSnapshot is the way in.
    PlayerToplevel::of(this).requireInternalConstruction(traits());
}

TextSnapshotObject* DisplayObjectContainerNatives::get_textSnapshot(NativeCall& call,
                                                                    DisplayObjectContainerObject* self) {
    // Null for a container with no native object behind it and for a text line. The first test
    // must come first, since the second follows the pointer.
    if (!self->nativeObject || self->nativeObject->character->kind == kTextLineKind) return nullptr;
    auto* const made =
        PlayerToplevel::of(call).constructInternal<TextSnapshotObject>(TextSnapshotNatives::kClass);
    // Built anew on each read of the property. When there is nothing to build, the object just
    // made is dropped and the script gets null, so it never holds one from here without a
    // snapshot.
    made->snapshot = TextSnapshot::build(*self->nativeObject);
    return made->snapshot ? made : nullptr;
}

int32_t TextSnapshotNatives::getCount(NativeCall&, TextSnapshotObject* self) {
    return self->snapshot->charCount();
}

String* TextSnapshotNatives::getText(NativeCall& call, TextSnapshotObject* self, int32_t start, int32_t end,
                                     bool includeLineEndings) {
    // The range 0 to 5 asks the snapshot for characters 0 to 4.
    return call.core.newString(self->snapshot->getText(start, lastBefore(end), includeLineEndings));
}

int32_t TextSnapshotNatives::findText(NativeCall& call, TextSnapshotObject* self, int32_t start, String* text,
                                      bool caseSensitive) {
    // Must precede the next line, which reads through the pointer.
    PlayerToplevel::of(call).checkNullArgument(text, "text");
    return self->snapshot->findText(start, std::u16string(text->view()), caseSensitive);
}

bool TextSnapshotNatives::getSelected(NativeCall&, TextSnapshotObject* self, int32_t start, int32_t end) {
    return self->snapshot->getSelected(start, lastBefore(end));
}

void TextSnapshotNatives::setSelected(NativeCall&, TextSnapshotObject* self, int32_t start, int32_t end,
                                      bool select) {
    self->snapshot->setSelected(start, lastBefore(end), select);
}

String* TextSnapshotNatives::getSelectedText(NativeCall& call, TextSnapshotObject* self,
                                             bool includeLineEndings) {
    return call.core.newString(self->snapshot->getSelectedText(includeLineEndings));
}

void TextSnapshotNatives::setSelectColor(NativeCall&, TextSnapshotObject* self, uint32_t color) {
    constexpr uint32_t kOpaque = 0xFF000000;
    // Whatever the top byte was, it becomes FF: 0x00FF00 is passed on as 0xFF00FF00.
    self->snapshot->setSelectColor(color | kOpaque);
}

int32_t TextSnapshotNatives::hitTestTextNearPos(NativeCall&, TextSnapshotObject* self, double x, double y,
                                                double maxDistance) {
    return self->snapshot->hitTestTextNearPos(x, y, maxDistance);
}

ArrayObject* TextSnapshotNatives::getTextRunInfo(NativeCall& call, TextSnapshotObject* self, int32_t begin,
                                                 int32_t end) {
    ArrayObject* const list = ArrayObject::make(call.toplevel());
    // Both ends go on as given, without lastBefore. The runs are fetched in full before script
    // objects are made from them.
    Unwound<std::vector<TextSnapshot::RunInfo>> runs(self->snapshot->getTextRunInfo(begin, end));
    for (const TextSnapshot::RunInfo& info : *runs)
        list->push(infoObject(PlayerToplevel::of(call), info)->atom());
    return list;
}

}  // namespace ork2
