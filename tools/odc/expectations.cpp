/*
 * Compares the traced lines with the expected ones in order and throws an Error at the first that
 * differs, is missing or is one too many.
 */
#include "odc/words.h"

namespace odc {

void checkTrace(const std::vector<Expectation>& expected, std::string_view traced) {
    std::vector<std::string> lines = split(traced, '\n');
    lines.pop_back();  // what stands behind the last line end
    for (size_t i = 0; i < expected.size(); ++i) {
        const Expectation& wanted = expected[i];
        const std::string got = i < lines.size() ? '"' + lines[i] + '"' : "nothing more";
        const bool fits =
            i < lines.size() && (wanted.prefix ? lines[i].starts_with(wanted.text) : lines[i] == wanted.text);
        if (!fits) throw Error(wanted.line, "expected \"" + wanted.text + "\", got " + got);
    }
    if (lines.size() > expected.size()) {
        // A surplus line has no expectation of its own, so the last one lends its line number, or
        // 1 is used when there are none.
        const int line = expected.empty() ? 1 : expected.back().line;
        throw Error(line, "one line too many behind this: \"" + lines[expected.size()] + '"');
    }
}

}  // namespace odc
