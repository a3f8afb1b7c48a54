#pragma once

#include <optional>
#include <string>

// Plain text on the desktop's clipboard: UTF-8, with a line feed between lines.

// Text fields of the second script machine may put their rich text beside it. An empty text changes nothing.
void setClipboardText(const std::string& text, const std::optional<std::string>& richText = {});
bool clipboardHasText();
std::string getClipboardText();  // may wait for another program
std::optional<std::string> getClipboardRichText();
