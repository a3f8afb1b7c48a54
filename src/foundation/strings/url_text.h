#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/char_buffer.h"

// Escapes in URL texts.

std::string decodeEscapes(const std::string& text);  // "%2F" becomes "/", and so on

// As requests hold an address: movies do not mind what a URL should not hold, servers do. Its escapes stay.
std::string escapedAddress(const std::string& address);

// Lines of a text file bring their ends, with the blanks that nobody sees in front of them. Other blanks
// stay.
std::string_view withoutLineEnd(std::string_view address);

// True when ".." leads above the start of the path, also when written with escapes.
bool pathEscapesRoot(const char* path, bool stopAtQuery);

// A new text with every byte from 0x80 on as %XX; null for null.
OwnedText escapeNonAsciiCopy(const char* s);

struct UrlDecodeOptions {
    int movieVersion = 0;
    bool keepNul = false;         // "%00" stays as it is, as it always does from version 9 on
    bool keepSeparators = false;  // so do the escapes of & + = %, and "+" is no space
    bool convertEscapes = false;  // a run of escapes is in the system's code page: convert it to UTF-8
};

// Decodes one character or escape into the buffer; returns the position after it.
const char* urlDecodeStep(const char* position, CharBuffer* out, const UrlDecodeOptions& options);

// The names and values of "name=value&name=value". What is damaged in one does not reach the next.
std::vector<std::pair<std::string, std::string>> decodeUrlVariables(std::string_view text,
                                                                    const UrlDecodeOptions& options);
