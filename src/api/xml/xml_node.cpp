/*
 * Escapes text for XML, one UTF-16 unit at a time.
 */
#include "vm1/builtins/xml_node.h"

#include "api/xml/xml_node.natives.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/native.h"

namespace ork2 {

String* XMLNodeNatives::escapeXmlText(NativeCall& call, ClassClosure*, String* text) {
    Unwound<std::u16string> escaped;
    for (const char16_t unit : text->view()) {
        const char16_t alone[] = {unit, 0};
        // A zero unit would look like an empty string to the escaper and be lost, so it is copied
        // directly.
        if (unit) {
            appendXmlEscaped(alone, &*escaped);
        } else {
            escaped->push_back(unit);
        }
    }
    // Equal length means that nothing was escaped.
    return escaped->size() == text->view().size() ? text : call.core.newString(Text(*escaped));
}

}  // namespace ork2
