#pragma once

#include <string>
#include <string_view>

#include "text/classic/text_line.h"

// The codes of a field and the bytes that its movie has for them.
//
// From version 6 on the codes are UTF-16 and the bytes UTF-8. Before, a code is a byte of the system's old
// encoding, or two of them with the first on top; only at the borders of the player, for fonts, keys and the
// clipboard, they are turned into Unicode.

constexpr int kFirstWithUnicode = 6;

std::u16string codesOf(TextCells cells);
std::u16string bytesToCodes(std::string_view bytes, int movieVersion);
std::string codesToBytes(std::u16string_view codes, int movieVersion);

std::string bytesToUtf8(const std::string& bytes, int movieVersion, bool shiftJis = false);
std::string utf8ToBytes(const std::string& utf8, int movieVersion);
