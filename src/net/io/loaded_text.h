#pragma once

#include <string>

// The bytes of a text file as UTF-8. A byte-order mark names their encoding; without one it is UTF-8 with letters
// of old files among it, or the system's code page.
std::string decodeLoadedText(const std::string& bytes, bool useCodePage);

// Variables may say of themselves that they are in the system's code page.
bool asksForCodePage(const char* variables);
