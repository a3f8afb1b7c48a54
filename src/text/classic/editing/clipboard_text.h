#pragma once

#include <string>

// Plain text on the desktop's clipboard: UTF-8, with a line feed between lines.

void setClipboardText(const std::string& text);  // an empty one changes nothing
bool clipboardHasText();
std::string getClipboardText();  // may wait for another program
