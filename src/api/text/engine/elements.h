// The content of a text block. Its raw text is what is laid out and what all indices count: a graphic is one
// character of it.
#pragma once

#include "api/display/objects.h"
#include "api/text/engine/formats.h"
#include "vm2/classes/arrays/vector.h"

namespace ork2 {

class GroupElementObject;
class TextBlockObject;

class ContentElementObject : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    virtual void setTextBlock(TextBlockObject* block);  // with all that is in it
    virtual String* rawText() { return nullptr; }
    virtual String* text() { return nullptr; }
    virtual uint32_t rawLength() { return 0; }
    virtual bool hasTurnedLeaf() const { return textRotation != fonts::Rotation::kNone; }

    int32_t textBlockBeginIndex();  // -1: in no block
    bool isInTurnedGroup() const;

    Member<TextBlockObject> textBlock;
    Member<ElementFormatObject> elementFormat;
    Member<EventDispatcherObject> eventMirror;
    Member<GroupElementObject> groupElement;
    fonts::Rotation textRotation = fonts::Rotation::kNone;
};

class TextElementObject final : public ContentElementObject {
  public:
    using ContentElementObject::ContentElementObject;

    String* rawText() override { return content; }
    String* text() override { return content; }
    uint32_t rawLength() override { return content ? content->length() : 0; }

    void replace(int32_t begin, int32_t end, String* inserted);  // tells no block

    Member<String> content;
};

class GraphicElementObject final : public ContentElementObject {
  public:
    static constexpr char16_t kCharacter = 0xFDEF;

    GraphicElementObject(VTable* vtable, ScriptObject* prototype);

    String* rawText() override;
    String* text() override;
    uint32_t rawLength() override { return 1; }

    Member<DisplayObjectObject> graphic;
    Member<SpriteObject> holder;  // around it, for the line to place and to turn
    double width = 0, height = 0;
};

class GroupElementObject final : public ContentElementObject {
  public:
    using ContentElementObject::ContentElementObject;

    void setTextBlock(TextBlockObject* block) override;
    String* rawText() override;
    String* text() override;
    uint32_t rawLength() override;
    bool hasTurnedLeaf() const override;

    uint32_t count() const { return elements ? elements->length() : 0; }
    ContentElementObject* at(uint32_t index) const {  // may be null
        const Atom entry = elements->elements[index];
        return entry.isObject() ? static_cast<ContentElementObject*>(entry.object()) : nullptr;
    }

    Member<ObjectVectorObject> elements;  // its own; null until there are some
};

}  // namespace ork2
