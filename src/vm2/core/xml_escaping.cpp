#include "vm2/core/xml_escaping.h"

#include "vm2/core/core.h"
#include "vm2/core/e4x_object.h"

namespace ork2 {

namespace {

std::string_view referenceTo(char16_t unit) {
    switch (unit) {
        case u'<':
            return "&lt;";
        case u'>':
            return "&gt;";
        case u'&':
            return "&amp;";
        case u'"':
            return "&quot;";
        case u'\t':
            return "&#x9;";
        case u'\n':
            return "&#xA;";
        default:
            return "&#xD;";
    }
}

String* escape(OrkCore& core, Text text, Text special) {
    StringBuilder out(core.gc);
    for (const char16_t unit : text)
        special.find(unit) == Text::npos ? out.append(unit) : out.append(referenceTo(unit));
    return out.finish();
}

}  // namespace

String* toXMLString(OrkCore& core, Atom value) {
    if (core.isXML(value) || core.isXMLList(value))
        return static_cast<E4XObject*>(value.object())->toXMLString();
    return escapeElementValue(core, core.string(value), true);
}

String* escapeElementValue(OrkCore& core, String* text, bool trim) {
    Text units = text->view();
    while (trim && !units.empty() && isXMLSpace(units.front())) units.remove_prefix(1);
    while (trim && !units.empty() && isXMLSpace(units.back())) units.remove_suffix(1);
    return escape(core, units, u"<>&");
}

String* escapeAttributeValue(OrkCore& core, Atom value) {
    return escape(core, core.string(value)->view(), u"<&\"\t\n\r");
}

}  // namespace ork2
