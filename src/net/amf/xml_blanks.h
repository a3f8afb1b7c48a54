#pragma once

#include <algorithm>
#include <string_view>

// The blanks behind the first start tag of an XML text. A text that was laid out to be read has a new line
// there, and its blanks mean nothing; any other text is meant as it is.
inline std::string_view firstBlanks(std::string_view xml) {
    constexpr std::string_view kBlanks = " \t\r\n";
    constexpr struct {
        std::string_view start, end;
    } kNoElements[] = {{"<?", "?>"}, {"<!--", "-->"}, {"<!", ">"}};
    size_t at = xml.find('<');
    const auto skipped = [&] {
        return std::ranges::find_if(kNoElements,
                                    [&](const auto& each) { return xml.substr(at).starts_with(each.start); });
    };
    while (at != xml.npos && skipped() != std::end(kNoElements)) {
        at = xml.find(skipped()->end, at);
        if (at != xml.npos) at = xml.find('<', at);
    }
    char quote = 0;
    for (; at < xml.size() && (quote || xml[at] != '>'); ++at) {
        if (quote == xml[at]) {
            quote = 0;
        } else if (!quote && (xml[at] == '"' || xml[at] == '\'')) {
            quote = xml[at];
        }
    }
    if (at >= xml.size() || xml[at - 1] == '/') return {};
    const std::string_view content = xml.substr(at + 1);
    return content.substr(0, std::min(content.find_first_not_of(kBlanks), content.size()));
}
