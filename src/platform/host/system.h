#pragma once

#include <string>

// The user's desktop. Any thread.
namespace host {

std::string language();  // of the user: "en", "de", "zh-CN", "zh-TW" and so on

// UTF-8 with letters and their accents composed (form C), as texts from the clipboard and file names are
// taken. What is no UTF-8 stays as it is.
std::string normalizeUnicodeString(const std::string& text);

}  // namespace host
