#pragma once

#include <cstdint>
#include <vector>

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

    void begin(int32_t line);                     // that is asked about, as it is now
    bool operator()(int32_t offset) const;        // may it end with that cell?
    bool beginsJoinedWord(int32_t offset) const;  // there, beside a letter of Thai or the like

  private:
    const TextField& field_;
    const bool hasLanguage_;
    int32_t index_ = 0;
    const TextLine* line_ = nullptr;
    // Of the letters of that line that were asked for last, and those that follow.
    mutable struct {
        int32_t begin = 0;
        std::vector<bool> starts;
    } words_;
};

// For the caret and for double clicks: whether a word ends with that character of the field.
bool isBreakAfter(const TextField& field, int32_t index);
