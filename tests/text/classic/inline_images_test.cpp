/*
 * Checks how pictures anchored in a text field push lines aside, move with edits and disappear
 * with their text. A test places a movie, hangs TextImage records on the field's list and then
 * appends text, which loads the pictures first so that the layout finds their clips. Expected
 * places are written out for single cases. The last test instead compares the layout after random
 * edits with a full relayout of the same field. Sizes, alignment and loadByUrl have to be set on a
 * record before the text is appended.
 */
#include "text/classic/inline_images.h"

#include <iterator>
#include <random>
#include <vector>

#include "tests/text/classic/field_test.h"
#include "text/classic/editing/selection.h"
#include "text/classic/image_clips.h"
#include "text/classic/lines/auto_size.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/script_properties.h"
#include "text/classic/text_insertion.h"

namespace {

class InlineImagesTest : public FieldTest {
  protected:
    // The movie offers the same red box of 20 by 16 pixels in two ways, as the clip "pic" and as
    // the exported shape "shape".
    TextField& start(int version) {
        return place({.version = version,
                      .more = "#box red 20 16 FF0000\n#clip pic\n#place red - 1\n#end\n#tag 56 01 00 $red "
                              "\"shape\" 00\n"});
    }
    // The record goes to the end of the list, so the tests add pictures by rising anchor, which is
    // an index into text that may not exist yet. The spacing of 2 on each side makes "pic" take 24
    // by 20 pixels. Its clip is there only after loadImages.
    TextImage& add(const char* source, int32_t anchor, TextImage::Align align = TextImage::kLeft) {
        auto* image = gcNew<TextImage>(player->gc, 0);
        image->source = source;
        image->anchor = anchor;
        image->align = align;
        image->hspace = image->vspace = 2;
        Member<TextImage>* link = &field().images;
        while (*link) link = &(*link)->next;
        *link = image;
        return *image;
    }
    // Hides the inherited append, because the pictures must be loaded before the new text is laid
    // out around them.
    void append(std::u16string_view text) {
        loadImages(field());
        FieldTest::append(text);
    }
    static Point placeOf(const TextImage& image) {
        return {image.clip->matrix.tx / 20, image.clip->matrix.ty / 20};
    }
};

TEST_F(InlineImagesTest, TextFlowsBesideThemAndTheyScrollWithIt) {
    TextField& f = start(8);
    TextImage &left = add("pic", 0), &right = add("pic", 16, TextImage::kRight);
    append(u" aa bb cc dd ee  ff gg hh ii jj kk ll");
    // Beside a picture 80 - 24 = 56 pixels are left, which is seven characters. The first picture
    // is 20 high and so narrows two lines of 16. The second is anchored in the third line and
    // begins below it, at 2 + 3 * 16 = 50, so that line still has its full ten characters.
    EXPECT_EQ(lines(), u" aa bb |cc dd |ee  ff gg |hh ii |jj kk |ll");
    EXPECT_EQ(getCharX(f, 1, 0), 40 + 24 * 20);
    EXPECT_EQ(getCharX(f, 2, 0), 40);
    EXPECT_EQ(placeOf(left), (Point{2, 2}));
    EXPECT_EQ(placeOf(right), (Point{58, 50}));
    EXPECT_EQ(right.mask->depth, right.clip->depth + 10000);

    setScroll(f, 1);
    f.displayObject->invalidate();
    paint();
    EXPECT_EQ(at(60, 47), 0xFF0000u);
    // One line of scrolling moves the right picture from 50 up to 34, so row 49 would still lie
    // within its 16 rows. Only the mask hides it there.
    EXPECT_EQ(at(60, 49), 0xFFFFFFu);  // behind the mask

    // The four characters include anchor 0, so the left picture goes with its clip. The other
    // anchor moves from 16 to 12.
    deleteText(f, 0, 4);
    EXPECT_EQ(f.images, &right);
    EXPECT_EQ(right.anchor, 12);
    EXPECT_EQ(f.displayObject->firstChild, right.clip);
    EXPECT_EQ(getCharX(f, 0, 0), 40);
}

TEST_F(InlineImagesTest, TheLinesBesideADeletedOneTakeItsRoom) {
    TextField& f = start(8);
    add("pic", 0);
    append(u" a\nbb cc dd ee");
    EXPECT_EQ(lines(), u" a\n|bb cc |dd ee");
    deleteText(f, 0, 1);
    // Only the first line was edited, yet the second has to be broken again: it grows from seven
    // characters to ten and now takes "dd" as well.
    EXPECT_EQ(lines(), u"a\n|bb cc dd |ee");
}

TEST_F(InlineImagesTest, TabsBesideThemReachTheSameStops) {
    TextField& f = start(8);
    append(u" a\tb");
    EXPECT_EQ(getCharX(f, 0, 3), 640);
    add("pic", 0);
    loadImages(f);
    relayoutText(f);
    // Stops are counted from the edge of the field and not from the picture. The text now starts
    // at 520 and " a" ends at 840, so the next multiple of 640 is 1280.
    EXPECT_EQ(getCharX(f, 0, 3), 1280);
    deleteText(f, 0, 1);
    EXPECT_EQ(getCharX(f, 0, 2), 640);
}

TEST_F(InlineImagesTest, TheyMoveWithTheTextThatIsEditedBeforeThem) {
    for (const bool wraps : {true, false}) {
        TextField& f = start(8);
        f.setFlag(TextField::kWordWrap, wraps);
        validateLayout(f);
        add("pic", 2);
        add("pic", 7);
        append(u"a\n \nbb\n ccc");
        EXPECT_EQ(getCharX(f, 3, 0), 40 + 24 * 20) << wraps;
        deleteText(f, 2, 4);
        EXPECT_EQ(getCharX(f, 1, 0), 40) << wraps;
        EXPECT_EQ(getCharX(f, 2, 0), 40 + 24 * 20) << wraps;
        setSelection(f, 0, 0);
        insertText(f, u"x\n");
        EXPECT_EQ(getCharX(f, 2, 0), 40) << wraps;
        EXPECT_EQ(getCharX(f, 3, 0), 40 + 24 * 20) << wraps;
    }
}

TEST_F(InlineImagesTest, AnExportedShapeIsOneToo) {
    TextField& f = start(8);
    add("shape", 0, TextImage::kRight);
    append(u" aa");
    paint();
    EXPECT_EQ(at(60, 10), 0xFF0000u);
    deleteText(f, 0, 3);
    EXPECT_FALSE(f.displayObject->firstChild);
}

TEST_F(InlineImagesTest, FromVersion9OnThoseOfOneSideStack) {
    for (int version : {8, 9}) {
        start(version);
        add("pic", 0);
        add("none", 1, TextImage::kRight);
        TextImage& second = add("pic", 2);
        append(u"   a\nb\nc\nd");
        // All three anchors are in the first line. In version 9 the second left picture waits for
        // the end of the first, 20 pixels or 400 twips down. In version 8 it starts one line down,
        // at 320. The one on the right does not matter to either.
        EXPECT_EQ(second.flowY, version == 9 ? 400 : kLine);
    }
}

TEST_F(InlineImagesTest, LoadedContentTakesOrGivesTheSize) {
    TextField& f = start(8);
    f.setAutoSize(TextField::kSizeFromLeft);
    TextImage &free = add("a.png", 0), &sized = add("b.png", 1, TextImage::kRight);
    free.loadByUrl = sized.loadByUrl = true;
    sized.width = 10;
    sized.height = 5;
    append(u"  a");
    // A size of nothing may be reported first and must not spoil the scale. Then 20 by 20 pixels
    // are fitted into 10 by 5, giving 50 and 25 percent. The other picture has no size of its own,
    // so it takes no room until its content reports 30 by 60, which with the spacing becomes 34 by
    // 64.
    onImageLoaded(f, *sized.clip, 0, 0);
    onImageLoaded(f, *sized.clip, 20, 20);
    EXPECT_EQ(sized.clip->xScale, 50);
    EXPECT_EQ(sized.clip->yScale, 25);
    EXPECT_EQ(getCharX(f, 0, 0), 40);
    onImageLoaded(f, *free.clip, 30, 60);
    EXPECT_EQ(updateLayout(f).ymax, 64 * 20);
    EXPECT_EQ(getCharX(f, 0, 0), 40 + 34 * 20);
}

// Only the lines that a change concerns are broken anew, and the pictures keep their room and their places.
TEST_F(InlineImagesTest, EditedTextIsLaidOutAsIfAllOfItWere) {
    // The default seed makes each run repeat the same edits, so the round and step printed on
    // failure are enough to find the case again.
    std::minstd_rand random;
    const auto pick = [&](int below) { return int(random() % unsigned(below)); };
    for (int round = 0; round < 60; ++round) {
        TextField& f = start(8 + round % 3);
        f.setAutoSize(TextField::AutoSize(pick(4)));
        std::u16string text;
        for (int words = pick(60); words > 0; --words) text += pick(5) ? u"word " : u"a\n";
        // Anchors rise by at least one and stay inside the text, so no two pictures share one.
        for (int images = pick(4), at = 0; images > 0 && at < std::ssize(text);
             --images, at += 1 + pick(90)) {
            TextImage& image = add("pic", at, TextImage::Align(pick(2)));
            if (pick(3)) image.width = image.height = 1 + pick(60);
        }
        append(text);
        relayoutText(f);
        const auto looks = [&] {
            std::vector<int64_t> all{getTextHeight(f), updateLayout(f).ymax};
            for (int32_t i = 0; i < f.lineCount(); ++i) all.push_back(int64_t(getCharX(f, i, 0)));
            for (const TextImage* image = f.images; image; image = image->next)
                all.insert(all.end(), {image->flowY, image->clip->matrix.tx, image->clip->matrix.ty});
            return all;
        };
        for (int step = 0; step < 20; ++step) {
            const int32_t at = pick(f.textLength() + 1);
            setSelection(f, pick(2) ? f.textLength() : at, pick(2) ? f.textLength() : at, kNoScroll);
            pick(4) ? void(insertText(f, pick(3) ? u"more words \n" : u"x"))
                    : deleteText(f, at, at + pick(20));
            validateSizeAndLayout(f);
            showChange(f);
            const std::u16string broken = lines();
            const std::vector<int64_t> before = looks();
            relayoutText(f);
            validateSizeAndLayout(f);
            ASSERT_TRUE(broken == lines()) << round << " " << step;
            ASSERT_EQ(before, looks()) << round << " " << step;
        }
    }
}

}  // namespace
