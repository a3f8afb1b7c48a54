#pragma once

#include <string>

// The bytes of a text file as UTF-8. A byte-order mark names their encoding; without one it is UTF-8 with
// letters of old files among it, or the system's code page.
std::string decodeLoadedText(const std::string& bytes, bool useCodePage);

// A UTF-8 text in which bytes that are none are taken as Windows-1252: old servers and files have these
// letters.
std::string withOldLetters(const std::string& bytes);

// Variables may say of themselves that they are in the system's code page.
bool asksForCodePage(const char* variables);
