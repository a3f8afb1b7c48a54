#pragma once

#include <cstdint>
#include <string_view>

// The words by which scripts choose the styles of a drawing, and the bits that they stand for. Any other word
// stands for none.
namespace graphics_words {

struct Word {
    std::string_view text;
    uint16_t bits;
};

// The flags of Graphics::lineStyle
constexpr uint16_t kHinting = 1, kMiter = 0x20;
constexpr Word kScaleModes[] = {{"vertical", 2}, {"horizontal", 4}, {"none", 6}};
constexpr Word kCaps[] = {{"none", 0x140}, {"square", 0x280}};
constexpr Word kJoints[] = {{"bevel", 0x10}, {"miter", kMiter}};

// GradientPaint::spreadInterpolation
constexpr Word kSpreads[] = {{"reflect", 1 << 2}, {"repeat", 2 << 2}};
constexpr Word kInterpolations[] = {{"linearRGB", 1}};

}  // namespace graphics_words
