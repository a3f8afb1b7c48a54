// Between trees of nodes and XML text, as the settings of the toplevel's XML class want it.
#pragma once

#include "vm2/classes/xml/e4x_node.h"

namespace ork2 {

// The namespace that the prefix "xml" has without a declaration.
constexpr Text kXmlNamespaceUri = u"http://www.w3.org/XML/1998/namespace";

// An element whose children are the outermost nodes of the text. Raises TypeError for a fault.
E4XElement* parseXml(const Toplevel& toplevel, String* text);

void writeXml(const Toplevel& toplevel, const E4XNode& node, StringBuilder* out);
void writeStartTag(const Toplevel& toplevel, const E4XNode& node, StringBuilder* out);

// What `toString` answers: the text of simple content, else the XML text.
String* stringValueOf(const Toplevel& toplevel, const E4XNode& node);

}  // namespace ork2
