#pragma once

#include <cstdint>

class TextField;
struct TextLine;

// Where a line or a word may end.

bool isBreakOpportunity(char16_t before, char16_t after);
// For double-byte text, a character in each code. Without the tables: behind a blank or a hyphen.
bool isBreakOpportunityMbcs(char16_t before, char16_t after, bool useTables);

// For wrapping, by the rules that the field's movie version and its font's language choose.
class LineBreakTest {
  public:
    explicit LineBreakTest(const TextField& field);

    bool operator()(const TextLine& line, int32_t offset) const;  // may it end with that cell?

  private:
    const TextField& field_;
    const bool hasLanguage_;
};

// For the caret and for double clicks: whether a word ends with that character of the field.
bool isBreakAfter(const TextField& field, int32_t index);
