/*
 * Splits header text at its line ends into a list of lines, from which values and names are then
 * read.
 */
#include "net/io/http_header_block.h"

#include <cstring>

#include "foundation/strings/byte_text.h"

HttpHeaderBlock::HttpHeaderBlock(const char* text, Mode mode) {
    constexpr const char* kLineEnds = "\r\n";
    if (!text || !*text) return;
    if (mode != kAsGiven) {
        const size_t length = std::strcspn(text, kLineEnds);
        if (mode == kWithContentType) lines_.push_back("Content-Type: " + std::string(text, length));
        // For "text/xml\r\nA: 1" the first line ends here, and the loop below adds "A: 1".
        text += length;
    }
    // Runs of line ends are skipped whole, so blank lines leave no entry; the text's closing zero
    // ends the loop.
    while (*(text += std::strspn(text, kLineEnds))) {
        text += lines_.emplace_back(text, std::strcspn(text, kLineEnds)).size();
    }
}

// Line by line: "Content-Location" is no "Location".
std::string HttpHeaderBlock::getValue(const char* name) const {
    std::string values;
    for (const std::string& line : lines_) {
        const char* value = matchPrefixNoCase(line.c_str(), name);
        if (!value || *value != ':') continue;
        value += 1 + std::strspn(value + 1, " \t");
        // A field without a value adds nothing, not even a comma.
        if (*value) values.append(values.empty() ? "" : ", ").append(value);
    }
    return values;
}

std::vector<std::string> HttpHeaderBlock::toLineList() const {
    std::vector<std::string> names;
    for (const std::string& line : lines_) {
        const size_t colon = line.find(':');
        if (colon == line.npos) return {};
        names.push_back(line.substr(0, colon));
    }
    return names;
}
