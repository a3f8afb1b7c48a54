#pragma once

#include <functional>
#include <string>

// Paths, addresses and host names are often wider than the line that a dialog has for them.

using TextMeasurer = std::function<int(const std::string& text)>;  // the width in pixels; UTF-8

enum class Abbreviation {
    kMiddle,  // "/home/me/.../film.zmv": the start and the last part
    kStart,   // "...example.com": the end
};

// The text, with "..." for what must go for it to fit, in whole parts between separators where possible.
std::string abbreviateText(const TextMeasurer& measure, const std::string& text, char separator, int maxWidth,
                           Abbreviation abbreviation);
