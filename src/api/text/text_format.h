/*
 * Declares the script object that holds a ScriptTextFormat by value, so each object has settings
 * of its own.
 */
#pragma once

#include "text/classic/script_text_format.h"
#include "vm2/core/object.h"

namespace ork2 {

class PlayerToplevel;

class TextFormatObject final : public ScriptObject {
  public:
    TextFormatObject(VTable* vtable, ScriptObject* prototype) : ScriptObject(vtable, prototype) {}

    static TextFormatObject* make(PlayerToplevel& top);  // with nothing set

    ScriptTextFormat format;
};

}  // namespace ork2
