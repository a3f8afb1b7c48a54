/*
 * Supplies the cut-offs that are built in for known fonts. They are written down by family, with
 * sizes in points and separate rows for dark and light text. The first call of
 * builtinAntialiasTables() turns them into one table per font name, with sizes in pixels, and
 * later calls return the same list. Lookups compare name and style exactly, so the spelling of a
 * name decides whether a font finds its table.
 */
#include "player/movie/character.h"
#include "text/classic/aa/antialias_tables.h"

namespace {

// Only the size is in points. The two distances are already in pixels and are taken over
// unchanged. The lists below fill the fields by position, so their order matters.
struct Cutoffs {
    float points, inside, outside;
};

struct Family {  // fonts of about the same weight
    // A name may stand in several families if their styles differ, as "Arial" does with a regular
    // and an italic one. The pointers are to string literals, which outlive the family.
    std::vector<const char*> names;
    uint32_t style;
    // The two lists need not have the same sizes or the same length, since rows are searched for
    // one colour at a time.
    std::vector<Cutoffs> dark, light;
};

// The regular entries for "default", "Arial", "Arial Black" and "Courier New" have to stay: the
// search for a font's table ends with one of them and does not check for null. The styles here are
// regular and italic only, so a bold font that finds nothing in its movie gets the regular table
// of its name.
std::vector<Family> families() {
    constexpr uint32_t kItalic = FontCharacter::kItalic;
    return {
        {{"default"}, 0, {{16, 0.5f, -0.56f}, {32, 0.8f, -0.8f}}, {{16, 0.5f, -0.56f}, {32, 0.8f, -0.8f}}},
        {{"Andale Mono IPA", "Bell MT", "Calisto MT", "Colona MT", "Verdana"},
         0,
         {{6, 0.304f, -0.405f},
          {8, 0.373f, -0.407f},
          {9, 0.56f, -0.42f},
          {13, 0.56f, -0.42f},
          {20, 0.61f, -0.47f}},
         {{6, 0.075f, -0.675f}, {9, 0.255f, -0.595f}, {12, 0.4f, -0.54f}, {20, 0.65f, -0.55f}}},
        {{"Arial", "Arial Italic", "Bookman OS", "Century Schoolbook", "Gill Sans MT", "Lucida Console",
          "Lucida Sans Regular", "OCR A Extended", "Old English Text MT", "Onyx", "Rockwell", "Tahoma",
          "Tw Cen MT"},
         0,
         {{6, 0.436f, -0.44f},
          {8, 0.494f, -0.43f},
          {9, 0.56f, -0.42f},
          {13, 0.56f, -0.42f},
          {20, 0.61f, -0.47f}},
         {{6, 0.075f, -0.675f}, {9, 0.305f, -0.545f}, {12, 0.44f, -0.5f}, {20, 0.65f, -0.55f}}},
        {{"Arial"},
         kItalic,
         {{6, 0.316f, -0.416f}, {12, 0.516f, -0.416f}, {20, 0.65f, -0.55f}},
         {{6, 0.065f, -0.685f}, {9, 0.155f, -0.695f}, {12, 0.32f, -0.62f}, {20, 0.55f, -0.65f}}},
        {{"Arial Black", "Forte", "Matura MT Script Capitals", "Script MT Bold", "Webdings", "Windgdings"},
         0,
         {{6, 0.56f, -0.42f}, {12, 0.56f, -0.42f}, {20, 0.61f, -0.47f}},
         {{6, 0.175f, -0.575f}, {9, 0.455f, -0.395f}, {12, 0.52f, -0.42f}, {20, 0.65f, -0.55f}}},
        {{"Bernard MT Condensed"},
         0,
         {{6, 0.77f, -0.29f}, {12, 0.54f, -0.44f}, {20, 0.65f, -0.55f}},
         {{6, 0.393f, -0.473f}, {12, 0.498f, -0.443f}, {20, 0.695f, -0.637f}}},
        {{"Bodoni MT", "Centaur", "Engravers MT", "Felix Titling", "Footlight MT Light", "Garamond",
          "Imprint MT Shadow", "Palace Script MT", "Perpetua", "Times New Roman"},
         0,
         {{6, 0.336f, -0.485f}, {12, 0.54f, -0.44f}, {20, 0.65f, -0.55f}},
         {{6, 0.105f, -0.765f}, {9, 0.195f, -0.835f}, {12, 0.32f, -0.76f}, {20, 0.4f, -0.8f}}},
        {{"Castellar", "Courier New", "Perpetua Titling MT Light"},
         0,
         {{6, 0.25f, -0.53f}, {9, 0.2f, -0.44f}, {10, 0.238f, -0.438f}, {20, 0.4f, -0.6f}},
         {{6, 0.075f, -0.825f}, {9, 0.025f, -0.825f}, {12, 0.12f, -0.82f}, {20, 0.34f, -0.86f}}},
        {{"Century Gothic"},
         0,
         {{6, 0.33f, -0.45f}, {12, 0.53f, -0.43f}, {20, 0.65f, -0.55f}},
         {{6, 0.035f, -0.715f}, {9, 0.115f, -0.735f}, {12, 0.29f, -0.65f}, {20, 0.54f, -0.66f}}},
        {{"Comic Sans MS"},
         0,
         {{6, 0.365f, -0.415f}, {12, 0.53f, -0.43f}, {20, 0.65f, -0.55f}},
         {{6, 0.075f, -0.675f}, {9, 0.305f, -0.545f}, {12, 0.44f, -0.5f}, {20, 0.65f, -0.55f}}},
        {{"Curlz MT"},
         0,
         {{6, 0.336f, -0.485f}, {10, 0.238f, -0.438f}, {20, 0.4f, -0.6f}},
         {{6, 0.01f, -0.781f}, {10, 0.059f, -0.824f}, {20, 0.34f, -0.86f}}},
        {{"Georgia"},
         0,
         {{6, 0.56f, -0.5f},
          {8, 0.56f, -0.5f},
          {9, 0.55f, -0.48f},
          {10, 0.575f, -0.475f},
          {20, 0.65f, -0.55f}},
         {{6, 0.025f, -0.725f}, {9, 0.155f, -0.895f}, {12, 0.235f, -0.815f}, {20, 0.41f, -0.79f}}},
        {{"Georgia"},
         kItalic,
         {{6, 0.315f, -0.465f}, {12, 0.53f, -0.43f}, {20, 0.65f, -0.55f}},
         {{6, 0.025f, -0.725f}, {6, 0.105f, -0.745f}, {12, 0.18f, -0.76f}, {20, 0.41f, -0.79f}}},
        {{"Helvetica"},
         0,
         {{6, 0.373f, -0.407f},
          {8, 0.49f, -0.39f},
          {9, 0.56f, -0.42f},
          {13, 0.56f, -0.42f},
          {20, 0.61f, -0.47f}},
         {{6, 0.075f, -0.675f}, {9, 0.255f, -0.595f}, {12, 0.39f, -0.55f}, {20, 0.65f, -0.55f}}},
        {{"Impact"},
         0,
         {{6, 0.77f, -0.29f}, {20, 0.77f, -0.29f}},
         {{6, 0.075f, -0.675f}, {9, 0.45f, -0.405f}, {12, 0.57f, -0.37f}, {20, 0.7f, -0.5f}}},
        {{"Times New Roman"},
         kItalic,
         {{6, 0.337f, -0.437f}, {12, 0.53f, -0.43f}, {20, 0.65f, -0.55f}},
         {{6, 0.015f, -0.735f}, {9, 0.065f, -0.785f}, {12, 0.21f, -0.73f}, {20, 0.32f, -0.88f}}},
        {{"Trebuchet MS"},
         0,
         {{6, 0.42f, -0.36f},
          {8, 0.49f, -0.39f},
          {9, 0.56f, -0.42f},
          {13, 0.56f, -0.42f},
          {20, 0.61f, -0.47f}},
         {{6, 0.075f, -0.675f}, {9, 0.255f, -0.595f}, {12, 0.44f, -0.5f}, {20, 0.65f, -0.55f}}},
    };
}

}  // namespace

const AntialiasTableList& builtinAntialiasTables() {
    // Built once, even if several threads come first together, and constant from then on. Fonts
    // keep pointers to these tables, so the list must not be rebuilt or changed while the program
    // runs.
    static const AntialiasTableList list = [] {
        // Text is looked up by its size in pixels: a row for 12 points serves 16 pixels, and the
        // one for 6 points serves 8. The first row of "default", at 16 points, therefore lies at
        // about 21.3 pixels, and text of 16 pixels takes it as the nearest row above.
        constexpr float kPixelsPerPoint = 1.3333334f;
        AntialiasTableList all;
        for (const Family& family : families()) {
            std::vector<AntialiasRow> rows;
            // Both colours go into one list, dark first. The order has no effect on the search,
            // which skips rows of the other colour, but each row must carry its colour for that.
            for (AntialiasColor color : {kDarkText, kLightText}) {
                for (const Cutoffs& row : color == kDarkText ? family.dark : family.light)
                    rows.push_back({row.points * kPixelsPerPoint, color, row.inside, row.outside});
            }
            // Each name gets a table with its own copy of the rows, so a lookup needs no step from
            // name to family. The five names that begin with "Andale Mono IPA" become five tables
            // with equal rows.
            for (const char* name : family.names) all.tables.push_back({name, family.style, rows});
        }
        return all;
    }();
    return list;
}
