#pragma once

#include "api/display/objects.h"
#include "text/classic/text_field.h"

class FieldLooks;

namespace ork2 {

class TextFieldObject final : public InteractiveObjectObject {
  public:
    TextFieldObject(VTable* vtable, ScriptObject* prototype);

    // Null when the movie has linked the field to another class.
    static TextFieldObject* of(const DisplayObject& field);

    // It stays when the native object goes; the functions of classic text allow for that.
    TextField& field() const { return *field_; }
    TextField& laidOutField() const;
    // After each change by a script; may raise "scroll". With `before`: drawn only if it looks otherwise now.
    void show();
    void show(const FieldLooks& before);
    void takeField() { field_ = TextField::of(*nativeObject); }  // the native object has another one

    bool scrollEventIsDue = false;

  private:
    void endChange();

    Member<TextField> field_;
};

// Functions of the class's script, for the clipboard.
struct RichTextExchange final : GCFinalizable {
    Member<ScriptObject> copy, paste;
};

}  // namespace ork2
