#pragma once

#include <string>
#include <string_view>

namespace odc {

// Movies up to version 5 hold text in the letters of Windows, a byte each. Throws Error for a character that
// is not among them; `line` is the text's.
std::string toWindowsLetters(std::string_view utf8, int line);

// Throws Error at the first line in another encoding.
void requireUtf8(std::string_view text);

}  // namespace odc
