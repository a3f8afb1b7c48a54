// Static texts as scripts read and select them.
#include "display/text_snapshot.h"

#include "display/static_text.h"
#include "tests/display/drawing/picture_test.h"

namespace {

// A font with the letters A, B and c, in a size of 40 pixels: boxes of 23 by 20 that stand on the base line.
// One text is "AB" with "c" below it, the other one "cA".
constexpr char kTexts[] = R"(#movie 8 80x60 12
#tag 48 $font 80 01 01 46 03 00 08 00 08 00 08 00 23 00 10 16 00 00 00 00 1F A0 00 1F C0 1F 40 80 00 00 3E 80 00 01 00 7D FE 00 00 00 00 41 42 63 00 02 00 00 00 00 58 02 58 02 58 02 00 00 00 00 00
#tag 33 $first 80 00 00 32 00 00 00 25 80 00 08 10 8F $font FF 00 00 FF 00 00 20 03 20 03 02 00 01 90 01 01 90 83 00 00 80 07 01 02 01 90 00
#tag 33 $second 80 00 00 32 00 00 00 25 80 00 08 10 8F $font FF 00 00 FF 00 00 20 03 20 03 02 02 01 90 00 01 90 00
#clip page
#place second - 3 0 200
#place first - 5
#end
#place page - 1
)";

// A page with two texts and a snapshot of it. The five characters count through both: A, B and c
// are 0 to 2, the second text's c and A are 3 and 4.
class SnapshotTest : public PictureTest {
  protected:
    void SetUp() override {
        show(kTexts);
        page = player->child(1);
        page->firstChild->setTabIndex(1);  // so it comes after the one without
        snapshot = TextSnapshot::build(*page);
        ASSERT_TRUE(snapshot);
    }
    // The snapshot goes before the fixture is destroyed, as letting it go also takes its selection
    // off the page.
    void TearDown() override { snapshot.reset(); }

    DisplayObject* page = nullptr;
    std::unique_ptr<TextSnapshot> snapshot;
};

TEST_F(SnapshotTest, ReadsAndFinds) {
    const TextSnapshot& s = *snapshot;
    EXPECT_EQ(s.charCount(), 5);
    // Both ends of a range count, and they are cut to what is there. An end before the start still
    // gives one character, and a start of 9 gives the last.
    EXPECT_EQ(s.getText(0, 100, false), u"ABccA");
    EXPECT_EQ(s.getText(-5, 100, true), u"AB\nc\ncA");
    EXPECT_EQ(s.getText(2, 0, false), u"c");
    EXPECT_EQ(s.getText(9, 0, false), u"A");
    EXPECT_EQ(s.findText(0, u"CA", false), 3);
    EXPECT_EQ(s.findText(0, u"CA", true), -1);
    EXPECT_EQ(s.findText(1, u"A", true), 4);
    EXPECT_EQ(s.findText(5, u"A", true), -1);
    EXPECT_EQ(s.findText(0, u"", true), -1);
    // What has gone answers no more.
    page->removeChildAtDepth(5);
    // The plain characters are still known after the first text has gone, but with line breaks
    // only the text that is left answers.
    EXPECT_EQ(s.getText(0, 4, false), u"ABccA");
    EXPECT_EQ(s.getText(0, 4, true), u"cA");
    player->rootMovie->displayObject->removeChildAtDepth(1);
    EXPECT_EQ(s.getText(0, 4, true), u"");
}

TEST_F(SnapshotTest, SelectionShowsUntilTheSnapshotGoes) {
    snapshot->setSelected(1, 3, true);
    EXPECT_TRUE(snapshot->getSelected(3, 10));
    EXPECT_FALSE(snapshot->getSelected(4, 10));
    EXPECT_FALSE(snapshot->getSelected(0, 0));
    EXPECT_EQ(snapshot->getSelectedText(true), u"B\nc\nc");
    snapshot->setSelectColor(0xFF00FF00);
    paint();
    // A pixel in the box of the B, which is character 1 and so selected. Its box ends at 43.4 and
    // begins at y=20.
    EXPECT_EQ(at(42, 21), 0x00FF00u);
    snapshot.reset();
    paint();
    EXPECT_EQ(at(42, 21), 0xFFFFFFu);
}

TEST_F(SnapshotTest, KnowsWhereCharactersAre) {
    const TextSnapshot& s = *snapshot;
    EXPECT_EQ(s.hitTestTextNearPos(10, 30, 0), 0);
    EXPECT_EQ(s.hitTestTextNearPos(35, 30, 0), 1);
    // The second text lies 200 lower, outside the stage, but is found all the same.
    EXPECT_EQ(s.hitTestTextNearPos(35, 230, 0), 4);
    EXPECT_EQ(s.hitTestTextNearPos(70, 30, 0), -1);
    // From 70 to the end of the B at 43.4 are 26.6 pixels: too far for 10, near enough for 50.
    EXPECT_EQ(s.hitTestTextNearPos(70, 30, 10), -1);
    EXPECT_EQ(s.hitTestTextNearPos(70, 30, 50), 1);

    const auto info = s.getTextRunInfo(1, 1);
    ASSERT_EQ(info.size(), 1u);
    EXPECT_EQ(info[0].font, "F");
    EXPECT_EQ(info[0].color, 0xFFFF0000u);
    EXPECT_EQ(info[0].indexInRun, 1);
    EXPECT_EQ(info[0].height, 40);
    EXPECT_FLOAT_EQ(info[0].matrix.fa, 1);
    // The B starts 20 to the right on the base line at 40. Being 20 high and 23.4 wide, its box
    // has its top at 20 and its right edge at 43.4.
    EXPECT_EQ(info[0].origin.x, 20);
    EXPECT_EQ(info[0].origin.y, 40);
    ASSERT_TRUE(info[0].hasCorners);
    EXPECT_EQ(info[0].corners[0].y, 20);
    EXPECT_NEAR(info[0].corners[2].x, 43.4, 0.1);
}

}  // namespace
