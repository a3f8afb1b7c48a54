/*
 * Checks that letters whose bold and italic are made by fontconfig are not cut off at the edges of
 * their line. Rules and a font are added to the process's configuration before the tests run. For
 * four rotations, the same letter is then drawn in a line of its own and in one with a large
 * blank, and the two pictures are compared.
 */
#include <fontconfig/fontconfig.h>

#include "tests/display/drawing/picture_test.h"

namespace {

// Styles that a font does not have are made from its plain letters, as desktops ask for it.
bool addPlainFont() {
    constexpr char kRules[] = R"(<fontconfig>
<match target="font">
  <test name="slant"><const>roman</const></test>
  <test target="pattern" name="slant" compare="not_eq"><const>roman</const></test>
  <edit name="matrix" mode="assign"><times><name>matrix</name>
    <matrix><double>1</double><double>0.2</double><double>0</double><double>1</double></matrix></times></edit>
</match>
<match target="font">
  <test name="weight" compare="less_eq"><const>medium</const></test>
  <test target="pattern" name="weight" compare="more_eq"><const>bold</const></test>
  <edit name="embolden" mode="assign"><bool>true</bool></edit>
</match>
</fontconfig>)";
    // The font is added only if the rules were accepted. Either failure gives false, which the
    // test reports before it draws anything.
    return FcConfigParseAndLoadFromMemory(FcConfigGetCurrent(), reinterpret_cast<const FcChar8*>(kRules),
                                          FcTrue) &&
           FcConfigAppFontAddFile(nullptr, reinterpret_cast<const FcChar8*>(
                                               "/usr/share/fonts/opentype/cantarell/Cantarell-Regular.otf"));
}
const bool hasPlainFont = addPlainFont();  // installed fonts are listed once in a process

// A large blank behind it gives a line more room than its letters need.
TEST_F(PictureTest, LettersOfMadeStylesAreSeenWhole) {
    ASSERT_TRUE(hasPlainFont);
    for (const std::string rotation : {"0", "90", "180", "270"}) {
        show(R"(#movie 10 600x1200 12 od3
function line(blank:String):TextLine {
  var parts:* = new <ContentElement>[
      new TextElement("\u2030", new ElementFormat(new FontDescription("Cantarell", "bold", "italic"), 150)),
      new TextElement(blank, new ElementFormat(new FontDescription("DejaVu Sans"), 300))];
  return new TextBlock(new GroupElement(parts), null, null, "rotate)" +
                 rotation + R"(").createTextLine(null, 10000);
}
for each (var blank:String in ["", "\u00A0"]) {
  var shown:TextLine = line(blank);
  shown.x = 300;
  shown.y = blank ? 900 : 300;
  addChild(shown);
}
)",
             600, 1200);
        int ink = 0, differ = 0;
        for (int i = 0; i < 600 * 600; ++i) {
            // The lines stand at y = 300 and y = 900, so each pixel of the upper half has its twin
            // 600 rows further down.
            const uint32_t alone = at(i % 600, i / 600), inRoom = at(i % 600, i / 600 + 600);
            ink += inRoom != 0xFFFFFF;
            differ += alone != inRoom;
        }
        // Two empty halves would be equal as well, so enough of the letter must be there.
        EXPECT_GT(ink, 1000) << rotation;
        EXPECT_EQ(differ, 0) << rotation;
    }
}

}  // namespace
