// The measures of glyphs and of whole fonts, with what stands in for tables that a font lacks.
#include "fonts/fix11.h"
#include "fonts/sfnt/sfnt_font.h"

namespace fonts {
namespace {

// In 1/2048 em.
constexpr SfntFont::LineMetrics kDefaultLine = {1481, -558, 410};
constexpr SfntFont::Stroke kDefaultStrikeout = {537, 102};
constexpr int32_t kDefaultScriptWidth = 1229, kDefaultScriptHeight = 1331;
constexpr int32_t kDefaultSubscriptDrop = 154, kDefaultSuperscriptRise = 717;

SfntFont::Box readBox(FontDataStream box) {
    return {box.readS16(0), box.readS16(2), box.readS16(4), box.readS16(6)};
}

SfntFont::LineMetrics readLineMetrics(FontDataStream metrics) {
    return {metrics.readS16(0), metrics.readS16(2), metrics.readS16(4)};
}

// Whatever is wrong with 'BASE' only means that the baseline is computed.
std::optional<int32_t> baseValue(const FontTable& table, Tag baseline, Axis axis) {
    if (!table) return {};
    // A separate error keeps a bad offset in 'BASE' from failing the caller's whole measurement.
    FontError error = FontError::kNone;
    const auto lists = FontDataStream(*table, error).linked(axis == Axis::kVertical ? 6 : 4);
    const auto tags = lists ? lists->linked(0) : std::nullopt;
    if (!tags) return {};
    // Coordinates follow the order of the axis's tag list, so the tag's position is their index. A
    // missing tag leaves `index` at the count, which is tested below.
    uint32_t index = 0;
    while (index < tags->readU16(0) && tags->readU32(2 + 4 * index) != baseline) ++index;
    const auto script = findTagged(lists->follow(2), 0, kDefaultScript);
    const auto values = script ? script->linked(0) : std::nullopt;
    if (index == tags->readU16(0) || !values || index >= values->readU16(2)) return {};
    const auto coordinate = values->linked(4 + 2 * index);
    if (!coordinate || coordinate->readU16(0) - 1 > 2) return {};
    const int32_t value = coordinate->readS16(2);
    return failed(error) ? std::nullopt : std::optional(value);
}

std::optional<uint32_t> kernClass(FontDataStream classes, Glyph glyph) {
    // A glyph below the first wraps round to a huge index, so one comparison rejects both ends.
    // With first 36 and count 10, glyph 40 gives 4, while glyph 30 gives 4294967290.
    const uint32_t index = glyph - classes.readU16(0);
    if (index >= classes.readU16(2)) return {};
    return classes.readU16(4 + 2 * index);
}

int32_t kernInSubtable(FontDataStream subtable, uint32_t format, uint32_t data, Glyph left, Glyph right) {
    if (format == 0) {
        // Both glyphs are compared as one number: 5 and 9 make 0x00050009. The value follows those
        // 4 bytes.
        const auto pair = subtable.search(data + 8, subtable.readU16(data), 6, [&](uint64_t at) {
            return compareTo(left << 16 | right, subtable.readU32(at));
        });
        return pair ? subtable.readS16(*pair + 4) : 0;
    }
    if (format != 2) return 0;
    // The class values are byte offsets already, the left one from the start of the subtable, the
    // right one within the row: 30 and 4 read the value at byte 34. A glyph outside its class
    // table gets no kerning here.
    const auto row = kernClass(subtable.follow(data + 2), left),
               column = kernClass(subtable.follow(data + 4), right);
    return row && column ? subtable.readS16(*row + *column) : 0;
}

}  // namespace

// Some fonts have signs of negative width.
int32_t SfntFont::MetricsTable::advance(FontError& error, Glyph glyph) const {
    // Glyphs past the pairs share the last advance: with `longCount` 3, glyph 10 reads byte 8, as
    // glyph 2 does. The test for 0 keeps `longCount - 1` from wrapping.
    return longCount ? FontDataStream(bytes, error).readS16(4 * std::min(glyph, longCount - 1)) : 0;
}

int32_t SfntFont::MetricsTable::sideBearing(FontError& error, Glyph glyph) const {
    // Past the pairs, the offset is 4 * longCount + 2 * (glyph - longCount), shortened. With
    // `longCount` 3, glyph 5 reads byte 16.
    return FontDataStream(bytes, error).readS16(glyph < longCount ? 4 * glyph + 2 : 2 * (longCount + glyph));
}

int32_t SfntFont::horizontalAdvance(FontError& error, Glyph glyph) const {
    return horizontalMetrics_ ? horizontalMetrics_->advance(error, glyph) : 0;
}

int32_t SfntFont::verticalAdvance(FontError& error, Glyph glyph) const {
    return verticalMetrics_ ? verticalMetrics_->advance(error, glyph) : unitsPerEm_;
}

int32_t SfntFont::verticalOrigin(FontError& error, Glyph glyph) const {
    if (tables_.vorg) {
        const FontDataStream vorg(*tables_.vorg, error);
        if (vorg.readU16(0) != 1) vorg.fail(FontError::kMalformed);
        // Only glyphs that differ from the default at byte 4 need a record.
        const auto record = vorg.search(8, vorg.readU16(6), 4,
                                        [&](uint64_t at) { return compareTo(glyph, vorg.readU16(at)); });
        return vorg.readS16(record ? *record + 2 : 4);
    }
    // The side bearing is the gap between the origin and the top of the box, so yMax 800 and a
    // bearing of 80 put the origin at 880.
    if (verticalMetrics_ && hasTrueTypeOutlines())
        return glyphBox(error, glyph).yMax + verticalMetrics_->sideBearing(error, glyph);
    return baseline(error, Baseline::kIdeographicTop, Axis::kHorizontal);
}

SfntFont::Box SfntFont::glyphBox(FontError& error, Glyph glyph) const {
    if (!hasTrueTypeOutlines()) {
        fail(error, FontError::kInvalidArgument);
        return {};
    }
    const FontDataStream loca(*tables_.loca, error);
    const auto start = [&](uint64_t i) {
        // The short form stores half of each offset.
        return longLocations_ ? loca.readU32(4 * i) : 2 * loca.readU16(2 * i);
    };
    // Equal neighbours mean a glyph without an outline, such as a space. Its offset is where the
    // next glyph's data begins, so reading on would return a box that is not its own.
    if (start(glyph) == start(glyph + 1)) return {};
    return readBox(FontDataStream(*tables_.glyf, error).from(start(glyph)).from(2));
}

// The table has two forms, with headers of 16 and of 32 bits.
int32_t SfntFont::kernValue(FontError& error, Glyph left, Glyph right) const {
    constexpr uint32_t kWideVersion = 0x10000, kMaxSubtables = 256;
    constexpr uint32_t kHorizontal = 1, kMinimum = 2, kCrossStream = 4, kWideVerticalOrCrossStream = 0xC000;
    if (!tables_.kern) return 0;
    const FontDataStream kern(*tables_.kern, error);
    // The narrow header is a 16-bit version, 0, and a 16-bit count, so read as 32 bits it is the
    // count itself: 0x00000002 means two subtables. The wide header has its count at byte 4.
    const uint32_t version = kern.readU32(0);
    const bool wide = version == kWideVersion;
    if (version > kWideVersion) kern.fail(FontError::kMalformed);
    FontDataStream subtable = kern.from(wide ? 8 : 4);
    int32_t sum = 0;
    // A subtable of length 0 would be visited again and again; the limit ends that even if the
    // count is huge.
    for (uint32_t n = std::min(wide ? kern.readU32(4) : version, kMaxSubtables); n > 0 && !kern.failed();
         --n) {
        const uint32_t coverage = subtable.readU16(4);
        // The coverage is at byte 4 in both forms, but the wide one has the format in the low byte
        // and the narrow one in the high byte. The wide form's field at byte 6 selects variation
        // data, which is left out.
        if (wide && !(coverage & kWideVerticalOrCrossStream) && subtable.readU16(6) == 0)
            sum += kernInSubtable(subtable, coverage & 0xFF, 8, left, right);
        // Minimum values are limits and not distances, so they must not enter the sum: coverage
        // 0x0001 counts, 0x0003 does not.
        if (!wide && (coverage & (kHorizontal | kMinimum | kCrossStream)) == kHorizontal)
            sum += kernInSubtable(subtable, coverage >> 8, 6, left, right);
        subtable = subtable.from(wide ? subtable.readU32(0) : subtable.readU16(2));
    }
    return sum;
}

SfntFont::Box SfntFont::fontBoundingBox(FontError& error) const {
    return readBox(FontDataStream(*tables_.head, error).from(36));
}

SfntFont::LineMetrics SfntFont::lineMetrics(FontError& error) const {
    // The first edition of 'OS/2' ends where these fields begin.
    constexpr size_t kTypographicMetrics = 68;
    if (tables_.os2 && tables_.os2->size() > kTypographicMetrics) {
        const LineMetrics metrics =
            readLineMetrics(FontDataStream(*tables_.os2, error).from(kTypographicMetrics));
        // Fields left at 0 fail this test, and 'hhea' is asked instead.
        if (metrics.ascent > metrics.descent) return metrics;
    }
    if (tables_.hhea) return readLineMetrics(FontDataStream(*tables_.hhea, error).from(4));
    return {fix11Mul(unitsPerEm_, kDefaultLine.ascent), fix11Mul(unitsPerEm_, kDefaultLine.descent),
            fix11Mul(unitsPerEm_, kDefaultLine.lineGap)};
}

SfntFont::ScriptMetrics SfntFont::scriptMetrics(FontError& error, uint32_t os2Offset,
                                                int32_t defaultRise) const {
    if (!tables_.os2) {
        return {fix11Mul(unitsPerEm_, kDefaultScriptWidth), fix11Mul(unitsPerEm_, kDefaultScriptHeight), 0,
                fix11Mul(unitsPerEm_, defaultRise)};
    }
    const FontDataStream fields = FontDataStream(*tables_.os2, error).from(os2Offset);
    return {fields.readS16(0), fields.readS16(2), fields.readS16(4), fields.readS16(6)};
}

SfntFont::ScriptMetrics SfntFont::subscriptMetrics(FontError& error) const {
    // This offset counts downward from the baseline, unlike the superscript's, so the default is
    // positive too.
    return scriptMetrics(error, 10, kDefaultSubscriptDrop);
}

SfntFont::ScriptMetrics SfntFont::superscriptMetrics(FontError& error) const {
    return scriptMetrics(error, 18, kDefaultSuperscriptRise);
}

SfntFont::Stroke SfntFont::strikeoutMetrics(FontError& error) const {
    if (!tables_.os2)
        return {fix11Mul(unitsPerEm_, kDefaultStrikeout.position),
                fix11Mul(unitsPerEm_, kDefaultStrikeout.thickness)};
    const FontDataStream os2(*tables_.os2, error);
    // 'OS/2' stores the thickness before the position.
    return {os2.readS16(28), os2.readS16(26)};
}

std::optional<SfntFont::Stroke> SfntFont::underlineMetrics(FontError& error) const {
    if (!tables_.post) return {};
    const FontDataStream post(*tables_.post, error);
    return Stroke{post.readS16(8), post.readS16(10)};
}

// Kinds without an entry in 'BASE' are derived from others. The recursion ends because ascent and
// descent ask only for the roman baseline, which asks for no other kind.
int32_t SfntFont::baseline(FontError& error, Baseline kind, Axis axis) const {
    using enum Baseline;
    const auto other = [&](Baseline which) { return baseline(error, which, axis); };
    switch (kind) {
        case kIdeographicTop:
            if (const auto top = baseValue(tables_.base, tag("idtp"), axis)) return *top;
            // The ideographic box is one em high: a bottom of -120 in an em of 1000 gives a top of
            // 880.
            if (const auto bottom = baseValue(tables_.base, tag("ideo"), axis)) return *bottom + unitsPerEm_;
            return other(kAscent);
        case kIdeographicCenter:
            return (other(kIdeographicTop) + other(kIdeographicBottom)) / 2;
        case kIdeographicBottom:
            if (const auto bottom = baseValue(tables_.base, tag("ideo"), axis)) return *bottom;
            return other(kDescent);
        case kRoman:
            if (const auto roman = baseValue(tables_.base, tag("romn"), axis)) return *roman;
            // On the vertical axis this puts the descent at 0: with ascent 800 and descent -200,
            // roman is 200 and the ascent comes to 1000.
            return axis == Axis::kVertical ? -lineMetrics(error).descent : 0;
        case kAscent:
            return other(kRoman) + lineMetrics(error).ascent;
        case kDescent:
            return other(kRoman) + lineMetrics(error).descent;
    }
    return 0;
}

}  // namespace fonts
