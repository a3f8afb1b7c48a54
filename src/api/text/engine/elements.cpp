/*
 * Script-facing accessors and edits for text and graphic elements and for what they share with
 * groups. Edits that alter raw text or looks ask the block to lay out again from the element's
 * first raw character, or from the edited character, instead of from the start. Positions are not
 * stored: they are found by climbing groupElement to the root and adding up the raw lengths of
 * what stands before. An element's own textBlock says whether there is a block to tell, while the
 * root's decides whether an index exists.
 */
#include "api/text/engine/elements.h"

#include "api/display/loading/loader_info.h"
#include "api/display/sprite.natives.h"
#include "api/display/stage.h"
#include "api/display/stage.natives.h"
#include "api/text/engine/elements.natives.h"
#include "api/text/engine/text_block.h"

namespace ork2 {
namespace {

// What stands in the block from the element on is laid out anew.
void contentChanged(ContentElementObject& element, int32_t offset = 0) {
    if (element.textBlock) element.textBlock->invalidateFrom(element.textBlockBeginIndex() + offset);
}

// An element with no raw characters takes up no place in the block, so a new look for it, say a
// format on a text whose content is null, needs no new layout.
void looksChanged(ContentElementObject& element) {
    if (element.rawLength()) contentChanged(element);
}

}  // namespace

// --- ContentElement

void ContentElementObject::setTextBlock(TextBlockObject* block) {
    textBlock = block;
}

// Climbs to the root, adding at each level the raw lengths of the siblings before. For a root
// group of "abc" and an inner group of a graphic and X, X gives 1 in the inner group and 3 in the
// root, so 4.
int32_t ContentElementObject::textBlockBeginIndex() {
    int64_t index = 0;
    ContentElementObject* element = this;
    for (; element->groupElement; element = element->groupElement) {
        const GroupElementObject& group = *element->groupElement;
        // The count also ends the walk when the parent does not list the element. Null entries add
        // no characters.
        for (uint32_t i = 0; i < group.count() && group.at(i) != element; ++i)
            if (group.at(i)) index += group.at(i)->rawLength();
    }
    // Only the root's block decides between an index and -1. The sum is 64 bits wide and is
    // clamped, so a huge tree cannot wrap to a negative index.
    return element->textBlock ? saturateToInt32(index) : -1;
}

// Starts at the parent, so the element's own turn does not count.
bool ContentElementObject::isInTurnedGroup() const {
    for (const GroupElementObject* group = groupElement; group; group = group->groupElement)
        if (group->textRotation != fonts::Rotation::kNone) return true;
    return false;
}

TextBlockObject* ContentElementNatives::get_textBlock(NativeCall&, ContentElementObject* self) {
    return self->textBlock;
}

int32_t ContentElementNatives::get_textBlockBeginIndex(NativeCall&, ContentElementObject* self) {
    return self->textBlockBeginIndex();
}

ElementFormatObject* ContentElementNatives::get_elementFormat(NativeCall&, ContentElementObject* self) {
    return self->elementFormat;
}

void ContentElementNatives::set_elementFormat(NativeCall&, ContentElementObject* self,
                                              ElementFormatObject* value) {
    looksChanged(*self);
    self->elementFormat = value;
    // From here on the format's setters throw, so a look in use cannot change without the block
    // being told. Null is accepted and takes the format away.
    if (value) value->locked = true;
}

EventDispatcherObject* ContentElementNatives::get_eventMirror(NativeCall&, ContentElementObject* self) {
    return self->eventMirror;
}

// It will hear what happens on a line, so whoever may dispatch no events there may not name it either.
void ContentElementNatives::set_eventMirror(NativeCall& call, ContentElementObject* self,
                                            EventDispatcherObject* value) {
    // Both casts give null for a null value, so null passes the checks and clears the mirror.
    if (auto* const stage = dynamic_cast<StageObject*>(value))
        StageNatives::requireOwnerPermissions(call, stage);
    if (dynamic_cast<const LoaderInfoObject*>(value))
        PlayerToplevel::of(call).throwIllegalOperationError(ErrorId::kLoaderInfoLacksMethod);
    self->eventMirror = value;
}

GroupElementObject* ContentElementNatives::get_groupElement(NativeCall&, ContentElementObject* self) {
    return self->groupElement;
}

String* ContentElementNatives::get_rawText(NativeCall&, ContentElementObject* self) {
    return self->rawText();
}

String* ContentElementNatives::get_text(NativeCall&, ContentElementObject* self) {
    return self->text();
}

String* ContentElementNatives::get_textRotation(NativeCall& call, ContentElementObject* self) {
    return PlayerToplevel::of(call).enumName(kRotations, "textRotation", self->textRotation);
}

void ContentElementNatives::set_textRotation(NativeCall& call, ContentElementObject* self, String* value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(value, "textRotation");
    // A turned leaf may not stand in a turned group, so the tree is searched both ways: up for a
    // turned ancestor and, for a group, down for a turned leaf. The new value plays no part, so
    // even "rotate0" is refused there.
    const auto* const group = dynamic_cast<const GroupElementObject*>(self);
    if (self->isInTurnedGroup() || (group && group->hasTurnedLeaf()))
        top.throwArgumentError(ErrorId::kInvalidParameter);
    self->textRotation = top.enumValue(kRotations, "textRotation", value);
    looksChanged(*self);
}

// --- TextElement

void TextElementObject::replace(int32_t begin, int32_t end, String* inserted) {
    // Needs non-null content, which both callers make sure of. Both ends may equal the length, so
    // text can be appended.
    const auto length = int32_t(rawLength());
    if (begin < 0 || end < 0 || begin > length || end > length)
        toplevel().throwRangeError(ErrorId::kIndexOutOfBounds);
    // For "abcdef" with 1, 3 and "X" this joins "a", "X" and "def" into "aXdef".
    String* result = content->substring(0, uint32_t(begin));
    if (inserted) result = String::concat(result, inserted);
    content = String::concat(result, content->substring(uint32_t(end)));
}

void TextElementNatives::set_text(NativeCall&, TextElementObject* self, String* value) {
    self->content = value;
    // Not looksChanged: the new text may be empty, and the old characters must still leave the
    // block.
    contentChanged(*self);
}

void TextElementNatives::replaceText(NativeCall& call, TextElementObject* self, int32_t beginIndex,
                                     int32_t endIndex, String* newText) {
    // Null content counts as empty text, so 0 and 0 is the only range it has.
    if (!self->content) {
        if (beginIndex || endIndex) call.toplevel().throwRangeError(ErrorId::kIndexOutOfBounds);
        return set_text(call, self, newText);
    }
    // Comes before the range check, so an edit that changes nothing returns quietly even for 99
    // and 99.
    if (beginIndex == endIndex && (!newText || newText->empty())) return;
    self->replace(beginIndex, endIndex, newText);
    contentChanged(*self, beginIndex);
}

// --- GraphicElement

GraphicElementObject::GraphicElementObject(VTable* vtable, ScriptObject* prototype)
    : ContentElementObject(vtable, prototype),
      holder(PlayerToplevel::of(this).make<SpriteObject>(SpriteNatives::kClass)) {}

// One character, to match rawLength(), so that indices into a group's raw text stay in step.
// text() gives an empty string instead and cannot be used for indexing.
String* GraphicElementObject::rawText() {
    return String::fromChars(gc(), {&kCharacter, 1});
}

String* GraphicElementObject::text() {
    return String::fromChars(gc(), {});
}

DisplayObjectObject* GraphicElementNatives::get_graphic(NativeCall&, GraphicElementObject* self) {
    return self->graphic;
}

void GraphicElementNatives::set_graphic(NativeCall&, GraphicElementObject* self, DisplayObjectObject* value) {
    const DisplayObjectObject* const old = self->graphic;
    // A script may have moved the old graphic to another parent since, and then the holder has
    // nothing to remove.
    const bool isInside = old && old->nativeObject && old->nativeObject->parent == self->holder->nativeObject;
    if (isInside) self->holder->removeChild(self->graphic);
    self->graphic = value;
    if (value) self->holder->addChildAt(value);
}

// Values are stored as given, without a range check. A graphic has a raw length of 1, so
// looksChanged() tells its block on each assignment.
#define SIZE(property, field)                                                                           \
    double GraphicElementNatives::get_##property(NativeCall&, GraphicElementObject* self) {             \
        return self->field;                                                                             \
    }                                                                                                   \
    void GraphicElementNatives::set_##property(NativeCall&, GraphicElementObject* self, double value) { \
        self->field = value;                                                                            \
        looksChanged(*self);                                                                            \
    }
SIZE(elementWidth, width)
SIZE(elementHeight, height)
#undef SIZE

}  // namespace ork2
