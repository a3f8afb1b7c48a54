// The styles themselves are kept by the script; here are the formats made of them, and the fields that use
// these.
#pragma once

#include <map>
#include <string>

#include "api/events/dispatcher.h"
#include "memory/collected_list.h"
#include "text/classic/script_text_format.h"

class TextField;

namespace ork2 {

class StyleSheetObject final : public EventDispatcherObject {
  public:
    StyleSheetObject(VTable* vtable, ScriptObject* prototype)
        : EventDispatcherObject(vtable, prototype), users_(gc()) {}

    static StyleSheetObject* of(const TextField& field);  // null: it has none
    void attachTo(TextField& field);

    std::map<std::string, ScriptTextFormat, std::less<>> formats;  // by selector

  private:
    friend struct StyleSheetNatives;

    TextField* userAt(uint32_t index);  // null when it has gone, or has another sheet by now

    CollectedList<Member<GCWeakRef>> users_;
};

}  // namespace ork2
