// Values as they stand in XML text (ECMA-357, 10.2).
#pragma once

#include "vm2/core/string.h"

namespace ork2 {

class OrkCore;

String* toXMLString(OrkCore& core, Atom value);
String* escapeElementValue(OrkCore& core, String* text, bool trim);
String* escapeAttributeValue(OrkCore& core, Atom value);

void appendElementValue(StringBuilder* out, Text text);
void appendAttributeValue(StringBuilder* out, Text text);
Text trimXmlSpace(Text text);

}  // namespace ork2
