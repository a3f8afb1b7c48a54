/*
 * Keeps the tree of groups: which entries a group lists, who their parent is and which block they
 * belong to. New entries are checked as a whole before the group changes, then one shared routine
 * takes entries out, links the new ones and splices the list. That routine does not tell the
 * block, so its callers do so where the raw text changes; splitting, grouping and ungrouping leave
 * the characters as they were. Texts, lengths and turned leaves are gathered by recursion on each
 * call and are not cached.
 */
#include "api/errors/errors.natives.h"
#include "api/text/engine/elements.h"
#include "api/text/engine/elements.natives.h"
#include "api/text/engine/text_block.h"

namespace ork2 {
namespace {

// Layout walks the tree by recursion.
constexpr uint32_t kMaxLevels = 1000;

// Whether entries taken out lose their parent and block. kNo is for callers whose entries have a
// new parent by then or that take none out.
enum class Detach { kNo, kYes };

// Counts the element itself: a root has level 1, its direct entries level 2.
uint32_t levelOf(const ContentElementObject* element) {
    uint32_t level = 0;
    for (; element; element = element->groupElement) ++level;
    return level;
}

// The longest way down, counting the element itself: a leaf, an empty group and a null entry each
// give 1.
uint32_t heightOf(const ContentElementObject* element) {
    const auto* const group = dynamic_cast<const GroupElementObject*>(element);
    uint32_t height = 0;
    for (uint32_t i = 0; group && i < group->count(); ++i) height = std::max(height, heightOf(group->at(i)));
    return height + 1;
}

// True if the element is the group or one of its ancestors. Adding such an element would close a
// cycle, and the recursions over the tree would not end.
bool isOrHolds(const GroupElementObject* group, const ContentElementObject* element) {
    const ContentElementObject* step = group;
    while (step && step != element) step = step->groupElement;
    return step;
}

ObjectVectorObject* newVector(const GroupElementObject& group) {
    PlayerToplevel& top = PlayerToplevel::of(&group);
    return ObjectVectorObject::make(top, top.playerClass(ContentElementNatives::kClass));
}

// The cast is unchecked: the vector must hold content elements or nulls.
ContentElementObject* entryOf(const ObjectVectorObject& vector, uint32_t index) {
    const Atom entry = vector.elements[index];
    return entry.isObject() ? static_cast<ContentElementObject*>(entry.object()) : nullptr;
}

bool isUsable(const GroupElementObject& group, const ContentElementObject* entry) {
    // An entry with a parent is refused, so an element must leave its old group before it can join
    // another.
    if (!entry || entry->groupElement || isOrHolds(&group, entry)) return false;
    // The root of a block has no parent to give it away, so it is recognised by being its block's
    // content.
    const bool isContent = entry->textBlock && entry->textBlock->content == entry;
    return !isContent && (dynamic_cast<const TextElementObject*>(entry) ||
                          dynamic_cast<const GraphicElementObject*>(entry) ||
                          dynamic_cast<const GroupElementObject*>(entry));
}

// ArgumentError 2004 for entries that cannot become the group's.
void checkEntries(const GroupElementObject& group, const ObjectVectorObject* entries) {
    PlayerToplevel& top = PlayerToplevel::of(&group);
    if (!entries) return;
    bool turned = false;
    // A set of the entries seen so far. One listed twice would pass isUsable() both times, as its
    // parent is set only later.
    HeapHashtable* const seen = gcNew<HeapHashtable>(group.gc(), 0);
    const uint32_t level = levelOf(&group);
    for (uint32_t i = 0; i < entries->length(); ++i) {
        const ContentElementObject* const entry = entryOf(*entries, i);
        if (!isUsable(group, entry) || seen->contains(entry->atom()))
            top.throwArgumentError(ErrorId::kInvalidParameter);
        // With the group at level 999 a leaf still fits, since 999 + 1 is 1000; at level 1000 it
        // is refused.
        if (level + heightOf(entry) > kMaxLevels)
            top.throwError(StackOverflowErrorNatives::kClass, ErrorId::kStackOverflow);
        seen->add(entry->atom(), entry->atom());
        turned |= entry->hasTurnedLeaf();
    }
    // Upholds the rule of set_textRotation(): no turned leaf below a turned group, be it this one
    // or one further up.
    if (turned && (group.textRotation != fonts::Rotation::kNone || group.isInTurnedGroup()))
        top.throwArgumentError(ErrorId::kInvalidParameter);
}

void attach(GroupElementObject& group, ContentElementObject& entry) {
    entry.groupElement = &group;
    // For an entry that is a group this reaches everything in it.
    if (group.textBlock) entry.setTextBlock(group.textBlock);
}

// Gives the removed entries. The caller tells the block. A range that ends before it begins removes nothing.
ObjectVectorObject* replace(GroupElementObject& group, int32_t begin, int32_t end,
                            const ObjectVectorObject* inserted, Detach detach) {
    // The group must have a vector by now, and begin and end must lie within it.
    ObjectVectorObject* const removed = newVector(group);
    for (int32_t i = begin; i < end; ++i) {
        ContentElementObject* const entry = group.at(uint32_t(i));
        // Nulls are kept, so the result is as long as the range.
        removed->elements.push(entry ? entry->atom() : Atom::null());
        if (!entry || detach == Detach::kNo) continue;
        entry->groupElement = nullptr;
        // Must come before the attaching below. When a group is replaced by its own entries, this
        // clears their block as well, and attach() then gives it back.
        entry->setTextBlock(nullptr);
    }
    const uint32_t added = inserted ? inserted->length() : 0;
    for (uint32_t i = 0; i < added; ++i)
        if (ContentElementObject* const entry = entryOf(*inserted, i)) attach(group, *entry);
    // A reversed range pads with nulls behind what was inserted. For a, b, c, d with begin 3, end
    // 1 and X, the splice gives a, b, c, X, d, and two nulls then go in at index 4, before d.
    const uint32_t nulls = begin > end ? uint32_t(begin - end) : 0;
    group.elements->elements.splice(uint32_t(begin), uint32_t(std::max(end - begin, 0)),
                                    inserted ? inserted->elements.view() : std::span<const Atom>());
    for (uint32_t i = 0; i < nulls; ++i)
        group.elements->elements.insertAt(uint32_t(begin) + added, Atom::null());
    return removed;
}

ObjectVectorObject* only(const GroupElementObject& group, const ContentElementObject& entry) {
    ObjectVectorObject* const vector = newVector(group);
    vector->elements.push(entry.atom());
    return vector;
}

[[noreturn]] void throwOutOfBounds(NativeCall& call) {
    call.toplevel().throwRangeError(ErrorId::kIndexOutOfBounds);
}

// RangeError 2006 for an index without an entry, ArgumentError 2004 for one of another class.
template <class T = ContentElementObject>
T& entryAt(NativeCall& call, const GroupElementObject& group, int32_t index) {
    // As an unsigned number -1 becomes 4294967295, so one comparison catches negative indices too.
    if (uint32_t(index) >= group.count()) throwOutOfBounds(call);
    auto* const entry = dynamic_cast<T*>(group.at(uint32_t(index)));
    // A null entry fails the cast as well and is reported like one of the wrong class.
    if (!entry) call.toplevel().throwArgumentError(ErrorId::kInvalidParameter);
    return *entry;
}

}  // namespace

// Recurses through the virtual call, so nested groups pass the block on to their own entries.
void GroupElementObject::setTextBlock(TextBlockObject* block) {
    textBlock = block;
    for (uint32_t i = 0; i < count(); ++i)
        if (at(i)) at(i)->setTextBlock(block);
}

template <class Text>
static String* joinTexts(GroupElementObject& group, Text textOf) {
    // Null for a group that was given no entries, but an empty string for one whose list has
    // become empty.
    if (!group.elements) return nullptr;
    String* all = String::fromChars(group.gc(), {});
    for (uint32_t i = 0; i < group.count(); ++i) {
        String* const text = group.at(i) ? textOf(*group.at(i)) : nullptr;
        if (text) all = String::concat(all, text);
    }
    return all;
}

String* GroupElementObject::rawText() {
    return joinTexts(*this, [](ContentElementObject& entry) { return entry.rawText(); });
}

String* GroupElementObject::text() {
    return joinTexts(*this, [](ContentElementObject& entry) { return entry.text(); });
}

uint32_t GroupElementObject::rawLength() {
    uint32_t length = 0;
    for (uint32_t i = 0; i < count(); ++i)
        if (at(i)) length += at(i)->rawLength();
    return length;
}

// The turns of groups in it do not count.
bool GroupElementObject::hasTurnedLeaf() const {
    for (uint32_t i = 0; i < count(); ++i)
        if (at(i) && at(i)->hasTurnedLeaf()) return true;
    return false;
}

int32_t GroupElementNatives::get_elementCount(NativeCall&, GroupElementObject* self) {
    return int32_t(self->count());
}

ContentElementObject* GroupElementNatives::getElementAt(NativeCall& call, GroupElementObject* self,
                                                        int32_t index) {
    // The index counts null entries too, and for those the result is null, not an error.
    if (uint32_t(index) >= self->count()) throwOutOfBounds(call);
    return self->at(uint32_t(index));
}

ContentElementObject* GroupElementNatives::getElementAtCharIndex(NativeCall& call, GroupElementObject* self,
                                                                 int32_t charIndex) {
    int64_t end = 0;
    // A negative index skips the loop and ends in the error below.
    for (uint32_t i = 0; charIndex >= 0 && i < self->count(); ++i) {
        ContentElementObject* const entry = self->at(i);
        // The first entry to end beyond the index holds it. With lengths 3, 0 and 1, index 3
        // passes ends 3 and 3 and stops at 4, the third entry. Entries without characters are
        // skipped, and a nested group is returned itself, not its leaf.
        if (entry && (end += entry->rawLength()) > charIndex) return entry;
    }
    throwOutOfBounds(call);
}

// Those that were there before keep the group as their parent.
void GroupElementNatives::setElements(NativeCall&, GroupElementObject* self, ObjectVectorObject* value) {
    checkEntries(*self, value);
    if (!value) {
        self->elements = nullptr;
    } else if (value->length()) {
        // Entries are copied into a vector of the group's own, so later changes to the script's
        // vector do not reach the tree. An empty vector gets to neither branch and leaves the list
        // as it is.
        self->elements = newVector(*self);
        replace(*self, 0, 0, value, Detach::kNo);
    }
    if (self->textBlock) self->textBlock->invalidateFrom(self->textBlockBeginIndex());
}

ObjectVectorObject* GroupElementNatives::replaceElements(NativeCall& call, GroupElementObject* self,
                                                         int32_t beginIndex, int32_t endIndex,
                                                         ObjectVectorObject* newElements) {
    checkEntries(*self, newElements);
    if (!self->elements) {
        // Without a list only the range 0 to 0 exists, and replacing it is the same as setting the
        // elements.
        if (beginIndex || endIndex) throwOutOfBounds(call);
        setElements(call, self, newElements);
        return nullptr;
    }
    // Returns before the range check, so an empty replacement does not throw even for indices out
    // of range.
    if (beginIndex == endIndex && (!newElements || !newElements->length())) return nullptr;
    const auto count = int32_t(self->count());
    if (beginIndex < 0 || beginIndex > count || endIndex < 0 || endIndex > count) throwOutOfBounds(call);
    // Raw characters of this group that stay in front of the change. After "abc" and a graphic
    // this is 4, and layout is redone only from there.
    int32_t before = 0;
    for (int32_t i = 0; i < beginIndex; ++i)
        if (self->at(uint32_t(i))) before += int32_t(self->at(uint32_t(i))->rawLength());
    ObjectVectorObject* const removed = replace(*self, beginIndex, endIndex, newElements, Detach::kYes);
    if (self->textBlock) self->textBlock->invalidateFrom(self->textBlockBeginIndex() + before);
    return removed;
}

TextElementObject* GroupElementNatives::splitTextElement(NativeCall& call, GroupElementObject* self,
                                                         int32_t elementIndex, int32_t splitIndex) {
    auto& entry = entryAt<TextElementObject>(call, *self, elementIndex);
    // Index 0 is allowed and makes an empty first part; the length itself is not. An entry that
    // passes has at least one character, so its content is not null, as the cut below needs.
    if (splitIndex < 0 || uint32_t(splitIndex) >= entry.rawLength()) throwOutOfBounds(call);
    auto* const first = PlayerToplevel::of(call).make<TextElementObject>(
        TextElementNatives::kClass, entry.content->substring(0, uint32_t(splitIndex)), entry.elementFormat);
    // The existing element keeps the tail and a new one takes the front: "Hello" split at 2 leaves
    // "llo" here, with "He" put before it. The joined raw text is the same.
    entry.replace(0, splitIndex, nullptr);
    replace(*self, elementIndex, elementIndex, only(*self, *first), Detach::kYes);
    return &entry;
}

TextElementObject* GroupElementNatives::mergeTextElements(NativeCall& call, GroupElementObject* self,
                                                          int32_t beginIndex, int32_t endIndex) {
    if (beginIndex > endIndex || endIndex > int32_t(self->count())) throwOutOfBounds(call);
    // Also catches a negative beginIndex, which the check above lets through.
    auto& first = entryAt<TextElementObject>(call, *self, beginIndex);
    if (beginIndex == endIndex) return &first;
    String* all = String::fromChars(call.gc(), {});
    for (int32_t i = beginIndex; i < endIndex; ++i) {
        // Throws for an entry that is not a text before anything has been changed.
        const auto& entry = entryAt<TextElementObject>(call, *self, i);
        if (entry.content) all = String::concat(all, entry.content);
    }
    if (endIndex > beginIndex + 1) replace(*self, beginIndex + 1, endIndex, nullptr, Detach::kYes);
    // Also tells the block about the removed entries: they stood behind the first, and the layout
    // is redone from its start. "ab", "c" and "de" become one "abcde".
    TextElementNatives::set_text(call, &first, all);
    return &first;
}

GroupElementObject* GroupElementNatives::groupElements(NativeCall& call, GroupElementObject* self,
                                                       int32_t beginIndex, int32_t endIndex) {
    const auto count = int32_t(self->count());
    if (beginIndex < 0 || beginIndex >= count || beginIndex > endIndex || endIndex > count)
        throwOutOfBounds(call);
    // Called for its errors only: a null entry must be found before the first parent link is
    // cleared.
    for (int32_t i = beginIndex; i < endIndex; ++i) entryAt(call, *self, i);
    ObjectVectorObject* const moved = newVector(*self);
    for (int32_t i = beginIndex; i < endIndex; ++i) {
        moved->elements.push(self->at(uint32_t(i))->atom());
        // An entry that has a parent is not usable for another group, so the links must go before
        // the new group is made.
        self->at(uint32_t(i))->groupElement = nullptr;
    }
    auto* const group = PlayerToplevel::of(call).make<GroupElementObject>(kClass, moved);
    // kNo, since the moved entries belong to the new group by now and detaching would cut them off
    // from it. Attaching the new group hands the block down to them.
    replace(*self, beginIndex, endIndex, only(*self, *group), Detach::kNo);
    return group;
}

// The child group goes on listing what it has lost.
void GroupElementNatives::ungroupElements(NativeCall& call, GroupElementObject* self, int32_t groupIndex) {
    const auto& group = entryAt<GroupElementObject>(call, *self, groupIndex);
    // An empty group stays where it is. Otherwise its entries take its place in their order, while
    // the group itself loses its parent and block.
    if (group.count()) replace(*self, groupIndex, groupIndex + 1, group.elements, Detach::kYes);
}

}  // namespace ork2
