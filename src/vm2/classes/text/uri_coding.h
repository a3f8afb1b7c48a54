#pragma once

#include "vm2/core/string.h"

// The percent escapes of the global functions.

namespace ork2 {

// Units up to 255 as %XX, others as %uXXXX. What is no such escape is copied as it stands.
String* escape(String* text);
String* unescape(String* text);

// A whole address keeps the characters that separate its parts; one part of it does not.
enum class UriPart { kWhole, kComponent };

// UTF-8 bytes as %XX. Null for a lone surrogate, and for escapes that are no UTF-8.
String* uriEncode(String* text, UriPart part);
String* uriDecode(String* text, UriPart part);

}  // namespace ork2
