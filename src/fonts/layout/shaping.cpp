#include "fonts/layout/shaping.h"

#include "fonts/layout/rules.h"
#include "fonts/layout/script_engine.h"
#include "fonts/system_fonts.h"
#include "foundation/patience.h"

namespace fonts::Shaping {
namespace {

// A space that a font lacks is as wide as its `model` there, or else 1 / `perEm` of the em (0: nothing).
struct SpecialSpace {
    char32_t code;
    int32_t perEm;
    char32_t model = 0;
};

constexpr SpecialSpace kSpaceWidths[] = {{0x00A0, 1, ' '}, {0x2000, 2},      {0x2001, 1}, {0x2002, 2},
                                         {0x2003, 1},      {0x2004, 3},      {0x2005, 4}, {0x2006, 6},
                                         {0x2007, 1, '0'}, {0x2008, 1, '.'}, {0x2009, 8}, {0x200A, 24},
                                         {0x200B, 0},      {0x202F, 8},      {0x205F, 5}, {0x3000, 1}};

const ScriptEngine& engineFor(Script script) {
    using enum Script;
    // clang-format off
    switch (script) {
        case kArabic: case kSyriac: return kArabicEngine;
        case kBengali: case kDevanagari: case kGujarati: case kGurmukhi: case kKannada: case kMalayalam:
        case kOriya: case kSinhala: case kTamil: case kTelugu: return kIndicEngine;
        case kKhmer: return kKhmerEngine;
        case kLao: case kThai: return kThaiEngine;
        case kMyanmar: return kMyanmarEngine;
        case kTibetan: case kLycian: return kTibetanEngine;
        default: return kDefaultEngine;
    }
    // clang-format on
}

void setCell(GlyphRecord& record, int32_t before, int32_t after) {
    record.xPlacement = record.cellBefore = before;
    record.cellAfter = after;
    record.xAdvance = before + after;
    record.yPlacement = record.yAdvance = 0;
}

void setGlyph(GlyphRecord& record, const SfntFont& font, Glyph glyph) {
    record.kind = RecordKind::kGlyph;
    record.font = &font;
    record.code = glyph;
}

bool makeUpSpace(FontError& error, GlyphRecord& record, const SfntFont& font) {
    const auto space = std::ranges::find(kSpaceWidths, char32_t(record.code), &SpecialSpace::code);
    const Glyph blank = space == std::end(kSpaceWidths) ? 0 : font.glyphFor(error, ' ');
    if (!blank) return false;
    int32_t width = space->perEm ? fix11MulDiv(record.fontSize, 1, space->perEm) : 0;
    if (const Glyph model = space->model ? font.glyphFor(error, space->model) : 0)
        width = fix11MulDiv(font.horizontalAdvance(error, model), record.fontSize, font.unitsPerEm());
    setGlyph(record, font, blank);
    record.kind = RecordKind::kSpace;
    setCell(record, 0, width);
    return true;
}

// A hyphen that breaks no line looks like any other, which more fonts have.
Glyph glyphFor(FontError& error, const SfntFont& font, char32_t code) {
    constexpr char32_t kNoBreakHyphen = 0x2011, kHyphen = 0x2010;
    Glyph glyph = font.glyphFor(error, code);
    if (code != kNoBreakHyphen) return glyph;
    if (!glyph) glyph = font.glyphFor(error, kHyphen);
    return glyph ? glyph : font.glyphFor(error, '-');
}

// Whether a letter with its accents is better shown by the font's one glyph for them: not every font knows
// where its accents go. The other scripts' engines want each sign for itself.
bool prefersComposites(Script script) {
    return script == Script::kArabic || (&engineFor(script) == &kDefaultEngine && script != Script::kHebrew);
}

// Changes nothing unless the font can show the whole atom.
bool mapCluster(GlyphRun& run, int start, int end, const SfntFont& font) {
    if (end - start == 1) {
        const Glyph glyph = glyphFor(run.error, font, run[start].code);
        if (glyph) setGlyph(run[start], font, glyph);
        return glyph || makeUpSpace(run.error, run[start], font);
    }
    // None where the glyph before stands for the character, too.
    std::vector<std::optional<Glyph>> glyphs;
    std::u32string codes;
    for (int i = start; i < end; ++i) {
        const char32_t code = run[i].code;
        codes += code;
        if (i > start && Unicode::isVariationSelector(code)) {
            if (const Glyph variant = font.variationGlyph(run.error, run[i - 1].code, code))
                glyphs.back() = variant;
            glyphs.push_back({});
            continue;
        }
        const Glyph glyph = glyphFor(run.error, font, code);
        const bool vanishes = !glyph && i > start && Unicode::isDefaultIgnorable(code);
        glyphs.push_back(vanishes ? std::nullopt : std::optional(glyph));
    }
    const auto lacksPart = [&] { return std::ranges::count(glyphs, std::optional<Glyph>(0)) > 0; };
    if (prefersComposites(run[start].script) || lacksPart()) {
        size_t length = codes.size();
        Glyph whole = 0;
        for (; length > 1 && !whole; --length)
            if (const auto composite = Unicode::compose({codes.data(), length}))
                whole = font.glyphFor(run.error, *composite);
        if (whole) {
            glyphs[0] = whole;
            std::fill_n(glyphs.begin() + 1, length, std::nullopt);
        }
    }
    if (lacksPart()) return false;
    for (int i = end - 1; i >= start; --i) {
        if (const auto glyph = glyphs[size_t(i - start)]) {
            setGlyph(run[i], font, *glyph);
        } else {
            run.mergeRecords(i - 1, i + 1, 0);
        }
    }
    return true;
}

// Letters that join look right only if all of a word are of one font.
void giveWordsOneFont(GlyphRun& run, int start, int end, const FallbackFontTable& fallbackFonts) {
    for (int next; start < end; start = next) {
        const SfntFont& own = *run[start].font;
        for (next = start + 1; next < end && !run.boundary(next).word && run[next].font == &own;) ++next;
        const auto hasAll = [&](const SfntFont& font) {
            for (int i = start; i < next; ++i)
                if (!glyphFor(run.error, font, run[i].code)) return false;
            return true;
        };
        if (hasAll(own)) continue;
        const SfntFont* font =
            fallbackFonts.find(run[start].code, run[start].script, *run[start].locale, own.style, hasAll);
        for (int i = start; font && i < next; ++i) run[i].font = font;
    }
}

// Emoji, and other signs with the selector that asks for colour.
bool isColoured(const GlyphRun& run, int start, int end) {
    bool coloured = false;
    for (int i = start; i < end; ++i) {
        if (run[i].code == kTextSelector) return false;
        coloured |= run[i].code == kEmojiSelector || Unicode::isEmoji(run[i].code);
    }
    return coloured;
}

// Whether a font could be found that shows the whole atom; its records then have that. The author of a movie
// has chosen the signs of its own fonts, while many of the installed ones have emoji only as drawings in
// black.
bool showAtom(GlyphRun& run, int start, int end, const FallbackFontTable* fallbackFonts) {
    const SfntFont& own = *run[start].font;
    const auto shows = [&](const SfntFont& font) { return mapCluster(run, start, end, font); };
    if (!fallbackFonts) return shows(own);
    const bool coloured = isColoured(run, start, end);
    if (coloured && own.isSystemFont() && fallbackFonts->findEmoji(shows)) return true;
    if (shows(own) || (coloured && fallbackFonts->findEmoji(shows))) return true;
    const GlyphRecord& first = run[start];
    return fallbackFonts->find(first.code, first.script, *first.locale, own.style, shows);
}

void mapAtoms(GlyphRun& run, int start, const MovingEnd& end, const FallbackFontTable* fallbackFonts) {
    for (int i = start; i < end;) {
        patience::keep();
        const MovingEnd atomEnd(run, run.nextAtom(i, end));
        if (!showAtom(run, i, atomEnd, fallbackFonts)) {
            const SfntFont& own = *run[i].font;
            for (int k = i; k < atomEnd; ++k) setGlyph(run[k], own, own.glyphFor(run.error, run[k].code));
        }
        i = atomEnd;
    }
}

// Moves the vertical advance of a glyph of a chain into its placement. `height` is where the pen has come to,
// walking the line from left to right or the other way.
void foldLink(GlyphRecord& record, int32_t& height, bool rightward) {
    if (!rightward) height -= record.yAdvance;
    record.yPlacement += height;
    if (rightward) height += record.yAdvance;
    record.yAdvance = 0;
}

// Attached glyphs climb and fall with their advances; each chain is hung on its glyph that stays on the
// baseline.
void foldCursiveChains(GlyphRun& run, int start, int end) {
    for (int i = start; i < end; ++i) {
        GlyphRecord& anchor = run[i];
        if (!anchor.noVerticalPosition) continue;
        const bool leftToRight = !anchor.isRightToLeft();
        const int32_t left = -anchor.yPlacement, right = anchor.yAdvance - anchor.yPlacement;
        anchor.yPlacement = anchor.yAdvance = 0;
        int32_t height = leftToRight ? left : right;
        for (int k = i; k > start && run.boundary(k).cursiveLink; --k)
            foldLink(run[k - 1], height, !leftToRight);
        height = leftToRight ? right : left;
        while (i + 1 < end && run.boundary(i + 1).cursiveLink) foldLink(run[++i], height, leftToRight);
    }
}

void scale(GlyphRecord& record) {
    if (record.kind == RecordKind::kSpace) return;
    for (int32_t* length : {&record.xAdvance, &record.yAdvance, &record.xPlacement, &record.yPlacement,
                            &record.cellBefore, &record.cellAfter})
        if (*length) *length = fix11MulDiv(*length, record.fontSize, record.font->unitsPerEm());
}

int shapeText(GlyphRun& run, int start, int rangeEnd, const FallbackFontTable* fallbackFonts) {
    using R = GlyphRecord;
    const ScriptEngine& engine = engineFor(run[start].script);
    const MovingEnd end(run, engine.analyse(run, start, rangeEnd));
    if (&engine == &kArabicEngine && fallbackFonts) giveWordsOneFont(run, start, end, *fallbackFonts);
    mapAtoms(run, start, end, fallbackFonts);
    for (int i = start; i < end;) {
        const int alikeEnd = run.endOfSame(i, end, &R::locale, &R::fontSize, &R::font, &R::rotation,
                                           &R::baselineShift, &R::alignmentBaseline);
        const int shapedEnd = engine.shape(run, i, alikeEnd);
        foldCursiveChains(run, i, shapedEnd);
        for (; i < shapedEnd; ++i) scale(run[i]);
    }
    return end;
}

void measureGroup(GlyphRecord& record) {
    const BaselineTable& extent = record.extras->groupBaselines;
    switch (record.rotation) {
        case Rotation::kQuarter:
            return setCell(record, extent.top, -extent.bottom);
        case Rotation::kThreeQuarters:
            return setCell(record, -extent.bottom, extent.top);
        case Rotation::kHalf:
            return setCell(record, groupWidth(*record.group()), 0);
        default:
            return setCell(record, 0, groupWidth(*record.group()));
    }
}

}  // namespace

void shapeRun(GlyphRun& run, const FallbackFontTable* fallbackFonts) {
    using R = GlyphRecord;
    for (int i = 0; i < run.count();) {
        GlyphRecord& record = run[i];
        if (record.isCharacter()) {
            i = shapeText(run, i, run.endOfSame(i, run.count(), &R::kind, &R::script, &R::embeddingLevel),
                          fallbackFonts);
            continue;
        }
        if (GlyphRun* group = record.group()) {
            shapeRun(*group, fallbackFonts);
            fail(run.error, group->error);
            measureGroup(record);
        } else if (record.kind == RecordKind::kGraphic) {
            const InlineBox box = record.extras->box.rotated(record.rotation);
            setCell(record, -box.left, box.right);
        }
        ++i;
    }
}

int32_t groupWidth(const GlyphRun& run) {
    int64_t width = 0;
    for (int i = 0; i < run.count(); ++i)
        if (run[i].eastAsianClass != kLineEndClass)
            width += run[i].spaceBefore + run[i].xAdvance + run[i].spaceAfter;
    return saturate(width);
}

}  // namespace fonts::Shaping
