/*
 * Splits a directive line into words that the caller takes away one by one. Words in fixed order
 * are moved out at next_, so they must be taken before the options: word() accepts whatever stands
 * there. Options and flags are searched for from next_ on and erased, which leaves their order
 * free. Numbers go through toNumber(), and errors carry the line number.
 */
#include "odc/words.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace odc {

Words::Words(std::string_view text, int line) : line_(line) {
    bool inWord = false, quoted = false;
    for (char c : text) {
        const bool blank = !quoted && (c == ' ' || c == '\t' || c == '\r');
        if (!blank && !inWord) words_.emplace_back();
        inWord = !blank;
        if (c == '"') quoted = !quoted;
        // The quotes stay in the word, because optionalWord() needs them to tell "a=b" from a=b.
        if (inWord) words_.back() += c;
    }
    if (quoted) fail("this text has no closing quote");
}

std::string Words::word(const char* what) {
    if (!hasWord()) fail(std::string("expected ") + what);
    return std::move(words_[next_++]);
}

std::string Words::name(const char* what) {
    return unquoted(word(what));
}

std::optional<std::string> Words::optionalWord() {
    // An '=' ahead of any quote marks an option, which is left for option(). In x=1 it is at 1 and
    // the quote at npos, so nothing is returned; in "x=1" the quote at 0 comes first, so the word
    // is taken.
    if (!hasWord() || words_[next_].find('=') < words_[next_].find('"')) return {};
    return std::move(words_[next_++]);
}

double Words::toNumber(const std::string& text, const char* what) const {
    double value = 0;
    const char* end = text.data() + text.size();
    // An empty text needs its own test, since parsing would stop at its end as well. from_chars
    // also reads inf and nan, which isfinite() refuses.
    if (text.empty() || std::from_chars(text.data(), end, value).ptr != end || !std::isfinite(value))
        fail(std::string("expected ") + what + " in place of '" + text + "'");
    return value;
}

double Words::number(const char* what) {
    return toNumber(word(what), what);
}

int Words::whole(const char* what, int low, int high) {
    return toWhole(word(what), what, low, high);
}

int Words::toWhole(const std::string& text, const char* what, int low, int high) const {
    const double value = toNumber(text, what);
    // 3.0 and 1e2 pass as whole. Checking the range first keeps the cast within int.
    if (value != std::trunc(value) || value < low || value > high)
        fail(std::string(what) + " must be a whole number from " + std::to_string(low) + " to " +
             std::to_string(high));
    return int(value);
}

std::optional<std::string> Words::option(std::string_view key) {
    for (size_t i = next_; i < words_.size(); i++) {
        // The '=' must follow the key directly, so x does not match xmin=3. Only the first match
        // is taken; a repeated option stays behind for end() to refuse.
        if (!words_[i].starts_with(key) || words_[i].size() <= key.size() || words_[i][key.size()] != '=')
            continue;
        std::string value = words_[i].substr(key.size() + 1);
        words_.erase(words_.begin() + ptrdiff_t(i));
        return value;
    }
    return {};
}

std::optional<double> Words::numberOption(std::string_view key) {
    const auto text = option(key);
    if (!text) return {};
    return toNumber(*text, "a number");
}

std::optional<int> Words::wholeOption(std::string_view key, int low, int high) {
    const auto text = option(key);
    if (!text) return {};
    return toWhole(*text, std::string(key).c_str(), low, high);
}

std::optional<std::vector<double>> Words::listOption(std::string_view key, size_t fewest, size_t most) {
    const auto text = option(key);
    if (!text) return {};
    std::vector<double> values;
    for (const std::string& item : split(*text, ',')) values.push_back(toNumber(item, "a number"));
    if (values.size() < fewest || values.size() > most)
        fail("wrong count of numbers for '" + std::string(key) + "'");
    return values;
}

bool Words::flag(std::string_view name) {
    const auto found = std::find(words_.begin() + ptrdiff_t(next_), words_.end(), name);
    if (found == words_.end()) return false;
    words_.erase(found);
    return true;
}

void Words::end() const {
    if (hasWord()) fail("unexpected '" + words_[next_] + "'");
}

std::string unquoted(std::string word) {
    std::erase(word, '"');
    return word;
}

// Keeps empty parts, so there is at least one: "a,,b" gives three and "" gives one.
std::vector<std::string> split(std::string_view text, char separator) {
    std::vector<std::string> parts;
    for (;;) {
        const size_t at = text.find(separator);
        parts.emplace_back(text.substr(0, at));
        if (at == text.npos) return parts;
        text.remove_prefix(at + 1);
    }
}

}  // namespace odc
