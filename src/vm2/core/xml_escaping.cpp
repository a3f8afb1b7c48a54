/*
 * Writes values as XML text through one shared loop that replaces the characters its caller names;
 * elements and attributes differ in that set, and only element text can lose the white space at
 * its ends.
 */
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
        // What is left is the carriage return, so a character new to a caller's set needs a case
        // here, or it would come out as one.
        default:
            return "&#xD;";
    }
}

void appendEscaped(StringBuilder* out, Text text, Text special) {
    // No special character lies above `>`, so letters are copied without a search of the set.
    for (const char16_t unit : text)
        unit > u'>' || special.find(unit) == Text::npos ? out->append(unit) : out->append(referenceTo(unit));
}

}  // namespace

Text trimXmlSpace(Text text) {
    while (!text.empty() && isXMLSpace(text.front())) text.remove_prefix(1);
    while (!text.empty() && isXMLSpace(text.back())) text.remove_suffix(1);
    return text;
}

String* toXMLString(OrkCore& core, Atom value) {
    if (core.isXML(value) || core.isXMLList(value))
        return static_cast<E4XObject*>(value.object())->toXMLString();
    return escapeElementValue(core, core.string(value), true);
}

String* escapeElementValue(OrkCore& core, String* text, bool trim) {
    StringBuilder out(core.gc);
    appendElementValue(&out, trim ? trimXmlSpace(text->view()) : text->view());
    return out.finish();
}

String* escapeAttributeValue(OrkCore& core, Atom value) {
    StringBuilder out(core.gc);
    appendAttributeValue(&out, core.string(value)->view());
    return out.finish();
}

void appendElementValue(StringBuilder* out, Text text) {
    appendEscaped(out, text, u"<>&");
}

void appendAttributeValue(StringBuilder* out, Text text) {
    // `>` stays as it is, while tabs and line breaks become references: `a>`, a tab and `b` give
    // `a>&#x9;b`.
    appendEscaped(out, text, u"<&\"\t\n\r");
}

}  // namespace ork2
