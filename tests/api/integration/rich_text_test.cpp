#include <gtest/gtest.h>

#include "foundation/key_event.h"
#include "tests/media/sound/stage.h"
#include "text/classic/editing/clipboard_text.h"

namespace {

// Each change is traced as the text, and the size of each character.
constexpr const char* kField = R"(#movie 10 100x100 50 od3
    var f:TextField = addChild(new TextField()) as TextField;
    f.type = "input";
    f.useRichTextClipboard = true;
    f.htmlText = "<font size='20'>a &lt;</font><font size='9'> </font>b";
    stage.focus = f;
    f.setSelection(1, 5);
    f.addEventListener("change", function(e:Event):void {
        var sizes:Array = [];
        for (var i:int = 0; i < f.length; i++) sizes.push(f.getTextFormat(i).size);
        trace(f.text + "|" + sizes);
    });
)";

void press(Stage& stage, uint32_t key) {
    stage.player->deliverKeyToFocus({.key = key, .isSpecialKey = true});
}

TEST(RichClipboard, KeepsFormatsAndWhiteSpace) {
    Stage stage(kField);
    stage.play(50);
    press(stage, KeyEvent::kCopyCommand);
    EXPECT_EQ(getClipboardText(), " < b");
    press(stage, KeyEvent::kHome);
    press(stage, KeyEvent::kPasteCommand);
    EXPECT_EQ(stage.trace(), " < ba < b|20,20,9,12,20,20,20,9,12 ");
}

TEST(RichClipboard, PlainTextStandsInForWhatCannotBeRead) {
    Stage stage(kField);
    stage.play(50);
    setClipboardText("plain", "<text><run");
    press(stage, KeyEvent::kPasteCommand);
    const std::string trace = stage.trace();
    EXPECT_NE(trace.find("#2138"), trace.npos) << trace;
    EXPECT_NE(trace.find("aplain|"), trace.npos) << trace;
}

}  // namespace
