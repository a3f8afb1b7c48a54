/*
 * Shortens a UTF-8 text until its measured width fits a line. `abbreviateText` returns a fitting
 * text unchanged and otherwise lets `Line` cut the middle or the start. Cuts move by whole
 * characters, each candidate is measured together with its dots, and the result is then trimmed
 * further to a separator if there is one.
 */
#include "foundation/strings/abbreviate.h"

#include <algorithm>

namespace {

const std::string kEllipsis = "...";
constexpr int kMargin = 5;  // pixels between the text and the end of its line

bool startsCharacter(char byte) {
    // Continuation bytes look like 10xxxxxx, so 0xA9 in the pair C3 A9 does not start a character.
    return (byte & 0xC0) != 0x80;
}

size_t nextCharacter(const std::string& text, size_t at) {
    do ++at;
    while (at < text.size() && !startsCharacter(text[at]));
    return std::min(at, text.size());
}

size_t characterBefore(const std::string& text, size_t at) {
    while (at > 0 && !startsCharacter(text[--at])) {
    }
    return at;
}

class Line {
  public:
    Line(const TextMeasurer& measure, const std::string& text, char separator, int width)
        : measure_(measure), text_(text), separator_(separator), width_(width) {}

    bool fits(const std::string& candidate) const { return measure_(candidate) <= width_; }

    std::string withoutMiddle() const {
        const size_t found = text_.rfind(separator_);
        // At least two characters stay in front; a text no longer than that is returned whole.
        const size_t shortest = nextCharacter(text_, nextCharacter(text_, 0));
        if (shortest == text_.size()) return text_;
        if (found == text_.npos || found == 0) return withoutEnd();
        const std::string tail = kEllipsis + text_.substr(found);
        if (!fits(text_.substr(0, shortest) + tail)) return withoutEnd();
        size_t end = characterBefore(text_, found);
        if (end < shortest) return text_.substr(0, shortest) + tail;
        while (end > shortest && !fits(text_.substr(0, end) + tail)) end = characterBefore(text_, end);
        // Falls back to a whole part: "/home/me/film.zmv" cut to "/home/m" becomes
        // "/home/.../film.zmv". `end` is at least `shortest` here, so `end - 1` cannot wrap.
        const size_t part = text_.rfind(separator_, end - 1);
        return text_.substr(0, part == text_.npos ? end : part + 1) + tail;
    }

    std::string withoutStart() const {
        size_t start = 0;
        while (start < text_.size() && !fits(kEllipsis + text_.substr(start)))
            start = nextCharacter(text_, start);
        // A cut just behind a separator already begins a part. Otherwise the rest of the broken
        // part goes too, unless nothing follows its separator.
        if (start > 0 && text_[start - 1] != separator_) {
            const size_t part = text_.find(separator_, start);
            if (part != text_.npos && part + 1 < text_.size()) start = part + 1;
        }
        return kEllipsis + text_.substr(start);
    }

  private:
    std::string withoutEnd() const {
        // Drops at least one character; when nothing fits, only the dots remain.
        size_t end = characterBefore(text_, text_.size());
        while (end > 0 && !fits(text_.substr(0, end) + kEllipsis)) end = characterBefore(text_, end);
        return text_.substr(0, end) + kEllipsis;
    }

    const TextMeasurer& measure_;
    // Borrowed, like the measurer, so a `Line` must not outlive the call that made it.
    const std::string& text_;
    const char separator_;
    const int width_;
};

}  // namespace

std::string abbreviateText(const TextMeasurer& measure, const std::string& text, char separator, int maxWidth,
                           Abbreviation abbreviation) {
    const Line line(measure, text, separator, maxWidth - kMargin);
    if (line.fits(text)) return text;
    return abbreviation == Abbreviation::kMiddle ? line.withoutMiddle() : line.withoutStart();
}
