/*
 * Turns the written options of a placed object into the bytes of one placement tag. A Look holds
 * what can change during a motion: read fills it from a line, blend gives a state between two of
 * them, and changes names the parts that differ as PlaceFlag bits. A PlaceRecord joins such a look
 * with its other fields. Its write goes by the flags alone, so a field that is set without its
 * flag is left out. readOptions sets the flags of the options it takes, while those for the look,
 * character, name and actions must be set by whoever fills the record.
 */
#include "odc/placement.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "odc/form.h"
#include "odc/tags.h"
#include "raster/scan/blend_mode.h"

namespace odc {
namespace {

constexpr double kRadians = std::numbers::pi / 180;

// Fields of a form: b byte, c colour, a angle in degrees, F 16.16, f 8.8, s single.
struct FilterKind {
    std::string_view name;
    // Written as the first byte of the filter, before its values.
    int type;
    const char* form;
};
constexpr FilterKind kFilterKinds[] = {{"shadow", 0, "cFFaFfb"},
                                       {"blur", 1, "FFb"},
                                       {"glow", 2, "cFFfb"},
                                       {"bevel", 3, "ccFFaFfb"},
                                       {"gradient-glow", 4, "b(c)(b)FFaFfb"},
                                       {"convolution", 5, "bbss(s)cb"},
                                       {"matrix", 6, "(s)"},
                                       {"gradient-bevel", 7, "b(c)(b)FFaFfb"}};

// Takes KIND:VALUES with commas between the values. fitForm yields one letter of the form for each
// value, or nothing if their count does not suit. "blur:4,4,1" fits "FFb": a byte 1 for the type,
// two 16.16 numbers and a byte 1.
void writeFilter(const std::string& text, const Words& line, Writer* out) {
    // Without a colon this is the length of the text, so that the whole text is the name and the
    // substr for the values starts no later than the end instead of throwing.
    const size_t colon = std::min(text.find(':'), text.size());
    const std::string name = text.substr(0, colon);
    const auto kind = std::find_if(std::begin(kFilterKinds), std::end(kFilterKinds),
                                   [&name](const FilterKind& k) { return k.name == name; });
    if (kind == std::end(kFilterKinds)) line.fail("no filter is called '" + name + "'");
    const auto values = split(text.substr(std::min(colon + 1, text.size())), ',');
    const auto fields = fitForm(kind->form, values.size());
    if (!fields) line.fail("wrong count of values for the filter " + name);
    out->u8(uint32_t(kind->type));
    for (size_t i = 0; i < fields->size(); i++) {
        const char field = (*fields)[i];
        if (field == 'c') {
            const Color c = toColor(values[i], line);
            for (uint8_t v : {c.red, c.green, c.blue, c.alpha}) out->u8(v);
            continue;
        }
        const double v = line.toNumber(values[i], "a number");
        // Checked before the cast, because a negative double has no defined value as uint32_t. A
        // fraction passes and is cut off: 1.5 becomes 1.
        if (field == 'b' && (v < 0 || v > 255)) line.fail("this value lies between 0 and 255");
        switch (field) {
            case 'b':
                out->u8(uint32_t(v));
                break;
            case 'a':
                out->fixed16(v * kRadians);
                break;
            case 'F':
                out->fixed16(v);
                break;
            case 'f':
                out->fixed8(v);
                break;
            case 's':
                out->f32(v);
                break;
        }
    }
}

void writeColorTransform(const std::array<double, 8>& color, Writer* out) {
    int64_t stored[8];
    int n = 0;
    for (size_t i = 0; i < 8; i++) {
        // Multipliers are stored in 256ths and offsets as whole numbers: 0.5 becomes 128. All
        // eight count for the common width n, even if only one half is written.
        stored[i] = std::llround(i < 4 ? color[i] * 256 : color[i]);
        n = std::max(n, signedBits(stored[i]));
    }
    // Compared after rounding, so a multiplier of 1.001 (256.256, stored as 256) still counts as
    // unchanged.
    const bool hasMultipliers = std::any_of(stored, stored + 4, [](int64_t v) { return v != 256; });
    const bool hasOffsets = std::any_of(stored + 4, stored + 8, [](int64_t v) { return v != 0; });
    out->align();
    out->bits(1, hasOffsets);
    out->bits(1, hasMultipliers);
    out->bits(4, n);
    // The flag for offsets comes first, but the multipliers' values do. With neither, the loop
    // runs from 4 to 4 and writes nothing.
    for (int i = hasMultipliers ? 0 : 4; i < (hasOffsets ? 8 : 4); i++) out->bits(n, stored[i]);
    out->align();
}

}  // namespace

// An option that is not in the line leaves its field as it was, so a look may start as a copy of
// another one.
void Look::read(Words* line) {
    if (const auto v = line->numberOption("x")) x = *v;
    if (const auto v = line->numberOption("y")) y = *v;
    if (const auto v = line->listOption("scale", 1, 2)) {
        // With a single number front and back are the same, so scale=2 scales both axes.
        scaleX = v->front();
        scaleY = v->back();
    }
    if (const auto v = line->numberOption("rotate")) rotation = *v;
    if (const auto v = line->listOption("color", 4, 8)) std::copy(v->begin(), v->end(), color.begin());
    // Read after color=, so it wins over the fourth value there.
    if (const auto v = line->numberOption("alpha")) color[3] = *v;
    // 63 * 256 = 16128 still fits into 15 signed bits, the largest width that the four-bit field
    // in writeColorTransform can tell.
    for (size_t i = 0; i < 8; i++)
        if (std::abs(color[i]) > (i < 4 ? 63 : 255))
            line->fail("colour multipliers end at 63 and offsets at 255");
    if (const auto v = line->numberOption("ratio")) ratio = *v;
    if (ratio < 0 || ratio > 65535) line->fail("a ratio lies between 0 and 65535");
}

// t may lie beyond 1, as ease gives it for "back"; the result then runs past `to`. Only the ratio
// is clamped, since it is stored in 16 bits. Angles are mixed as plain numbers: halfway from 350
// to 10 is 180, not 0.
Look blend(const Look& from, const Look& to, double t) {
    const auto mix = [t](double a, double b) { return a + (b - a) * t; };
    Look look;
    look.x = mix(from.x, to.x);
    look.y = mix(from.y, to.y);
    look.scaleX = mix(from.scaleX, to.scaleX);
    look.scaleY = mix(from.scaleY, to.scaleY);
    look.rotation = mix(from.rotation, to.rotation);
    for (size_t i = 0; i < 8; i++) look.color[i] = mix(from.color[i], to.color[i]);
    look.ratio = std::clamp(mix(from.ratio, to.ratio), 0.0, 65535.0);
    return look;
}

int changes(const Look& a, const Look& b) {
    const bool moved =
        a.x != b.x || a.y != b.y || a.scaleX != b.scaleX || a.scaleY != b.scaleY || a.rotation != b.rotation;
    return (moved ? kMatrix : 0) | (a.color != b.color ? kColor : 0) | (a.ratio != b.ratio ? kRatio : 0);
}

void PlaceRecord::readOptions(Words* line) {
    if (const auto v = line->wholeOption("clip", 0, 65535)) {
        clipDepth = *v;
        flags |= kClipDepth;
    }
    if (const auto v = line->option("blend")) {
        const auto mode = std::ranges::find(kBlendModeNames, *v);
        // Names are tried first; any other word must be a whole number up to 255.
        blendMode = int(mode != std::end(kBlendModeNames) ? mode - std::begin(kBlendModeNames)
                                                          : line->toWhole(*v, "a blend mode", 0, 255));
        flags |= kBlend;
    }
    if (const auto v = line->wholeOption("cache", 0, 255)) {
        cache = *v;
        flags |= kCache;
    }
    int count = 0;
    // Collected apart, because the count goes before the filters and is known only after the last
    // one.
    Writer list;
    while (const auto filter = line->option("filter")) {
        writeFilter(*filter, *line, &list);
        count++;
    }
    if (count == 0) return;
    filters.u8(uint32_t(count));
    filters.append(list.bytes);
    flags |= kFilters;
}

void PlaceRecord::write(Writer* out) const {
    // Flags below 0x100 fit the single byte of Place2. Filters, blend and cache lie above: kMove |
    // kMatrix is 0x5 and stays short, with kBlend it is 0x205 and needs Place3.
    const bool isShort = flags < 0x100;
    Writer body;
    isShort ? body.u8(uint32_t(flags)) : body.u16(uint32_t(flags));
    body.u16(uint32_t(depth));
    // The fields carry no marks of their own, a reader finds them by flags and order. So the order
    // of these lines is part of the format.
    if (flags & kCharacter) body.u16(uint32_t(character));
    if (flags & kMatrix) {
        const double sine = std::sin(look.rotation * kRadians), cosine = std::cos(look.rotation * kRadians);
        // Scales first, then rotates: scales of 2 and 1 turned by 90 degrees give 0, 2, -1, 0.
        // Positions go from pixels to twentieths: 1.5 becomes 30.
        writeMatrix({look.scaleX * cosine, look.scaleX * sine, -look.scaleY * sine, look.scaleY * cosine,
                     look.x * 20, look.y * 20},
                    &body);
    }
    if (flags & kColor) writeColorTransform(look.color, &body);
    if (flags & kRatio) body.u16(uint32_t(std::lround(look.ratio)));
    if (flags & kName) body.text(name);
    if (flags & kClipDepth) body.u16(uint32_t(clipDepth));
    if (flags & kFilters) body.append(filters.bytes);
    if (flags & kBlend) body.u8(uint32_t(blendMode));
    if (flags & kCache) body.u8(uint32_t(cache));
    if (flags & kActions) body.append(actions);
    out->tag(isShort ? tag::Place2 : tag::Place3, body.bytes);
}

// Every curve leads from 0 to 1. At t = 0.5 "in" gives 0.125, "out" 0.875 and "both" 0.5; "back"
// peaks at about 1.1 near t = 0.58.
double ease(const std::string& name, double t, const Words& line) {
    const double rest = 1 - t;
    if (name == "none") return t;
    if (name == "in") return t * t * t;
    if (name == "out") return 1 - rest * rest * rest;
    if (name == "both") return t * t * (3 - 2 * t);
    if (name == "back") return 1 - rest * rest * (2.7 * rest - 1.7);  // runs past the end and returns
    line.fail("no easing is called '" + name + "'");
}

}  // namespace odc
