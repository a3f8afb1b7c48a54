/*
 * Finds installed fonts by name, lays out text with Pango and hands cairo the same fonts for
 * drawing. findFont turns a name into a FontId, an index into the list that FontMap keeps.
 * layoutText gives glyphs with their positions, each with the id of the font that really supplied
 * it, and scaledFont makes such an id drawable at a size. They share one FontMap, which has no
 * lock and reuses a single layout, so calls must not overlap, and a line from FontMap::layOut is
 * good only until the next call of it.
 */
#include "platform/host/font.h"

#include <cairo-ft.h>
#include <fontconfig/fontconfig.h>
#include <ft2build.h>
#include <pango/pangocairo.h>
#include <pango/pangofc-font.h>
#include <pango/pangofc-fontmap.h>
#include <unicode/ubrk.h>
#include <cassert>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <numeric>
#include <span>
#include <unordered_map>
#include <utility>

#include "foundation/patience.h"
#include "memory/script_thread.h"
#include "platform/host/font_file.h"
#include "platform/linux/scaled_font.h"
#include FT_FREETYPE_H
#include FT_ADVANCES_H
#include FT_TRUETYPE_TABLES_H

namespace host {
namespace {

// Larger text is laid out at this size: nobody can read it, and Pango counts in 1/1024 pixels of 32 bits.
constexpr int kMaxSize = 8192;

// For loads that only settle which file is used; their result is not drawn at this size.
constexpr int kAnySize = 12;

constexpr char kNoBreakBlank[] = "\u00A0";
constexpr char32_t kNoBreakHyphen = 0x2011;

// The second byte is read only after the first has matched, so a blank check at the end of a text
// stops at its closing zero.
bool isBlank(const char* text) {
    return *text == ' ' || (text[0] == kNoBreakBlank[0] && text[1] == kNoBreakBlank[1]);
}

using Families = std::array<const char*, 4>;

// A name that movies use for a font this system lacks: the first installed family of `families`, or else the
// best match for `generic` in `language` if it has that language's characters.
struct StandIn {
    const char* name;
    // Tried in order. Unused places are null and are skipped.
    Families families;
    const char *generic = nullptr, *language = nullptr;
};

constexpr Families kSans = {"Liberation Sans", "Nimbus Sans", "DejaVu Sans"};
constexpr Families kNarrowSans = {"Liberation Sans Narrow", "Nimbus Sans Narrow", "Liberation Sans",
                                  "DejaVu Sans"};
constexpr Families kWideSans = {"DejaVu Sans", "Liberation Sans", "Nimbus Sans"};
constexpr Families kSerif = {"Liberation Serif", "Nimbus Roman", "DejaVu Serif"};
constexpr Families kMono = {"Liberation Mono", "Nimbus Mono PS", "DejaVu Sans Mono"};
constexpr Families kSansMono = {"DejaVu Sans Mono", "Liberation Mono", "Nimbus Mono PS"};

constexpr StandIn kStandIns[] = {
    {"Helvetica", kSans},
    {"Helvetica Neue", kSans},
    {"Geneva", kSans},
    {"Lucida Grande", kSans},
    {"Arial", kSans},
    {"Arial Narrow", kNarrowSans},
    {"Arial Unicode MS", kSans},
    {"Tahoma", kSans},
    {"Trebuchet MS", kSans},
    {"Comic Sans MS", kSans},
    {"Impact", kSans},
    {"Calibri", kSans},
    {"Segoe UI", kSans},
    {"MS Sans Serif", kSans},
    {"Century Gothic", kSans},
    {"Futura", kSans},
    {"Gill Sans", kSans},
    {"Myriad Pro", kSans},
    {"Verdana", kWideSans},
    {"Arial Black", kWideSans},
    {"Lucida Sans", kWideSans},
    {"Lucida Sans Unicode", kWideSans},
    {"Times", kSerif},
    {"Times Roman", kSerif},
    {"Times New Roman", kSerif},
    {"Georgia", kSerif},
    {"Courier", kMono},
    {"Courier New", kMono},
    {"Monaco", kSansMono},
    {"Lucida Console", kSansMono},
    {"Andale Mono", kSansMono},
    {"Consolas", kSansMono},
    {"Osaka", {}, "sans", "ja"},
    {"Osaka−等幅", {}, "monospace", "ja"},
    {"ヒラギノ明朝 Pro W3", {}, "serif", "ja"},
    {"Seoul", {}, "sans", "ko"},
    {"AppleGothic", {}, "sans", "ko"},
    {"Beijing", {}, "sans", "zh-cn"},
    {"儷黑 Pro", {}, "sans", "zh-cn"},
    {"华文黑体", {}, "sans", "zh-cn"},
    {"Taipei", {}, "sans", "zh-tw"},
    {"Hei", {}, "sans", "zh-tw"},
    {"Euphemia UCAS", {}, "sans", "iu"},
    {"Plantagenet Cherokee", {}, "sans", "chr"},
};

// One font file as it is drawn: `request` (without a size) makes Pango load it again, slanted or thickened
// where the style has no file of its own. Several files may share a family and a style, so FontMap::ask tells
// Pango which one is meant.
struct Font {
    // Owned by the entry and never freed, since entries are not removed.
    PangoFontDescription* request;
    std::string file;
    int index;
    float ascent = 0, descent = 0;  // both 0 until asked for
    FcPattern* wanted = nullptr;    // what fontconfig was asked for; null until Pango has loaded it
    FcFontSet* faces = nullptr;     // of its file; null until it is scaled
};

// The string belongs to the pattern and lives no longer than it. Null when there is no value
// number `n`, which is how callers find the end of a list of names.
const char* text(FcPattern* pattern, const char* object, int n = 0) {
    FcChar8* value = nullptr;
    return FcPatternGetString(pattern, object, n, &value) == FcResultMatch ? reinterpret_cast<char*>(value)
                                                                           : nullptr;
}

int number(FcPattern* pattern, const char* object, int otherwise) {
    int value;
    return FcPatternGetInteger(pattern, object, 0, &value) == FcResultMatch ? value : otherwise;
}

bool sameName(const char* a, const char* b) {
    return FcStrCmpIgnoreCase(reinterpret_cast<const FcChar8*>(a), reinterpret_cast<const FcChar8*>(b)) == 0;
}

bool hasName(FcPattern* pattern, const char* object, const char* name) {
    const char* value;
    for (int n = 0; (value = text(pattern, object, n)); ++n)
        if (sameName(value, name)) return true;
    return false;
}

// How far a font is from the plain member of its family.
int distanceFromRegular(FcPattern* pattern) {
    // A missing value counts as plain. On fontconfig's scales a bold italic of normal width is
    // |200 - 80| + |100 - 100| + 100 = 220 away, a regular upright one 0.
    return std::abs(number(pattern, FC_WEIGHT, FC_WEIGHT_REGULAR) - FC_WEIGHT_REGULAR) +
           std::abs(number(pattern, FC_WIDTH, FC_WIDTH_NORMAL) - FC_WIDTH_NORMAL) +
           number(pattern, FC_SLANT, 0);
}

// Owns the Pango and cairo objects and all known fonts. `fonts_` only grows, so an id stays valid
// as long as the map, but a pointer from get() does not outlive the next add() that appends a
// font.
class FontMap {
  public:
    FontMap() {
        // At 72 dots per inch a point is a pixel. scale() relies on this when it gives FC_SIZE and
        // FC_PIXEL_SIZE the same value.
        pango_cairo_font_map_set_resolution(PANGO_CAIRO_FONT_MAP(map_), 72);
        pango_fc_font_map_set_default_substitute(PANGO_FC_FONT_MAP(map_), &FontMap::nameFile, this, nullptr);
        cairo_font_options_set_hint_metrics(options_, CAIRO_HINT_METRICS_ON);
        cairo_font_options_set_hint_style(options_, CAIRO_HINT_STYLE_SLIGHT);
        cairo_font_options_set_antialias(options_, CAIRO_ANTIALIAS_GRAY);
        pango_cairo_context_set_font_options(context_, options_);
        layout_ = pango_layout_new(context_);
        pango_layout_set_single_paragraph_mode(layout_, TRUE);
        pango_layout_set_auto_dir(layout_, FALSE);
        installed_ = listFonts(canBeSet);
    }

    Font* get(FontId id) { return id < fonts_.size() ? &fonts_[id] : nullptr; }
    FcFontSet* installed() const { return installed_; }

    FontId add(FcPattern* pattern) {
        // FALSE leaves out the size, as one entry serves all sizes.
        PangoFontDescription* request = pango_fc_font_description_from_pattern(pattern, FALSE);
        return add(request, pattern);
    }

    // The font of a piece of laid out text. `style` is what the piece was asked to look like.
    FontId add(PangoFont* font, int style) {
        // Pango hands out the same font object again for the same request, so most pieces of text
        // are settled here, without building a description and comparing it with each known font.
        auto known = byFont_.find(font);
        if (known != byFont_.end() && known->second.style == style) return known->second.id;
        if (byFont_.size() >= 512) {
            // Clearing the map invalidates `known`, which therefore has to be set again before it
            // is compared below.
            forgetFonts();
            known = byFont_.end();
        }
        FcPattern* pattern = pango_fc_font_get_pattern(PANGO_FC_FONT(font));
        PangoFontDescription* request = pango_fc_font_description_from_pattern(pattern, FALSE);
        // The file that was found may be a plain one that Pango slants or thickens. With the style
        // in the request, loading it again gives the same look.
        applyStyle(request, style);
        const FontId id = add(request, pattern);
        // The map holds one reference for each key, so no other font can appear at that address
        // while the entry stands. If only the style differs, the key has its reference already.
        if (known == byFont_.end()) g_object_ref(font);
        byFont_[font] = {id, style};
        return id;
    }

    // Blanks are as wide as the font has them. Pango gives them to the font that stands in for the letters
    // before them, and back as soon as others follow.
    PangoLayoutLine* layOut(FontId id, int size, int style, const std::string& text) {
        // A text of one byte is left alone. This also ends the recursion, as widthOfBlank() lays
        // out " " with this very method.
        const bool hasBlanks =
            text.size() > 1 && (text.find(' ') != text.npos || text.find(kNoBreakBlank) != text.npos);
        // Must come before the layout is filled: widthOfBlank() uses the same layout and would
        // replace the text.
        const int blank = hasBlanks ? widthOfBlank(id, size, style) : 0;
        PangoFontDescription* request = ask(id, size, style);
        pango_layout_set_font_description(layout_, request);
        pango_font_description_free(request);
        pango_layout_set_text(layout_, text.data(), int(text.size()));
        PangoAttrList* features = featuresFor(text);
        pango_layout_set_attributes(layout_, features);
        pango_attr_list_unref(features);
        // The line belongs to the layout. It is not fetched with the read-only call, because the
        // widths of its glyphs are changed below.
        PangoLayoutLine* const line = pango_layout_get_line(layout_, 0);
        for (GSList* run = hasBlanks ? line->runs : nullptr; run; run = run->next) {
            const auto* piece = static_cast<PangoLayoutRun*>(run->data);
            const char* const start = &text[size_t(piece->item->offset)];
            for (int i = 0; i < piece->glyphs->num_glyphs; ++i) {
                // Clusters count bytes from the start of the piece, not of the text. A glyph of
                // width 0 takes no room and must not get any.
                int& width = piece->glyphs->glyphs[i].geometry.width;
                if (isBlank(start + piece->glyphs->log_clusters[i]) && width != 0) width = blank;
            }
        }
        return line;
    }

    // The caller gets a reference to release, or null.
    PangoFont* load(FontId id, int size, int style) {
        PangoFontDescription* request = ask(id, size, style);
        PangoFont* font = pango_font_map_load_font(map_, context_, request);
        pango_font_description_free(request);
        return font;
    }

    // Kept by the map. Null: it cannot be made.
    cairo_scaled_font_t* scaled(FontId id, double size) {
        constexpr size_t kMostKept = 512;
        // When the limit is reached all are dropped at once. Callers of scaledFont() hold
        // references of their own, so a font in use survives this. A failed attempt leaves a null
        // entry, which is tried again next time.
        if (scaled_.size() >= kMostKept) {
            for (const auto& entry : scaled_) cairo_scaled_font_destroy(entry.second);
            scaled_.clear();
        }
        cairo_scaled_font_t*& scaled = scaled_[{id, size}];
        if (!scaled) scaled = scale(id, size);
        return scaled;
    }

  private:
    struct Known {
        FontId id;
        int style;
    };

    // As Pango would load it, which looks through all installed fonts for each size: text that grows would
    // wait for that. Fontconfig has rules for fonts of single sizes, so it is asked each time, about this
    // file alone. Its rules for patterns have been applied once, at another size.
    cairo_scaled_font_t* scale(FontId id, double size) {
        Font& font = fonts_[id];
        if (!font.faces) {
            // Loaded only for the side effect: Pango calls nameFile(), which fills `wanted`. The
            // style has to be 0, because ask() names the file only where the style changes
            // nothing.
            if (PangoFont* const loaded = load(id, kAnySize, 0)) g_object_unref(loaded);
            font.faces =
                listFonts([&](FcPattern* face) { return hasName(face, FC_FILE, font.file.c_str()); });
        }
        if (!font.wanted || font.faces->nfont == 0) return nullptr;
        FcPattern* const wanted = FcPatternDuplicate(font.wanted);
        // The kept pattern still has the size of the first load, so both sizes are replaced before
        // fontconfig applies its rules.
        for (const char* const object : {FC_SIZE, FC_PIXEL_SIZE}) {
            FcPatternDel(wanted, object);
            FcPatternAddDouble(wanted, object, size);
        }
        cairo_ft_font_options_substitute(options_, wanted);
        FcDefaultSubstitute(wanted);
        FcResult result;
        FcPattern* const face = FcFontSetMatch(nullptr, &font.faces, 1, wanted, &result);
        FcPatternDestroy(wanted);
        if (!face) return nullptr;
        // Stays the identity unless the pattern has a matrix, as it has for a slanted font. In
        // that case `shape` points into `face`, which must live until `em` is made.
        FcMatrix upright, *shape = &upright;
        FcMatrixInit(&upright);
        FcPatternGetMatrix(face, FC_MATRIX, 0, &shape);
        // The rules may have changed the size, so the one in the result is used.
        FcPatternGetDouble(face, FC_PIXEL_SIZE, 0, &size);
        cairo_matrix_t em, identity;
        // Fontconfig's y axis points up and cairo's down, so the two mixed terms change their
        // sign. At size 20 with a slant of xy = 0.2 this gives xx = 20, xy = -4, yy = 20: a point
        // one em above the baseline moves 4 pixels to the right.
        cairo_matrix_init(&em, size * shape->xx, -size * shape->yx, -size * shape->xy, size * shape->yy, 0,
                          0);
        cairo_matrix_init_identity(&identity);
        cairo_font_face_t* const loaded = cairo_ft_font_face_create_for_pattern(face);
        cairo_scaled_font_t* const scaled = cairo_scaled_font_create(loaded, &em, &identity, options_);
        cairo_font_face_destroy(loaded);
        FcPatternDestroy(face);
        // Cairo answers a failure with an object in an error state, not with null, and using that
        // one would put the drawing context in error too.
        if (cairo_scaled_font_status(scaled) == CAIRO_STATUS_SUCCESS) return scaled;
        cairo_scaled_font_destroy(scaled);
        return nullptr;
    }

    int widthOfBlank(FontId id, int size, int style) {
        // Only the last answer is kept, in Pango units. Text that stays in one font, size and
        // style measures its blank once.
        if (id != blank_.font || size != blank_.size || style != blank_.style) {
            PangoRectangle extents;
            pango_layout_line_get_extents(layOut(id, size, style, " "), nullptr, &extents);
            blank_ = {id, size, style, extents.width};
        }
        return blank_.width;
    }

    // Letters are as wide as they are alone, so in most alphabets none are joined or kerned. Scripts like
    // Arabic, Khmer and Kannada are wrong without.
    static PangoAttrList* featuresFor(const std::string& text) {
        constexpr gunichar kFirstJoined = 0x590, kJoinedEnd = 0x1E00;
        PangoAttrList* features = pango_attr_list_new();
        bool joined = false;
        guint start = 0;
        // Closes the stretch from `start` to `end`. One of joined letters gets no attribute, but
        // `start` still moves on.
        const auto endRange = [&](size_t end) {
            const guint begin = std::exchange(start, guint(end));
            if (joined) return;
            PangoAttribute* range = pango_attr_font_features_new("kern=0,liga=0,clig=0");
            range->start_index = begin;
            range->end_index = start;
            pango_attr_list_insert(features, range);
        };
        // Cuts the text where letters change between the two kinds; other characters stay with the
        // stretch before them. Two Latin letters followed by two Arabic ones, 2 + 4 bytes, give
        // one attribute for bytes 0 to 2, and the Arabic keeps its joining.
        for (const char *at = text.c_str(), *end = at + text.size(); at < end; at = g_utf8_next_char(at)) {
            const gunichar c = g_utf8_get_char(at);
            if ((c >= kFirstJoined && c < kJoinedEnd) == joined || !g_unichar_isalpha(c)) continue;
            endRange(size_t(at - text.c_str()));
            joined = !joined;
        }
        endRange(text.size());
        return features;
    }

    static void applyStyle(PangoFontDescription* request, int style) {
        // Bold only raises the weight, so a font that is heavier already stays as it is.
        if (style & kBold && pango_font_description_get_weight(request) < PANGO_WEIGHT_BOLD)
            pango_font_description_set_weight(request, PANGO_WEIGHT_BOLD);
        if (style & kItalic) pango_font_description_set_style(request, PANGO_STYLE_ITALIC);
    }

    // Names the font's file, unless the style may have another one. A description has no room for that but
    // among its families, from where nameFile() takes it.
    PangoFontDescription* ask(FontId id, double size, int style) const {
        PangoFontDescription* request = pango_font_description_copy(fonts_[id].request);
        applyStyle(request, style);
        // Equal means that the style adds nothing, as with bold for a font that is bold, and then
        // exactly this file is meant. For id 3 in the family "Arial" the families become
        // "Arial,zindo-file-of-3". Otherwise Pango is free to find the family's bold or italic
        // file.
        if (pango_font_description_equal(request, fonts_[id].request)) {
            const char* family = pango_font_description_get_family(request);
            const std::string families = (family ? family : "") + ("," + (kFileOf + std::to_string(id)));
            pango_font_description_set_family(request, families.c_str());
        }
        // Set after the comparison: the kept requests have no size and would not be equal to one
        // that has.
        pango_font_description_set_absolute_size(request, size * PANGO_SCALE);
        return request;
    }

    // Pango calls this with each pattern before it is matched. The marker from ask() is taken out,
    // so that it isn't looked up as a family, and the file it stands for is put in, which
    // fontconfig ranks above the family.
    static void nameFile(FcPattern* wanted, void* self) {
        const char* family;
        for (int n = 0; (family = text(wanted, FC_FAMILY, n)); ++n) {
            if (!std::string_view(family).starts_with(kFileOf)) continue;
            Font* const font = static_cast<FontMap*>(self)->get(FontId(std::atoi(family + kFileOf.size())));
            FcPatternRemove(wanted, FC_FAMILY, n);
            if (!font) return;
            FcPatternAddString(wanted, FC_FILE, reinterpret_cast<const FcChar8*>(font->file.c_str()));
            // The first pattern is kept for scale(), which only exchanges the size in its copies.
            if (!font->wanted) font->wanted = FcPatternDuplicate(wanted);
            return;
        }
    }

    // Takes over `request`.
    FontId add(PangoFontDescription* request, FcPattern* pattern) {
        const char* const file = text(pattern, FC_FILE);
        const int index = number(pattern, FC_INDEX, 0);
        // Without this, each size of a file would become a font of its own.
        pango_font_description_unset_fields(request, PANGO_FONT_MASK_SIZE);
        // File and index alone do not identify a font: a plain file and the same file slanted by
        // Pango differ only in the request. Equal ones must share an id, since drawing puts
        // neighbouring glyphs of one id into one run.
        for (size_t id = 0; id < fonts_.size(); ++id)
            if (fonts_[id].index == index && fonts_[id].file == file &&
                pango_font_description_equal(fonts_[id].request, request)) {
                pango_font_description_free(request);
                return FontId(id);
            }
        fonts_.push_back({request, file, index});
        return FontId(fonts_.size() - 1);
    }

    void forgetFonts() {
        for (auto& entry : byFont_) g_object_unref(entry.first);
        byFont_.clear();
    }

    // In fontconfig's order, by which it chooses between equals.
    template <typename Takes>
    static FcFontSet* listFonts(Takes takes) {
        FcFontSet* const fonts = FcFontSetCreate();
        for (const FcSetName set : {FcSetSystem, FcSetApplication}) {
            const FcFontSet* found = FcConfigGetFonts(nullptr, set);
            for (int i = 0; found && i < found->nfont; ++i) {
                FcPattern* font = found->fonts[i];
                if (!takes(font)) continue;
                // FcFontSetAdd takes over a reference, so the set needs one besides that of the
                // configuration.
                FcPatternReference(font);
                FcFontSetAdd(fonts, font);
            }
        }
        return fonts;
    }

    // Whether Pango takes it: outlines in TrueType or CFF form, and not packed for the web.
    static bool canBeSet(FcPattern* font) {
        const char *format = text(font, FC_FONTFORMAT), *file = text(font, FC_FILE);
        FcBool variable = FcFalse, scalable = FcFalse;
        FcPatternGetBool(font, FC_VARIABLE, 0, &variable);
        FcPatternGetBool(font, FC_SCALABLE, 0, &scalable);
        // Others rely on this check: they use the file and family of an installed font without
        // asking for null. Of a variable font, fontconfig also lists the named styles as entries
        // that are not variable, and those may pass.
        if (!format || !file || !text(font, FC_FAMILY) || variable || !scalable) return false;
        const char* const dot = std::strrchr(file, '.');
        const bool isPacked = dot && (sameName(dot, ".woff") || sameName(dot, ".woff2"));
        return !isPacked && (sameName(format, "TrueType") || sameName(format, "CFF"));
    }

    static inline const std::string kFileOf = "zindo-file-of-";

    // The order matters, as members are initialized in the order of their declaration: the context
    // is made from the map.
    PangoFontMap* map_ = pango_cairo_font_map_new();
    PangoContext* context_ = pango_font_map_create_context(map_);
    cairo_font_options_t* options_ = cairo_font_options_create();
    PangoLayout* layout_;
    FcFontSet* installed_;
    std::vector<Font> fonts_;
    std::unordered_map<PangoFont*, Known> byFont_;
    std::map<std::pair<FontId, double>, cairo_scaled_font_t*> scaled_;
    struct {
        FontId font = kNoFont;
        int size = 0, style = 0, width = 0;
    } blank_;  // that was asked for last
};

// Made at the first use and kept until the program ends.
FontMap& fontMap() {
    static FontMap* const map = new FontMap;
    return *map;
}

// The one of `fonts` that fontconfig prefers. Null: none, or there is no memory.
FcPattern* choose(FcFontSet* fonts, FcPattern* wanted) {
    // A single font needs no match. Otherwise `wanted` is changed here by fontconfig's
    // substitutions, so callers should only destroy it afterwards.
    if (fonts->nfont < 2) return fonts->nfont ? fonts->fonts[0] : nullptr;
    FcConfigSubstitute(nullptr, wanted, FcMatchPattern);
    FcDefaultSubstitute(wanted);
    FcResult result;
    FcPattern* const match = FcFontSetMatch(nullptr, &fonts, 1, wanted, &result);
    if (!match) return nullptr;
    const char* const file = text(match, FC_FILE);
    const int index = number(match, FC_INDEX, 0);
    FcPattern** const end = fonts->fonts + fonts->nfont;
    // The match is a new pattern, merged from font and request, and not a member of the set. File
    // and index lead back to the member.
    FcPattern** const chosen = std::find_if(fonts->fonts, end, [&](FcPattern* font) {
        return number(font, FC_INDEX, 0) == index && std::strcmp(text(font, FC_FILE), file) == 0;
    });
    FcPatternDestroy(match);
    return chosen == end ? nullptr : *chosen;
}

// Those that are nearest to the plain style.
std::vector<FcPattern*> findPlainest(const char* object, const char* name) {
    const FcFontSet* installed = fontMap().installed();
    std::vector<FcPattern*> best;
    for (FcPattern* font : std::span(installed->fonts, size_t(installed->nfont))) {
        if (!hasName(font, object, name)) continue;
        // All that are equally near are kept. Distances of 120, 0 and 0 leave the last two: the
        // second clears the list and the third joins it.
        const int nearer = best.empty() ? 0 : distanceFromRegular(font) - distanceFromRegular(best[0]);
        if (nearer < 0) best.clear();
        if (nearer <= 0) best.push_back(font);
    }
    return best;
}

bool isPlain(FcPattern* font) {
    // Regular is 80 and book 75, so weights from 75 to 85 pass, while medium at 100 does not. The
    // width is not looked at.
    return std::abs(number(font, FC_WEIGHT, FC_WEIGHT_REGULAR) - FC_WEIGHT_REGULAR) <=
               FC_WEIGHT_REGULAR - FC_WEIGHT_BOOK &&
           number(font, FC_SLANT, 0) == 0;
}

// A family whose plain style stands apart, as some have it, gives way to that one's full name.
FontId findInstalled(const char* name) {
    // Goes from the family to the full name to the PostScript name. A family with only heavy or
    // slanted members is still kept when no font has the name as its full name.
    std::vector<FcPattern*> best = findPlainest(FC_FAMILY, name);
    if (best.empty() || !isPlain(best[0])) {
        std::vector<FcPattern*> named = findPlainest(FC_FULLNAME, name);
        if (!named.empty()) best = std::move(named);
    }
    if (best.empty()) best = findPlainest(FC_POSTSCRIPT_NAME, name);
    if (best.empty()) return kNoFont;
    // Only borrows the vector's memory, so it must neither be destroyed by fontconfig nor outlive
    // `best`.
    FcFontSet fonts{int(best.size()), int(best.size()), best.data()};
    FcPattern* wanted = FcPatternBuild(nullptr, FC_FAMILY, FcTypeString, name, nullptr);
    FcPattern* const font = choose(&fonts, wanted);
    FcPatternDestroy(wanted);
    return fontMap().add(font ? font : best[0]);
}

FontId findForLanguage(const char* generic, const char* language) {
    FcLangSet* languages = FcLangSetCreate();
    const auto* code = reinterpret_cast<const FcChar8*>(language);
    FcLangSetAdd(languages, code);
    FcPattern* wanted = FcPatternBuild(nullptr, FC_FAMILY, FcTypeString, generic, FC_LANG, FcTypeLangSet,
                                       languages, FC_SCALABLE, FcTypeBool, FcTrue, nullptr);
    FcPattern* const best = choose(fontMap().installed(), wanted);
    FcLangSet* covered = nullptr;
    FontId found = kNoFont;
    // The preferred font may still lack the language, so its coverage is checked. Only an exact
    // match counts: a font for "zh-cn" alone is not taken for "zh-tw". The search then starts
    // again from the family's name, which leads to its plain style.
    if (best && FcPatternGetLangSet(best, FC_LANG, 0, &covered) == FcResultMatch &&
        FcLangSetHasLang(covered, code) == FcLangEqual)
        found = findInstalled(text(best, FC_FAMILY));
    FcPatternDestroy(wanted);
    FcLangSetDestroy(languages);
    return found;
}

FontId findStandIn(const char* name) {
    constexpr std::string_view kForLanguage = "sans-";  // "sans-th": what the system prefers for Thai
    if (std::string_view(name).starts_with(kForLanguage))
        return findForLanguage("sans", name + kForLanguage.size());
    for (const StandIn& standIn : kStandIns) {
        // The first entry with this name decides, ignoring case. If none of its families is
        // installed and it has no generic one, the search ends without a font.
        if (!sameName(standIn.name, name)) continue;
        for (const char* family : standIn.families) {
            const FontId font = family ? findInstalled(family) : kNoFont;
            if (font != kNoFont) return font;
        }
        return standIn.generic ? findForLanguage(standIn.generic, standIn.language) : kNoFont;
    }
    return kNoFont;
}

// What shows a hyphen that breaks no line. It looks like any other, which more fonts have.
char32_t hyphenOf(FontId id, int size, int style) {
    PangoFont* const font = fontMap().load(id, size, style);
    if (!font) return kNoBreakHyphen;
    // In order of preference. If the font has none of them, U+2011 stays and Pango may look for it
    // in other fonts.
    const char32_t hyphens[] = {kNoBreakHyphen, 0x2010, '-'};
    const auto* const shown =
        std::ranges::find_if(hyphens, [font](char32_t c) { return pango_font_has_char(font, c); });
    g_object_unref(font);
    return shown == std::end(hyphens) ? kNoBreakHyphen : *shown;
}

// UTF-8 for Pango and, for each of its bytes, the index of the UTF-16 unit it came from. Control characters,
// which must not break the line, become zero-width spaces; halves of a pair become U+FFFD. Of the marks on
// one letter so many are left that the library, which compares all with each other, soon comes to an end.
struct Utf8Text {
    std::string bytes;
    // As long as `bytes` at all times, so a byte offset from Pango can be used as an index here.
    std::vector<int> origin;

    Utf8Text(const char16_t* text, int count, char32_t noBreakHyphen) {
        constexpr int kMostMarks = 200;
        int marks = 0;
        for (int i = 0; i < count; ++i) {
            char32_t c = text[i];
            const int at = i;
            // The units D83D DE00 give 0x10000 + (0x3D << 10) + 0x200 = 0x1F600. `at` keeps the
            // index of the first of the two.
            if ((c & 0xFC00) == 0xD800 && i + 1 < count && (text[i + 1] & 0xFC00) == 0xDC00)
                c = 0x10000 + ((c & 0x3FF) << 10) + (text[++i] & 0x3FF);
            else if ((c & 0xF800) == 0xD800)
                c = 0xFFFD;
            else if ((c < 0x20 && c != '\t') || c == 0x2028 || c == 0x2029)
                c = 0x200B;
            else if (c == kNoBreakHyphen)
                c = noBreakHyphen;
            marks = g_unichar_ismark(c) ? marks + 1 : 0;
            // From the 201st mark in a row on, nothing is added: those units have no bytes, and no
            // later offset leads to them.
            if (marks > kMostMarks) continue;
            char encoded[6];
            bytes.append(encoded, size_t(g_unichar_to_utf8(c, encoded)));
            // Fills in the index for just the new bytes: a letter of three bytes at unit 4 adds 4,
            // 4, 4.
            origin.resize(bytes.size(), at);
        }
    }
};

bool runsLeft(const PangoLayoutRun& piece) {
    // Embedding levels are odd for text from right to left.
    return piece.item->analysis.level & 1;
}

std::vector<PlacedLetter> placeLetters(const PangoLayoutLine& line, const Utf8Text& utf8) {
    std::vector<PlacedLetter> letters;
    const char* const text = utf8.bytes.c_str();
    int64_t start = 0;
    // Pieces come from left to right on the line, but the characters in each come in reading
    // order. In a piece that runs left, x therefore starts at the right end: widths 10 and 20 from
    // 0 give 20 to 30 and then 0 to 20. The reversal at the end puts these in order from left to
    // right as well.
    for (GSList* run = line.runs; run; run = run->next) {
        auto* piece = static_cast<PangoLayoutRun*>(run->data);
        const PangoItem& item = *piece->item;
        std::vector<int> widths(size_t(item.num_chars));
        pango_glyph_item_get_logical_widths(piece, text, widths.data());
        const int64_t end = std::accumulate(widths.begin(), widths.end(), start);
        const auto first = ptrdiff_t(letters.size());
        int64_t x = runsLeft(*piece) ? end : start;
        const char* c = text + item.offset;
        for (const int width : widths) {
            const int64_t next = runsLeft(*piece) ? x - width : x + width;
            // Both are references to `x` and `next`, so `x` may move on only after the letter has
            // been added.
            const auto [left, right] = std::minmax(x, next);
            const int begin = utf8.origin[size_t(c - text)];
            letters.push_back({begin, begin + (g_utf8_get_char(c) > 0xFFFF ? 2 : 1), int(left / PANGO_SCALE),
                               int(right / PANGO_SCALE), runsLeft(*piece)});
            x = next;
            c = g_utf8_next_char(c);
        }
        if (runsLeft(*piece)) std::reverse(letters.begin() + first, letters.end());
        start = end;
    }
    return letters;
}

// Does nothing when the file cannot be read.
template <typename Use>
void withFace(const Font& font, Use use) {
    FT_Library library;
    FT_Face face;
    if (FT_Init_FreeType(&library) != 0) return;
    // In its upper 16 bits fontconfig's index may carry a named style of a variable font, which is
    // the form that FreeType expects.
    if (FT_New_Face(library, font.file.c_str(), font.index, &face) == 0) use(face);
    // This also closes the face, so `use` must not keep it or anything that belongs to it.
    FT_Done_FreeType(library);
}

// The table of a variable font has the widths of its plain style.
void setAdvances(FT_Face face, std::vector<uint8_t>& hmtx) {
    constexpr size_t kLongMetric = 4;
    const auto* const header = static_cast<TT_HoriHeader*>(FT_Get_Sfnt_Table(face, FT_SFNT_HHEA));
    // The table begins with this many records of four bytes: the advance, then the side bearing.
    // The size of the table limits the count, so that a header that promises more cannot lead past
    // the end.
    std::vector<FT_Fixed> advances(
        header ? std::min<size_t>(header->number_Of_HMetrics, hmtx.size() / kLongMetric) : 0);
    // Unscaled advances come in the font's own units, as the table has them.
    if (FT_Get_Advances(face, 0, FT_UInt(advances.size()), FT_LOAD_NO_SCALE, advances.data()) != 0) return;
    for (size_t i = 0; i < advances.size(); ++i) {
        // The high byte comes first: 1500, or 0x05DC, is written as 05 DC. The side bearing behind
        // it stays.
        hmtx[kLongMetric * i] = uint8_t(advances[i] >> 8);
        hmtx[kLongMetric * i + 1] = uint8_t(advances[i]);
    }
}

}  // namespace

FontId findFont(const char* name) {
    assert(script_thread::isCurrent());
    std::unique_ptr<char, decltype(&g_free)> converted(nullptr, g_free);
    // A name that is not UTF-8 is read as Shift-JIS, and if that fails too, no font is found.
    // `converted` has to live until the end, because `name` then points into it.
    if (!g_utf8_validate(name, -1, nullptr)) {
        converted.reset(g_convert(name, -1, "UTF-8", "SHIFT_JIS", nullptr, nullptr, nullptr));
        if (!converted) return kNoFont;
        name = converted.get();
    }
    if (!*name) return kNoFont;
    const FontId font = findInstalled(name);
    return font != kNoFont ? font : findStandIn(name);
}

std::vector<std::string> fontFamilies() {
    assert(script_thread::isCurrent());
    FcFontSet* installed = fontMap().installed();
    // An empty pattern matches every font of the set.
    FcPattern* all = FcPatternCreate();
    FcObjectSet* wanted = FcObjectSetBuild(FC_FAMILY, nullptr);
    FcFontSet* fonts = FcFontSetList(nullptr, &installed, 1, all, wanted);  // names in the user's language
    std::vector<std::string> names;
    for (int i = 0; fonts && i < fonts->nfont; ++i) names.push_back(text(fonts->fonts[i], FC_FAMILY));
    if (fonts) FcFontSetDestroy(fonts);
    FcObjectSetDestroy(wanted);
    FcPatternDestroy(all);
    std::sort(names.begin(), names.end());
    // unique() removes only neighbours, so the names must be sorted before.
    names.erase(std::unique(names.begin(), names.end()), names.end());
    return names;
}

std::vector<std::string> fontFamiliesWith(char32_t c) {
    assert(script_thread::isCurrent());
    const FcFontSet* installed = fontMap().installed();
    std::vector<FcPattern*> found;
    for (FcPattern* font : std::span(installed->fonts, size_t(installed->nfont))) {
        FcCharSet* letters;
        if (FcPatternGetCharSet(font, FC_CHARSET, 0, &letters) == FcResultMatch &&
            FcCharSetHasChar(letters, c))
            found.push_back(font);
    }
    if (found.empty()) return {};
    FcFontSet fonts{int(found.size()), int(found.size()), found.data()};
    FcPattern* wanted = FcPatternBuild(nullptr, FC_FAMILY, FcTypeString, "sans", nullptr);
    // Inserting may move the memory that `fonts` points to, so choose() has to be done by then.
    // The preferred font is now in the list twice, and the loop over the names drops the second.
    if (FcPattern* const preferred = choose(&fonts, wanted)) found.insert(found.begin(), preferred);
    FcPatternDestroy(wanted);
    std::vector<std::string> names;
    for (FcPattern* font : found)
        if (const char* name = text(font, FC_FAMILY); std::ranges::find(names, name) == names.end())
            names.push_back(name);
    return names;
}

bool fontHeight(FontId id, float* ascent, float* descent) {
    assert(script_thread::isCurrent());
    Font* font = fontMap().get(id);
    if (!font) return false;
    // A file that gave no height is read again at the next call, and the answer is false each
    // time.
    if (font->ascent == 0 && font->descent == 0) {
        withFace(*font, [&](FT_Face face) {
            if (face->units_per_EM == 0) return;
            // In parts of the font size: an ascender of 1854 with 2048 units per em gives about
            // 0.905. FreeType counts the descender as negative below the baseline, so its sign is
            // turned: -434 gives about 0.212.
            font->ascent = float(face->ascender) / face->units_per_EM;
            font->descent = -float(face->descender) / face->units_per_EM;
        });
    }
    *ascent = font->ascent;
    *descent = font->descent;
    return font->ascent != 0 || font->descent != 0;
}

FontId styledFont(FontId id, int style) {
    assert(script_thread::isCurrent());
    // Without a style, for an unknown id or when the load fails, the answer is the id that came
    // in.
    PangoFont* font = style && fontMap().get(id) ? fontMap().load(id, kAnySize, style) : nullptr;
    if (!font) return id;
    const FontId styled = fontMap().add(font, style);
    g_object_unref(font);
    return styled;
}

std::vector<uint8_t> fontTable(FontId id, uint32_t tag) {
    assert(script_thread::isCurrent());
    std::vector<uint8_t> bytes;
    if (const Font* font = fontMap().get(id)) {
        withFace(*font, [&](FT_Face face) {
            FT_ULong size = 0;
            // The first call, without a buffer, only reports the length. If the second fails, the
            // result is empty and not a table of zeros.
            if (FT_Load_Sfnt_Table(face, tag, 0, nullptr, &size) != 0) return;
            bytes.resize(size);
            if (FT_Load_Sfnt_Table(face, tag, 0, bytes.data(), &size) != 0) bytes.clear();
            if (tag == FT_MAKE_TAG('h', 'm', 't', 'x') && FT_HAS_MULTIPLE_MASTERS(face))
                setAdvances(face, bytes);
        });
    }
    return bytes;
}

static TextLine layOutPart(FontId id, int size, int style, const char16_t* text, int count) {
    TextLine result;
    size = std::min(size, kMaxSize);
    // Looking for a hyphen the font has means loading the font, so this is done only for text that
    // needs it.
    const bool hasHyphen =
        std::u16string_view(text, size_t(count)).find(char16_t(kNoBreakHyphen)) != std::u16string_view::npos;
    const Utf8Text utf8(text, count, hasHyphen ? hyphenOf(id, size, style) : kNoBreakHyphen);
    PangoLayoutLine* line = fontMap().layOut(id, size, style, utf8.bytes);
    PangoRectangle extents;
    pango_layout_line_get_extents(line, nullptr, &extents);
    result.ascent = PANGO_PIXELS(PANGO_ASCENT(extents));
    result.descent = PANGO_PIXELS(PANGO_DESCENT(extents));

    int64_t x = 0;
    bool isReordered = false;
    for (GSList* run = line->runs; run; run = run->next) {
        const auto* piece = static_cast<PangoLayoutRun*>(run->data);
        isReordered |= runsLeft(*piece);
        // Pango may have taken another font for letters that this one lacks, so each piece brings
        // its own id.
        const FontId font = fontMap().add(piece->item->analysis.font, style);
        for (int i = 0; i < piece->glyphs->num_glyphs; ++i) {
            const PangoGlyphInfo& glyph = piece->glyphs->glyphs[i];
            // Empty glyphs are not drawn, but their width still moves x on. A character that no
            // font has becomes glyph 0 of its piece's font.
            if (glyph.glyph != PANGO_GLYPH_EMPTY)
                result.glyphs.push_back({font, glyph.glyph & PANGO_GLYPH_UNKNOWN_FLAG ? 0 : glyph.glyph,
                                         float(x + glyph.geometry.x_offset) / PANGO_SCALE,
                                         float(glyph.geometry.y_offset) / PANGO_SCALE,
                                         utf8.origin[piece->item->offset + piece->glyphs->log_clusters[i]]});
            // Summed in Pango units with 64 bits: rounding each glyph to pixels would add up over
            // a long line, and 32 bits could overflow.
            x += glyph.geometry.width;
        }
    }
    result.width = int(std::min<int64_t>(x / PANGO_SCALE, INT32_MAX));
    // Left empty when all runs from left to right, which is how a caller can tell the two cases.
    if (isReordered) result.letters = placeLetters(*line, utf8);
    return result;
}

// The library needs four times as long for twice as many changes of the script. Whoever writes a line with
// thousands of them gets it in parts, from left to right.
static int partOf(const char16_t* text, int count) {
    constexpr int kMostChanges = 1000;
    int changes = 0;
    GUnicodeScript last = G_UNICODE_SCRIPT_COMMON;
    for (int i = 0; i < count; ++i) {
        const GUnicodeScript script = g_unichar_get_script(text[i]);
        const bool isOfAny = script == G_UNICODE_SCRIPT_COMMON || script == G_UNICODE_SCRIPT_INHERITED ||
                             script == G_UNICODE_SCRIPT_UNKNOWN;
        // Blanks, digits and the like belong to any script, so they neither count nor make the
        // script before them forgotten. The first real script counts as a change too.
        if (isOfAny || script == std::exchange(last, script)) continue;
        // This takes 1001 changes, so `i` is at least 1000 and the loop in layoutText() moves on
        // each time.
        if (++changes > kMostChanges) return i;
    }
    return count;
}

TextLine layoutText(FontId id, int size, int style, const char16_t* text, int count) {
    assert(script_thread::isCurrent());
    if (!fontMap().get(id) || size <= 0) return {};
    int at = partOf(text, count);
    // Done for an empty text too, which still has an ascent and a descent.
    TextLine line = layOutPart(id, size, style, text, at);
    // When patience::look() answers true, the line ends with the parts that are done.
    while (at < count && !patience::look()) {
        const int next = at + partOf(text + at, count - at);
        const TextLine part = layOutPart(id, size, style, text + at, next - at);
        // Positions and indexes count from the start of the part, so both are moved: with 500
        // pixels laid out already, a glyph at 12 goes to 512.
        for (PlacedGlyph glyph : part.glyphs) {
            glyph.x += float(line.width);
            glyph.at += at;
            line.glyphs.push_back(glyph);
        }
        // The letters describe the first part alone and would be wrong for the whole line.
        line.letters.clear();
        line.width += part.width;
        at = next;
    }
    return line;
}

std::vector<bool> findLineBreaks(const char16_t* text, int count) {
    assert(script_thread::isCurrent());
    UErrorCode error = U_ZERO_ERROR;
    // Opened once and used again by each call. If that fails, no place is ever reported as a
    // break.
    static UBreakIterator* const places = ubrk_open(UBRK_LINE, "", nullptr, 0, &error);
    std::vector<bool> breaks(size_t(count), false);
    if (!places) return breaks;
    ubrk_setText(places, text, count, &error);
    constexpr char16_t kLaoRepetition = 0xEC6;  // of the word before it, which it belongs to
    // breaks[i] means that a line may begin at unit i: for "ab cd" only breaks[3] is set. The end
    // of the text is a boundary too, but has no place in the list.
    for (int32_t at; (at = ubrk_next(places)) != UBRK_DONE && at < count;)
        breaks[size_t(at)] = text[at] != kLaoRepetition;
    return breaks;
}

cairo_scaled_font_t* scaledFont(FontId id, double size) {
    if (!fontMap().get(id)) return nullptr;
    // The caller has to destroy this reference. Cairo passes null through, so a font that could
    // not be made arrives as null.
    return cairo_scaled_font_reference(fontMap().scaled(id, std::min<double>(size, kMaxSize)));
}

}  // namespace host
