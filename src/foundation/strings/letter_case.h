#pragma once

// Simple letter case of single UTF-16 units, as of Unicode 3.1: a later table would change what stored
// scripts compare and find. A unit without a counterpart gives itself.
char16_t upperCaseOf(char16_t unit);
char16_t lowerCaseOf(char16_t unit);
