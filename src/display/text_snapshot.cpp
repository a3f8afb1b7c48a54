/*
 * Joins the texts directly inside a clip into one string, and lets callers search it, select in it
 * and ask where its glyphs lie. build() fixes the string and a list of runs, each with its place
 * among the clip's children. No pointers to the texts are kept: forRange() finds the clip and its
 * texts anew on each call, so one that has gone is passed over. It also turns positions in the
 * whole string into positions in a single text. The selection itself lives in the display objects,
 * where drawing finds it.
 */
#include "display/text_snapshot.h"

#include <algorithm>
#include <cmath>

#include "display/display_object.h"
#include "display/drawing/font_glyphs.h"
#include "display/static_text.h"
#include "display/tree_walk.h"
#include "foundation/strings/letter_case.h"
#include "player/calls/text.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/movie/character.h"

namespace {

bool isStaticText(const DisplayObject& object) {
    return object.character && object.character->kind == kStaticTextKind;
}

// Stops at the first glyph of unknown font, so the run covers only the glyphs before it. collect()
// uses a glyph's number as an offset into the run, which holds only with one character per glyph.
std::u16string readText(const DisplayObject& object) {
    std::u16string out;
    StaticTextReader text(object, Matrix());
    while (text.next() && text.font) out += findGlyphCharacter(*text.font, text.glyph);
    return out;
}

// Growing the list adds unselected entries, so callers may write up to `length` - 1. The callers
// also have to invalidate the object.
TextSelection& selectionOf(DisplayObject& object, int32_t length) {
    if (!object.ext->textSelection) object.setTextSelection(std::make_shared<TextSelection>());
    TextSelection& selection = *object.ext->textSelection;
    selection.selected.resize(length);
    return selection;
}

FloatPoint toPixels(Point p) {
    return {p.x / float(kTwipsPerPixel), p.y / float(kTwipsPerPixel)};
}

}  // namespace

// --- Life

TextSnapshot::Place TextSnapshot::placeOf(const DisplayObject& child) {
    // Depth alone may be shared, so the place also counts the earlier siblings of the same depth:
    // among depths 1, 3, 3, 5 the second 3 becomes {3, 1}. The child must have a parent.
    Place place{child.depth, 0};
    for (const DisplayObject* o = child.parent->firstChild; o != &child; o = o->nextSibling) {
        place.number += o->depth == child.depth;
    }
    return place;
}

DisplayObject* TextSnapshot::childAt(DisplayObject& parent, const Place& place) {
    int32_t number = place.number;
    for (DisplayObject* child = parent.firstChild; child; child = child->nextSibling) {
        // The count goes down only at a matching depth, as `&&` skips the decrement otherwise.
        // Whatever stands at that place now is returned, be it the same object as before or not.
        if (child->depth == place.depth && number-- == 0) return child;
    }
    return nullptr;
}

// The top is held weakly, so the snapshot does not keep the tree alive; forRange() copes with its
// loss.
TextSnapshot::TextSnapshot(DisplayObject& top)
    : GCRootRegion(top.player().gc), player_(top.player()), top_(GC::getWeakRef(&top)) {}

std::unique_ptr<TextSnapshot> TextSnapshot::build(DisplayObject& clip) {
    constexpr size_t kDeepest = 32;
    std::unique_ptr<TextSnapshot> out(new TextSnapshot(topOf(clip)));
    for (DisplayObject* above = &clip; above->parent; above = above->parent) {
        // A clip more than 32 levels below the top gets no snapshot.
        if (out->path_.size() == kDeepest) return nullptr;
        out->path_.push_back(placeOf(*above));
    }
    // Gathered from the clip upwards, but forRange() walks from the top down.
    std::reverse(out->path_.begin(), out->path_.end());

    std::vector<std::pair<Run, std::u16string>> texts;
    for (DisplayObject* child = clip.firstChild; child; child = child->nextSibling) {
        std::u16string text;
        if (isStaticText(*child)) {
            text = readText(*child);
            // A new snapshot starts with nothing selected, even if an earlier one had left a
            // selection.
            child->setTextSelection(nullptr);
        } else if (!child->isTextField() || clip.movieVersion() < 10 ||
                   !text_calls::snapshot(*child, &text)) {
            continue;
        }
        texts.push_back(
            {{placeOf(*child), child->ext->tabIndex, 0, static_cast<int32_t>(text.size())}, text});
    }
    // Texts with the same tab index must keep their order in the display list, hence the stable
    // sort.
    std::stable_sort(texts.begin(), texts.end(),
                     [](const auto& a, const auto& b) { return a.first.tabIndex < b.first.tabIndex; });
    for (auto& [run, text] : texts) {
        // Starts can only be given after sorting. If "abc" has tab index 2 and "de" has 1, the
        // string is "deabc", with "de" at 0 and "abc" at 2.
        run.start = out->charCount();
        out->runs_.push_back(run);
        out->text_ += text;
    }
    return out;
}

TextSnapshot::~TextSnapshot() {
    // While the player closes, the display objects are left alone.
    if (player_.lifetime.closing) return;
    // Takes away the selection this snapshot may have made, and redraws only the texts that had
    // one.
    forRange(0, charCount(), [](DisplayObject& text, const Run&, int32_t, int32_t) {
        if (!text.ext->textSelection) return;
        text.setTextSelection(nullptr);
        text.invalidate();
    });
}

// Calls `use` with each static text that has a part in the range, and with that part.
template <class Use>
void TextSnapshot::forRange(int32_t start, int32_t end, Use use) const {
    auto* clip = top_ ? static_cast<DisplayObject*>(top_->get()) : nullptr;
    for (const Place& place : path_) {
        // Once a place is not found, `clip` stays null for the rest of the path.
        if (clip) clip = childAt(*clip, place);
    }
    // The empty text must leave here: the clamp below would get an upper bound of -1.
    if (!clip || text_.empty()) return;
    const int32_t from = std::clamp(start, 0, charCount() - 1);
    // The end is included, and an end before the start still gives one character: of 10
    // characters, 2 to 4 covers three, 7 to 3 covers just the one at 7. Passing charCount() as the
    // end is cut back to the last.
    const int32_t to = std::min(std::max({start, end, 0}), charCount() - 1);
    for (const Run& run : runs_) {
        // With runs of 5 and 4 characters, the range 3 to 6 gives 3 to 4 in the first and 0 to 1
        // in the second. A run outside the range, or an empty one, ends up with `first` above
        // `last`.
        const int32_t first = std::max(from - run.start, 0), last = std::min(to - run.start, run.length - 1);
        if (first > last) continue;
        DisplayObject* text = childAt(*clip, run.place);
        // Text fields have runs too, so their characters count in positions, but they are not
        // passed to `use`.
        if (text && isStaticText(*text)) use(*text, run, first, last);
    }
}

// --- The text

int32_t TextSnapshot::findText(int32_t start, const std::u16string& pattern, bool caseSensitive) const {
    if (start < 0 || start >= charCount() || pattern.empty()) return -1;
    auto same = [&](char16_t a, char16_t b) {
        return a == b || (!caseSensitive && lowerCaseOf(a) == lowerCaseOf(b));
    };
    // The runs are joined without a separator, so a match may begin in one text and end in the
    // next: "bc" is found at 1 in "ab" followed by "cd".
    const auto found = std::search(text_.begin() + start, text_.end(), pattern.begin(), pattern.end(), same);
    return found == text_.end() ? -1 : static_cast<int32_t>(found - text_.begin());
}

// With a line end between texts, and where a text goes on below.
template <class Take>
std::u16string TextSnapshot::collect(int32_t start, int32_t end, bool withLineEnds, Take take) const {
    std::u16string out;
    forRange(start, end, [&](DisplayObject& object, const Run& run, int32_t first, int32_t last) {
        bool lineEnds = !out.empty();
        StaticTextReader text(object, Matrix());
        while (text.next() && text.index <= last) {
            // The mark is kept over glyphs that are not taken, so a line that begins with skipped
            // ones still gets its break, and several skipped lines give only one. Nothing is put
            // before the first character.
            lineEnds |= text.startsLine && !out.empty();
            if (text.index < first || !take(text)) continue;
            if (lineEnds && withLineEnds) out += u'\n';
            lineEnds = false;
            out += text_[run.start + text.index];
        }
    });
    return out;
}

std::u16string TextSnapshot::getText(int32_t start, int32_t end, bool withLineEnds) const {
    // Line ends have to be read from the texts on the display list, so only static texts still in
    // place contribute. Without them the stored string is enough, and it includes text fields.
    if (withLineEnds) return collect(start, end, true, [](const StaticTextReader&) { return true; });
    if (text_.empty()) return {};
    const int32_t from = std::clamp(start, 0, charCount() - 1);
    // The cast comes before the + 1, so an end of INT32_MAX cannot overflow. A count past the end
    // of the string is cut by substr().
    return text_.substr(from, size_t(std::max({start, end, 0}) - from) + 1);
}

std::u16string TextSnapshot::getSelectedText(bool withLineEnds) const {
    return collect(0, charCount(), withLineEnds, [](const StaticTextReader& text) { return text.selected; });
}

// --- The selection

bool TextSnapshot::getSelected(int32_t start, int32_t end) const {
    bool any = false;
    forRange(start, end, [&](DisplayObject& object, const Run&, int32_t first, int32_t last) {
        const TextSelection* selection = object.ext->textSelection.get();
        // A text without a selection, or with a list too short, counts as not selected there.
        for (int32_t i = first; selection && i <= last && i < int32_t(selection->selected.size()); ++i) {
            any |= selection->selected[i];
        }
    });
    return any;
}

void TextSnapshot::setSelected(int32_t start, int32_t end, bool select) {
    forRange(start, end, [&](DisplayObject& object, const Run& run, int32_t first, int32_t last) {
        std::vector<bool>& selected = selectionOf(object, run.length).selected;
        // `last` is included, while std::fill stops before its end, hence the + 1. The list
        // already has the run's full length.
        std::fill(selected.begin() + first, selected.begin() + last + 1, select);
        object.invalidate();
    });
}

// Gives a selection object even to texts with nothing selected, so that the colour is there for a
// later setSelected().
void TextSnapshot::setSelectColor(uint32_t argb) {
    forRange(0, charCount(), [&](DisplayObject& object, const Run& run, int32_t, int32_t) {
        selectionOf(object, run.length).color = argb;
        object.invalidate();
    });
}

// --- Places

int32_t TextSnapshot::hitTestTextNearPos(double x, double y, double maxDistance) const {
    constexpr double kFarthest = 32767;
    const Point point{truncToInt(x * kTwipsPerPixel), truncToInt(y * kTwipsPerPixel)};
    // The limit is in twips and used squared, so its sign does not matter. With 20 twips to the
    // pixel, a distance of 5 gives 100, and a squared distance of up to 10000 passes.
    const double limit =
        std::fabs(maxDistance) >= kFarthest ? kFarthest : std::trunc(maxDistance * kTwipsPerPixel);
    int32_t nearest = -1, hit = -1;
    int64_t squaredDistance = INT64_MAX;
    forRange(0, charCount(), [&](DisplayObject& object, const Run& run, int32_t, int32_t) {
        // The first text with a hit settles the result; those after it are not searched.
        if (hit >= 0) return;
        // The object's matrix as target puts the glyphs in the space of the clip, where the point
        // is given.
        const NearestGlyph found = findNearestGlyph(object, object.matrix, point);
        if (found.hit >= 0) hit = run.start + found.hit;
        if (found.squaredDistance >= squaredDistance) return;
        squaredDistance = found.squaredDistance;
        nearest = run.start + found.nearest;
    });
    if (hit >= 0) return hit;
    // A limit of 0 accepts direct hits only. When no glyph was near enough to count, the distance
    // is still INT64_MAX and fails the comparison.
    return limit != 0 && static_cast<double>(squaredDistance) <= limit * limit ? nearest : -1;
}

std::vector<TextSnapshot::RunInfo> TextSnapshot::getTextRunInfo(int32_t start, int32_t end) const {
    std::vector<RunInfo> out;
    forRange(start, end, [&](DisplayObject& object, const Run&, int32_t first, int32_t last) {
        StaticTextReader text(object, object.matrix);
        while (text.next() && text.font && text.index <= last) {
            if (text.index < first) continue;
            RunInfo info{fontName(*text.font),
                         text.color,
                         text.indexInLine,
                         text.height / double(kTwipsPerPixel),
                         text.matrix,
                         {},
                         text.selected,
                         false,
                         {}};
            // The glyph matrix holds the scale from font units, height / em. Multiplying by em /
            // height takes it out again: 240 / 1024 times 1024 / 240 leaves 1 for text that is not
            // otherwise scaled. A height of 0 gives a matrix of zeros instead of a division by
            // zero.
            const double em = text.height ? unitsPerEm(*text.font) / double(text.height) : 0;
            info.matrix.set(text.matrix.getA() * em, text.matrix.getB() * em, text.matrix.getC() * em,
                            text.matrix.getD() * em, 0, 0, true);
            // The offset is reported apart from the matrix, in pixels, so the matrix above gets
            // zeros for it.
            info.origin = toPixels({text.matrix.tx, text.matrix.ty});
            Rect box;
            info.hasCorners = findGlyphBox(*text.font, text.glyph, &box);
            for (int i = 0; info.hasCorners && i < 4; ++i) {
                Point corner;
                text.matrix.transformPoint(box.getCorner(i), &corner);
                info.corners[i] = toPixels(corner);
            }
            out.push_back(info);
        }
    });
    return out;
}

// Position comes from `origin`, since the matrix has no offset of its own. A glyph without a box
// reports no corners.
void TextSnapshot::RunInfo::forEachNumber(const std::function<void(const char*, double)>& use) const {
    const std::pair<const char*, double> numbers[] = {{"color", color},
                                                      {"indexInRun", indexInRun},
                                                      {"height", height},
                                                      {"matrix_a", matrix.getA()},
                                                      {"matrix_b", matrix.getB()},
                                                      {"matrix_c", matrix.getC()},
                                                      {"matrix_d", matrix.getD()},
                                                      {"matrix_tx", origin.x},
                                                      {"matrix_ty", origin.y}};
    for (const auto& [name, value] : numbers) use(name, value);
    if (!hasCorners) return;
    // One buffer serves for all corner names: position 6 holds the digit and 7 the axis, giving
    // corner0x, corner0y, corner1x and so on. It is overwritten between calls, so `use` must copy
    // a name it wants to keep.
    char name[] = "corner0x";
    for (const FloatPoint& corner : corners) {
        name[7] = 'x';
        use(name, corner.x);
        name[7] = 'y';
        use(name, corner.y);
        ++name[6];
    }
}
