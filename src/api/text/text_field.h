#pragma once

#include "api/display/objects.h"
#include "text/classic/text_field.h"

namespace ork2 {

class TextFieldObject final : public InteractiveObjectObject {
  public:
    TextFieldObject(VTable* vtable, ScriptObject* prototype);

    // Null when the movie has linked the field to another class.
    static TextFieldObject* of(const DisplayObject& field);

    // It stays when the native object goes; the functions of classic text allow for that.
    TextField& field() const { return *field_; }
    TextField& laidOutField() const;
    void show();        // after whatever a script has set; may raise "scroll"
    void takeField() {  // the native object has another one
        field_ = TextField::of(*nativeObject);
        readText = nullptr;
    }

    bool scrollEventIsDue = false;
    Member<String> readText;  // as a script has read it last, or null
    uint32_t readEdit = 0;    // the field's editCount() for which it holds

  private:
    Member<TextField> field_;
};

// Functions of the class's script, for the clipboard.
struct RichTextExchange final : GCFinalizable {
    Member<ScriptObject> copy, paste;
};

}  // namespace ork2
