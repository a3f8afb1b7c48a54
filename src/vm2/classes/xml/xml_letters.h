#pragma once

#include "vm2/core/string.h"

namespace ork2 {

class OrkCore;

// A name without a colon, of the characters that Appendix B of XML 1.0 (second edition) allows.
bool isXMLName(Text text);
bool isXMLName(OrkCore& core, Atom value);  // of its text; null and undefined are none

}  // namespace ork2
