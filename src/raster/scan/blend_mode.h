#pragma once

#include <cstdint>
#include <string_view>

// How an object mixes with what lies below. Movies store these numbers.
enum BlendMode : uint8_t {
    kBlendOpaque = 0,  // covers all that lies below; what comes with alpha is at least kBlendNormal
    kBlendNormal = 1,
    kBlendLayer = 2,
    kBlendMultiply = 3,
    kBlendScreen = 4,
    kBlendLighten = 5,
    kBlendDarken = 6,
    kBlendDifference = 7,
    kBlendAdd = 8,
    kBlendSubtract = 9,
    kBlendInvert = 10,
    kBlendAlpha = 11,
    kBlendErase = 12,
    kBlendOverlay = 13,
    kBlendHardlight = 14,
    kBlendShader = 15,  // only in the second script machine
};

// What scripts call them, by their numbers.
constexpr std::string_view kBlendModeNames[] = {
    "opaque", "normal",   "layer",  "multiply", "screen", "lighten", "darken",    "difference",
    "add",    "subtract", "invert", "alpha",    "erase",  "overlay", "hardlight", "shader"};
