#pragma once

#include <array>
#include <cstdint>
#include <memory>

// Colour transforms: a multiplier (8.8, 256 = 1) and an offset for each channel.
//
// `flags` caches what the pairs say: 0 means identity, and then every apply operation does nothing. Whoever
// writes the pairs by hand calls updateFlags() afterwards. Sums are kept in 16 bits and wrap before they are
// clamped to a channel's range; movies that store extreme values rely on it.

struct GradientRecord;

// The renderer's working pixel: lanes blue, green, red, alpha, each 0 to 255, colours premultiplied by alpha.
// Not cleared by itself: runs of 256 live on the stack while painting. ColorQuad{} is transparent.
struct ColorQuad {
    uint16_t blue, green, red, alpha;

    bool operator==(const ColorQuad&) const = default;
};

constexpr int kSpanPixels = 256;  // the longest run of them that is worked on at once

struct ColorTransform {
    enum Flag : uint32_t { kMultipliers = 1, kOffsets = 2 };
    static constexpr int kMostAlpha = 127 * 256;  // of a factor, either way: sums with offsets do not wrap

    uint32_t flags = 0;
    int16_t alphaMultiplier = 256, alphaOffset = 0;
    int16_t redMultiplier = 256, redOffset = 0;
    int16_t greenMultiplier = 256, greenOffset = 0;
    int16_t blueMultiplier = 256, blueOffset = 0;

    bool operator==(const ColorTransform&) const = default;  // two identities with other flags differ
    bool equals(const ColorTransform& other) const { return *this == other; }

    void setIdentity() { *this = ColorTransform(); }
    void updateFlags();

    void concat(const ColorTransform& inner);  // becomes: inner first, then what this was
    static void compose(ColorTransform* out, const ColorTransform& outer, const ColorTransform& inner);

    uint32_t applyToColor(uint32_t argb) const;
    void applyToColors(ColorQuad* quads, int count) const;
    void applyToGradientStops(GradientRecord* gradient) const;
};

// A colour transform as scripts hold it. Nothing limits the values.
struct ColorFactors {
    static ColorFactors of(const ColorTransform& transform);
    ColorTransform stored() const;  // the low 16 bits of each, cut to a whole number

    double redMultiplier = 1, greenMultiplier = 1, blueMultiplier = 1, alphaMultiplier = 1;
    double redOffset = 0, greenOffset = 0, blueOffset = 0, alphaOffset = 0;
};

// Entry i: (offset * 256 + i * multiplier) >> 8, clamped to 0 to 255.
void buildChannelTable(int32_t multiplier, int32_t offset, uint8_t table[256]);

// A transform made ready for whole runs of premultiplied pixels.
struct ColorTransformLut {
    enum Mode : uint8_t {
        kArithmetic = 0,  // the pixels stay opaque: lane arithmetic
        kTables = 1,      // unpremultiplied, mapped through the tables, premultiplied again
        kAlphaScale = 3,  // every lane times one factor; the tables stay empty
    };

    uint8_t redTable[256];
    uint8_t greenTable[256];
    uint8_t blueTable[256];
    uint8_t alphaTable[256];  // entry 0 is 0: what is transparent stays so
    Mode mode;
    int16_t multipliers[4];  // in lane order
    int16_t offsets[4];

    void applyToSpan(ColorQuad* quads, int count) const;

    // For a level of a blend-group stack: null for the identity. Never chooses kArithmetic.
    static std::unique_ptr<ColorTransformLut> forBlendGroup(const ColorTransform& transform);
};

// For bitmap and shader fills: null when there is nothing to do.
std::unique_ptr<ColorTransformLut> buildColorTransformLut(int movieVersion, const ColorTransform& transform,
                                                          bool fillIsTranslucent);

// unpremultiplyReciprocals[a] = 0xFF00 / a, and 0 for 0.
extern const std::array<uint32_t, 256> unpremultiplyReciprocals;
