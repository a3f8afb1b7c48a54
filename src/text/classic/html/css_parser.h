#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// The part of CSS that style sheets of text fields understand. Values stay texts.

struct CssRule {
    std::vector<std::string> selectors;
    std::vector<std::pair<std::string, std::string>> declarations;  // "font-size" is named "fontSize"
};
std::optional<std::vector<CssRule>> parseCss(std::string_view text,
                                             int movieVersion);  // none: it has an error

std::string parseCssFontFamily(std::string_view text);  // names with commas between them, as fields take them
std::optional<uint32_t> parseCssColor(std::string_view text);  // only "#RRGGBB"
