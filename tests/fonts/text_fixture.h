/*
 * Takes text through the steps of layout for the tests: characters() makes a run with a font,
 * shaped() analyses and shapes it, and finish() orders one line and builds its atoms.
 * layOutParagraph() joins these with the line breaker and a hyphenator that knows only soft
 * hyphens. Font files and opened fonts are cached by path for the whole test program, so runs may
 * point to them freely.
 */
#pragma once

#include <fstream>
#include <iterator>
#include <map>
#include <stdexcept>

#include "fonts/layout/line_breaker.h"
#include "fonts/layout/line_finisher.h"
#include "fonts/layout/shaping.h"
#include "fonts/layout/text_analysis.h"

// Fonts of Debian packages (tools/packages), and the steps that the text engine takes with a paragraph.
namespace fonts::test {

constexpr const char* kSans = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";
constexpr const char* kMono = "/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf";
constexpr const char* kHindi = "/usr/share/fonts/truetype/lohit-devanagari/Lohit-Devanagari.ttf";
constexpr const char* kTelugu = "/usr/share/fonts/truetype/lohit-telugu/Lohit-Telugu.ttf";
constexpr const char* kKannada = "/usr/share/fonts/truetype/lohit-kannada/Lohit-Kannada.ttf";
constexpr const char* kOdia = "/usr/share/fonts/truetype/lohit-oriya/Lohit-Odia.ttf";
constexpr const char* kSinhala = "/usr/share/fonts/truetype/sinhala/lklug.ttf";
constexpr const char* kThai = "/usr/share/fonts/truetype/tlwg/Garuda.ttf";
constexpr const char* kJapanese = "/usr/share/fonts/opentype/ipafont-gothic/ipag.ttf";
constexpr const char* kCantarell = "/usr/share/fonts/opentype/cantarell/Cantarell-Regular.otf";

// Later calls return the same vector. Entries of a map stay in place when others are added, so the
// reference remains valid. A missing file throws and leaves an empty entry, so the next call tries
// again.
inline const std::vector<uint8_t>& fileBytes(const std::string& path) {
    static std::map<std::string, std::vector<uint8_t>> files;
    std::vector<uint8_t>& bytes = files[path];
    if (bytes.empty()) {
        // Opened at its end, so that tellg() gives the size before the bytes are read from the
        // start.
        std::ifstream file(path, std::ios::binary | std::ios::ate);
        if (!file) throw std::runtime_error("not installed: " + path);
        bytes.resize(file.tellg());
        file.seekg(0).read(reinterpret_cast<char*>(bytes.data()), bytes.size());
    }
    return bytes;
}

// The map owns each font, and a run keeps only its address, so the font must outlive the run. It
// is opened on the cached bytes, which stay alive as well.
inline const SfntFont& font(const std::string& path) {
    static std::map<std::string, std::unique_ptr<SfntFont>> fonts;
    FontError error = FontError::kNone;
    if (!fonts[path]) fonts[path] = SfntFont::open(error, fileBytes(path));
    return *fonts[path];
}

// At a size that makes a layout unit of a design unit.
inline GlyphRun characters(std::u16string_view text, const SfntFont& font, uint32_t textIndex = 0) {
    GlyphRun run;
    run.appendText(text, textIndex);
    for (int i = 0; i < run.count(); ++i) {
        run[i].font = &font;
        run[i].fontSize = font.unitsPerEm();
    }
    return run;
}

// Works on its own copy: pass a run by value to keep the original, or move it in. The line breaker
// prepares the run before shaping, as shaping may drop entries and put glyphs in place of
// characters. The default rules are a temporary that ends with the calling expression.
inline GlyphRun shaped(GlyphRun run, const JustificationRules& rules = SpaceRules(Locale::root()),
                       uint8_t level = 0) {
    TextAnalysis::analyse(run, level);
    LineBreaker::prepare(run, rules);
    Shaping::shapeRun(run, nullptr);
    return run;
}

// Changes the run in place, but only from start to the end of the line. The part from
// trailingStart on is passed separately to the ordering step, and the atoms are built last, from
// the ordered glyphs.
inline AtomTable finish(GlyphRun& run, int start, const BrokenLine& line, uint8_t level = 0) {
    LineFinisher::baselineOffsets(run, start, line.end, {});
    LineFinisher::orderLine(run, start, line.trailingStart, line.end, level);
    return AtomTable::build(run, start, line.end);
}

// Holds a view of the text and a reference to the font, so both must outlive it.
class SoftHyphens : public Hyphenator {
  public:
    SoftHyphens(std::u16string_view text, const SfntFont& font) : text_(text), font_(font) {}

    // Gives indices into the whole text, in rising order, not relative to start.
    std::vector<uint32_t> candidates(uint32_t start, uint32_t end) override {
        std::vector<uint32_t> found;
        for (uint32_t i = start; i < end; ++i)
            if (text_[i] == kSoftHyphen) found.push_back(i);
        return found;
    }

    // Replaces one unit by another, so the piece keeps its length and its indices still fit the
    // paragraph. With start 10 and candidate 14, unit 4 of the piece becomes the hyphen. The
    // candidate must lie within start and end. Other soft hyphens in the piece give no glyph.
    GlyphRun hyphenated(uint32_t start, uint32_t end, uint32_t candidate) override {
        std::u16string piece(text_.substr(start, end - start));
        piece[candidate - start] = '-';
        return shaped(characters(piece, font_, start));
    }

  private:
    std::u16string_view text_;
    const SfntFont& font_;
};

// All the way from text to atoms; gives the atoms of each line.
inline std::vector<AtomTable> layOutParagraph(std::u16string_view text, const SfntFont& font,
                                              const JustificationRules& rules, int32_t width, uint8_t level) {
    GlyphRun run = shaped(characters(text, font), rules, level);
    SoftHyphens hyphens(text, font);
    LineRequest request{.width = width, .baseLevel = level, .allowOverflow = true, .hyphenator = &hyphens};
    std::vector<AtomTable> lines;
    // Each line begins where the last one ended, so no text is skipped or set twice. The loop ends
    // when the breaker has no line left to give.
    while (const auto line = LineBreaker::breakLine(run, rules, request)) {
        lines.push_back(finish(run, request.start, *line, level));
        request.start = line->end;
    }
    return lines;
}

}  // namespace fonts::test
