#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

class TextField;

// From the characters of a field back to a text, in the encoding of its movie.

std::string getText(const TextField& field, int32_t begin, int32_t end, char16_t lineBreak = u'\r');
std::string getHtmlText(const TextField& field, int32_t begin, int32_t end);

// All of it as scripts and variables get it: HTML only from a field that shows HTML, and with a style sheet
// the source that the field was given. None: there is no such source.
std::optional<std::string> getHtmlTextProperty(const TextField& field);

// ` NAME="value"`, such that a reader finds the value's end.
void appendHtmlAttribute(const char* name, std::string_view value, std::string* out);
