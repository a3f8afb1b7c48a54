/*
 * Paints text by laying the coverage images of glyphs, each in its own colour, onto a run of
 * colours. addGlyph() collects entries, joinPass() orders them by their top row, and composite()
 * then works row by row, with beginRow() keeping the glyphs that matter for the current rows.
 * Images are made on first use, under the list's mutex. The two fill kinds at the end share all
 * this and differ in how they treat blend modes and the colour below.
 */
#include "raster/fills/glyph_fill.h"

#include <emmintrin.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <tuple>

#include "raster/kernels/texel.h"
#include "raster/scan/band_painter.h"
#include "raster/scan/compositing.h"

namespace {

// One colour onto another, each lane with its own coverage: d + ((s - (d * alpha >> 8)) * coverage >> 8).
class GlyphInk {
  public:
    explicit GlyphInk(uint32_t argb)
        : color_(widen(argb)), alpha_(_mm_set1_epi16(static_cast<int16_t>(argb >> 24))) {}

    // The ink colour is added without a factor for alpha, so it must already be multiplied by it.
    // With s = 255, alpha 255, d = 100 and coverage 128, the gain is 255 - 99 = 156 and the result
    // 100 + 78 = 178. Dark ink on light ground gives a negative gain, which is why the upper half
    // is taken from a signed product.
    void apply(__m128i coverage, ColorQuad* color) const {
        const __m128i below = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(color));
        const __m128i gain = _mm_sub_epi16(color_, _mm_srli_epi16(_mm_mullo_epi16(below, alpha_), 8));
        // Both times 16: the upper half of the product is then the product / 256.
        const __m128i part = _mm_mulhi_epi16(_mm_slli_epi16(gain, 4), _mm_slli_epi16(coverage, 4));
        storeQuad(color, _mm_add_epi16(below, part));
    }

  private:
    __m128i color_, alpha_;
};

void inkGrey(const GlyphInk& ink, const uint8_t* coverage, int count, ColorQuad* colors) {
    for (int i = 0; i < count; ++i)
        if (coverage[i]) ink.apply(_mm_set1_epi16(coverage[i]), colors + i);
}

void inkColors(const GlyphInk& ink, const uint8_t* pixels, int count, ColorQuad* colors) {
    for (int i = 0; i < count; ++i) {
        const uint32_t coverage = load32(pixels + 4 * i);
        // A top byte above 0 says how many further pixels are empty besides this one. A 3 at pixel
        // 5 moves i to 8, and the loop's own step goes on to 9. This may pass the end of the run,
        // which just ends the loop.
        if (const uint32_t empty = coverage >> 24) {
            i += static_cast<int>(empty);
        } else {
            ink.apply(widen(coverage), colors + i);  // the alpha lane is not covered
        }
    }
}

}  // namespace

void GlyphFillData::addGlyph(const GlyphEntry& glyph, const GlyphStyle& style) {
    // The first glyph after a joined pass starts a new list. The styles stay, so their numbers
    // remain valid.
    if (isPrepared_) {
        isPrepared_ = false;
        list_->glyphs.clear();
    }
    std::vector<GlyphStyle>& styles = list_->styles;
    const auto known = std::find(styles.begin(), styles.end(), style);
    // Taken before push_back(), which may invalidate the iterator. For a new style this is already
    // the index it will get.
    const size_t number = static_cast<size_t>(known - styles.begin());
    if (known == styles.end()) styles.push_back(style);
    list_->glyphs.push_back(glyph);
    list_->glyphs.back().style = number;
}

void GlyphFillData::joinPass() {
    if (isPrepared_) return;
    isPrepared_ = true;
    const std::vector<GlyphEntry>& glyphs = list_->glyphs;
    auto& byTop = list_->byTop;
    byTop.clear();
    // Holds indices and not pointers, and leaves the glyphs themselves in the order in which they
    // were added.
    for (uint32_t i = 0; i < glyphs.size(); ++i) byTop.push_back({glyphs[i].top, i});
    std::sort(byTop.begin(), byTop.end(), [](const auto& a, const auto& b) { return a.top < b.top; });
    forgetRow();
}

void GlyphFillData::forgetRow() {
    active_.clear();
    // An empty range of rows, so the next beginRow() collects anew for whatever row it gets.
    firstRow_ = endRow_ = 0;
    ended_ = 0;
}

void GlyphFillData::clear() {
    list_->glyphs.clear();
    list_->byTop.clear();
    list_->styles.clear();
    forgetRow();
    isPrepared_ = false;
}

void GlyphFillData::beginRow(int32_t row) {
    // Between firstRow_ and endRow_ no further glyph starts, so the active ones can stay. With
    // tops 10 and 30, a call for row 12 serves rows 12 to 29. Glyphs that end in between remain
    // active, and composite() passes over them by their image height.
    if (row >= firstRow_ && row < endRow_) return;
    // ended_ counts leading glyphs that lie wholly above the row, which holds only while rows
    // increase. Going back up starts the search from the first glyph.
    if (row < firstRow_) ended_ = 0;
    active_.clear();
    firstRow_ = row;
    endRow_ = INT_MAX;
    // Held while images are rendered into the shared entries, so that two threads cannot fill the
    // same one. active_ keeps plain pointers to those images, so the entries must keep them while
    // rows are painted.
    std::lock_guard lock(list_->mutex);
    const std::vector<GlyphList::Top>& byTop = list_->byTop;
    std::vector<GlyphEntry>& glyphs = list_->glyphs;
    while (ended_ < byTop.size() && glyphs[byTop[ended_].glyph].bottom < row) ++ended_;
    for (size_t i = ended_; i < byTop.size(); ++i) {
        if (byTop[i].top > row) {
            endRow_ = byTop[i].top;
            break;
        }
        GlyphEntry& glyph = glyphs[byTop[i].glyph];
        if (!glyph.image && list_->renderer) list_->renderer->renderGlyph(*list_, &glyph);
        if (!glyph.image) continue;
        active_.push_back({glyph.left, glyph.right, glyph.top, 0, glyph.color, glyph.image.get()});
    }
    std::sort(active_.begin(), active_.end(), [](const Active& a, const Active& b) {
        return std::tie(a.left, a.right) < std::tie(b.left, b.right);
    });
    // The largest right edge so far never decreases in this order, which composite() needs for its
    // binary search; the right edges alone may. Edges 50, 20 and 60 become 50, 50 and 60.
    int32_t farthest = INT_MIN;
    for (Active& glyph : active_) glyph.farthestRight = farthest = std::max(farthest, glyph.right);
}

void GlyphFillData::composite(int32_t row, int x0, int x1, ColorQuad* colors) {
    beginRow(row);
    auto glyph = std::partition_point(active_.begin(), active_.end(),
                                      [&](const Active& a) { return a.farthestRight <= x0; });
    // Glyphs after the found one may still end before x0, as only the running maximum was
    // searched. Their count comes out at 0 or less and they are skipped.
    for (; glyph != active_.end() && glyph->left < x1; ++glyph) {
        const GlyphImage& image = *glyph->image;
        const int32_t line = row - glyph->top;
        const int skipped = std::max(x0 - glyph->left, 0);
        const int start = std::max(glyph->left, x0);
        const int count = std::min(x1 - start, image.width - skipped);
        if (line < 0 || line >= image.height || count <= 0) continue;
        const size_t offset =
            static_cast<size_t>(image.height - 1 - line) * image.width + static_cast<size_t>(skipped);
        const GlyphInk ink(glyph->color);
        if (image.hasColors) {
            inkColors(ink, image.pixels.data() + 4 * offset, count, colors + (start - x0));
        } else {
            inkGrey(ink, image.pixels.data() + offset, count, colors + (start - x0));
        }
    }
}

namespace {

void lcdGlyphColorRun(FillColorRecord& fill, const BandPainter& painter, int x0, int x1, ColorQuad* colors) {
    fill.data<GlyphFillData>().composite(painter.destY, x0, x1, colors);
}

void glyphColorRunBlended(FillColorRecord& fill, const BandPainter& painter, int x0, int x1,
                          ColorQuad* colors) {
    auto& data = fill.data<GlyphFillData>();
    if (fill.blendMode <= kBlendNormal) return data.composite(painter.destY, x0, x1, colors);
    // Must start out empty, because composite() adds to what is there. The text is gathered here
    // first so that the blend mode is applied once to the whole run.
    alignas(64) ColorQuad source[kSpanPixels] = {};
    data.composite(painter.destY, x0, x1, source);
    compositeRun(fill, source, colors, x1 - x0);
}

// What lies below is in fill.color.
void lcdGlyphColorAt(FillColorRecord& fill, const BandPainter& painter, int x) {
    fill.data<GlyphFillData>().composite(painter.destY, x, x + 1, &fill.color);
}

void glyphColorAt(FillColorRecord& fill, const BandPainter& painter, int x) {
    // Starts from an empty colour, so the result is the text alone, whereas the LCD form mixes it
    // with the colour below.
    fill.color = ColorQuad();
    lcdGlyphColorAt(fill, painter, x);
}

std::unique_ptr<FillData> newData(const Raster&) {
    return std::make_unique<GlyphFillData>();
}

void releaseGlyphCache(FillColorRecord& fill) {
    // Empties the glyph list too, so after releaseCache() the glyphs have to be added again.
    fill.data<GlyphFillData>().clear();
}

std::unique_ptr<FillData> copyForWorker(const FillColorRecord& original, FillColorRecord&) {
    return original.data<GlyphFillData>().copyForThread();
}

void joinPass(FillColorRecord& fill) {
    fill.data<GlyphFillData>().joinPass();
}

template <ColorRunProc run>
bool prepareGlyphFill(FillColorRecord& fill) {
    if (fill.blendMode == kBlendOpaque) fill.blendMode = kBlendNormal;  // there is something between letters
    // A SpanProc serves opaque fills only, so text is painted through colour runs.
    fill.spanProc = nullptr;
    fill.colorRunProc = run;
    return true;
}

}  // namespace

const FillKind lcdGlyphFill = {.newData = newData,
                               .prepare = prepareGlyphFill<lcdGlyphColorRun>,
                               .releaseCache = releaseGlyphCache,
                               .copyForWorker = copyForWorker,
                               .joinPass = joinPass,
                               .colorAt = lcdGlyphColorAt,
                               .blendedRun = lcdGlyphColorRun};

const FillKind glyphFill = {.newData = newData,
                            .prepare = prepareGlyphFill<glyphColorRunBlended>,
                            .releaseCache = releaseGlyphCache,
                            .copyForWorker = copyForWorker,
                            .joinPass = joinPass,
                            .colorAt = glyphColorAt,
                            .blendedRun = glyphColorRunBlended};
