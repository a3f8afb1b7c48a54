/*
 * Opens a font from a file or from a function that supplies single tables, and answers queries
 * about its glyphs, layout features and ligature carets. open() finds the font's directory and
 * passes a table finder to loadTables(), which does the rest for both sources. Loading runs on
 * after an error and checks once at the end, so a font with any error is dropped. Glyphs of the
 * first 256 characters and selected lookups are cached in mutable members, which is why const
 * queries still must not run in parallel.
 */
#include "fonts/sfnt/sfnt_font.h"

namespace fonts {
namespace {

uint32_t findDirectory(FontDataStream file, uint32_t fontIndex) {
    // A file that is not a collection has its directory at 0, and `fontIndex` is ignored.
    if (file.readU32(0) != tag("ttcf")) return 0;
    if (fontIndex >= file.readU32(8)) file.fail(FontError::kMalformed);
    // In 32 bits, 4 * 0x40000000 would wrap to 0 and read the first font's offset.
    return file.readU32(12 + 4 * uint64_t(fontIndex));
}

// Directories need not be sorted.
FontTable findTable(FontDataStream file, FontDataStream directory, Tag name) {
    for (uint32_t i = 0, count = directory.readU16(4); i < count && !file.failed(); ++i) {
        const FontDataStream record = directory.from(12 + 16 * i);
        if (record.readU32(0) != name) continue;
        // The sum of two 32-bit numbers fits in 64 bits, so a huge offset cannot wrap past the
        // comparison.
        const uint64_t offset = record.readU32(8), length = record.readU32(12);
        if (offset + length > file.size()) file.fail(FontError::kNotAvailable);
        return file.readBytes(offset, length);
    }
    return {};
}

FontDataStream versionOne(FontError& error, FontBytes table) {
    const FontDataStream stream(table, error);
    if (stream.readU16(0) != 1) stream.fail(FontError::kMalformed);
    return stream;
}

}  // namespace

std::unique_ptr<SfntFont> SfntFont::open(FontError& error, FontBytes bytes, uint32_t fontIndex) {
    const FontDataStream file(bytes, error), directory = file.from(findDirectory(file, fontIndex));
    return loadTables(error, [&](Tag name) { return findTable(file, directory, name); });
}

std::unique_ptr<SfntFont> SfntFont::loadTables(FontError& error,
                                               const std::function<FontTable(Tag)>& loadTable) {
    // A missing table becomes empty bytes, so that the dereferences below stay valid until the
    // final check.
    const auto require = [&](Tag name) {
        const FontTable table = loadTable(name);
        if (!table) fail(error, FontError::kMalformed);
        return table.value_or(FontBytes());
    };
    auto font = std::make_unique<SfntFont>();
    Tables& tables = font->tables_;

    tables.head = require(tag("head"));
    const FontDataStream head = versionOne(error, *tables.head);
    font->unitsPerEm_ = int32_t(head.readU16(18));
    font->longLocations_ = head.readU16(50) != 0;
    // Default metrics are scaled by this number, and callers rely on it not being 0.
    if (font->unitsPerEm_ == 0) fail(error, FontError::kMalformed);

    tables.loca = loadTable(tag("loca"));
    if (tables.loca) {
        tables.glyf = require(tag("glyf"));
    } else {
        // Neither 'glyf' nor 'CFF ' is an error here: a font may consist of pictures in colour.
        tables.cff = loadTable(tag("CFF "));
    }
    tables.cmap = require(tag("cmap"));
    font->cmap_.open(error, *tables.cmap);

    tables.hhea = loadTable(tag("hhea"));
    if (tables.hhea) tables.hmtx = loadTable(tag("hmtx"));
    font->horizontalMetrics_ = openMetrics(error, tables.hhea, tables.hmtx);
    tables.vmtx = loadTable(tag("vmtx"));
    // 'vhea' is needed only for its count and is not kept in `tables`.
    if (tables.vmtx) font->verticalMetrics_ = openMetrics(error, loadTable(tag("vhea")), tables.vmtx);

    const std::pair<FontTable&, Tag> others[] = {
        {tables.gsub, tag("GSUB")}, {tables.gpos, tag("GPOS")}, {tables.gdef, tag("GDEF")},
        {tables.vorg, tag("VORG")}, {tables.kern, tag("kern")}, {tables.os2, tag("OS/2")},
        {tables.base, tag("BASE")}, {tables.post, tag("post")}, {tables.name, tag("name")}};
    for (const auto& [table, name] : others) table = loadTable(name);
    return failed(error) ? nullptr : std::move(font);
}

std::optional<SfntFont::MetricsTable> SfntFont::openMetrics(FontError& error, FontTable header,
                                                            FontTable metrics) {
    if (!header) return {};
    const uint32_t longCount = versionOne(error, *header).readU16(34);
    if (!metrics) return {};
    // The last pair may lack its side bearing: a count of 3 needs 12 bytes, yet 10 are accepted
    // and 9 are not.
    if (4 * longCount > metrics->size() + 2) fail(error, FontError::kOutsideData);
    return MetricsTable{*metrics, longCount};
}

Glyph SfntFont::glyphFor(FontError& error, char32_t code) const {
    if (code >= latin1Glyphs_.size()) return cmap_.glyphFor(error, code);
    uint16_t& known = latin1Glyphs_[code];
    // A missing character stays 0 and is looked up anew each time.
    if (!known) known = uint16_t(cmap_.glyphFor(error, code));
    return known;
}

bool SfntFont::hasScript(FontError& error, LayoutTable table, Tag script) const {
    return layoutTable(table) && findTagged(FontDataStream(*layoutTable(table), error).follow(4), 0, script);
}

const LookupSet& SfntFont::lookups(FontError& error, const FeatureQuery& query) const {
    for (const auto& known : knownLookups_) {
        if (known->query != query) continue;
        // The stored error is reported again, so a repeated query fails just as the first did.
        fail(error, known->error);
        return known->lookups;
    }
    // Each entry is allocated separately, so references handed out earlier survive the growth of
    // the vector.
    KnownLookups& fresh = *knownLookups_.emplace_back(std::make_unique<KnownLookups>());
    fresh.query = query;
    if (const FontTable& table = layoutTable(query.table))
        fresh.lookups = selectLookups({*table, fresh.error}, query, hasTrueTypeOutlines());
    fail(error, fresh.error);
    return fresh.lookups;
}

std::vector<int32_t> SfntFont::ligatureCaretPositions(FontError& error, Glyph glyph) const {
    const auto list = tables_.gdef ? FontDataStream(*tables_.gdef, error).linked(8) : std::nullopt;
    if (!list || list->readU16(2) == 0) return {};
    const auto index = coverageIndex(list->follow(0), glyph);
    if (!index) return {};
    const FontDataStream ligature = list->follow(4 + 2 * *index);
    std::vector<int32_t> carets;
    for (uint32_t i = 0; i < ligature.readU16(0); ++i) {
        const FontDataStream caret = ligature.follow(2 + 2 * i);
        // Formats 1 and 3 have the coordinate at byte 2. Format 2 names a point of the outline
        // there, which would be mistaken for a position.
        if (caret.readU16(0) != 1 && caret.readU16(0) != 3) caret.fail(FontError::kUnsupported);
        carets.push_back(caret.readS16(2));
    }
    // The caller gets all carets or none.
    if (failed(error)) carets.clear();
    return carets;
}

}  // namespace fonts
