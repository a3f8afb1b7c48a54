#pragma once

#include <bitset>
#include <optional>
#include <string>
#include <string_view>

class TextField;

// The characters that may be typed into a field, from a text like "a-z0-9^q".
//
// "-" makes a range, "^" turns from allowing to refusing and back, and at the start it allows all else; a
// backslash makes the next character an ordinary one. The empty text allows nothing.
class RestrictSet {
  public:
    explicit RestrictSet(std::u16string_view text);

    bool allows(char16_t code) const { return allowed_[code]; }

  private:
    std::bitset<0x10000> allowed_;
};

void setRestrict(TextField& field, const std::optional<std::string>& text);  // none: all may be typed
