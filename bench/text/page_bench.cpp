// What a frame costs while a page of 48 lines in device fonts moves, fades or grows, in the text engine
// beside plain fields, and while a long help text moves behind a mask beside a short one. CPU milliseconds,
// best of the frames.
#include <fstream>
#include <map>

#include "bench/measure.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"

namespace {

// Each of the eight pages is shown for 20 frames, then the round starts again. A frame's handler
// ends with the trace "-", and the next one begins with the name of the page just shown, so the
// time between the two is that of the frame outside the handler. Frame 45 fades lines, kind 2,
// with alpha 1 - 5 / 40 = 0.875. The growing pages take their scale from the running frame number,
// so a later round does not repeat sizes: frame 80 has 1.04, frame 240 has 1.12.
constexpr const char* kPages = R"(#movie 10 600x900
var text:String = "The quick brown fox jumps over the lazy dog while the band plays on and on, 1234";
var lines:Sprite = new Sprite(), fields:Sprite = new Sprite();
for (var i:int = 0; i < 48; i++) {
  var line:TextLine = new TextBlock(new TextElement(text, new ElementFormat(new FontDescription("_sans"), 14))).createTextLine(null, 1000);
  line.y = 18 * i + 16;
  lines.addChild(line);
  var field:TextField = new TextField();
  field.setNewTextFormat(new TextFormat("_sans", 14));
  field.text = text;
  field.width = 600;
  field.height = 20;
  field.y = 18 * i;
  fields.addChild(field);
}
function help(count:int):Sprite {
  var field:TextField = new TextField(), page:Sprite = new Sprite(), hole:Shape = new Shape(), all:Array = [];
  while (all.length < count) all.push(text);
  field.autoSize = "left";
  field.text = all.join("\n");
  hole.graphics.beginFill(0);
  hole.graphics.drawRect(0, 0, 400, 300);
  page.addChild(field);
  page.addChild(hole);
  field.mask = hole;
  return page;
}
var pages:Array = [lines, fields, lines, fields, lines, fields, help(300), help(24000)];
var names:Array = ["lines move", "fields move", "lines fade", "fields fade", "lines grow", "fields grow", "short help", "long help"], frame:int = 0;
addEventListener("enterFrame", function(e:Event):void {
  if (frame) trace(names[int((frame - 1) / 20) % 8]);
  var kind:int = int(frame / 20) % 8, page:Sprite = pages[kind];
  while (numChildren) removeChildAt(0);
  addChild(page);
  page.x = kind < 2 ? frame % 20 * 0.35 : 0;
  page.alpha = kind < 2 || kind > 3 ? 1 : 1 - frame % 20 / 40;
  page.scaleX = page.scaleY = kind < 4 || kind > 5 ? 1 : 1 + frame / 2000;
  if (kind > 5) page.getChildAt(0).y = -frame % 20 - 100;
  frame++;
  trace("-");
});
)";

// CPU time at the end of the last trace; note() measures from here.
double started;
// Least time by page name. The keys are the names in the script, and run() looks them up by the
// same spelling.
std::map<std::string, double> best;

// Reads the clock before anything else, so that the handling of the line is not counted.
void note(void*, const char* line) {
    const double used = cpuMilliseconds() - started;
    // Cuts off the last character, the line's end, so that "-" and the names compare equal. The
    // line must therefore not be empty.
    const std::string name(line, std::char_traits<char>::length(line) - 1);
    // The test for presence has to come first: indexing a missing name would insert 0, and no time
    // is less than that.
    if (name != "-" && (!best.contains(name) || used < best[name])) best[name] = used;
    // Read anew, so that the work on the map does not fall into the next span.
    started = cpuMilliseconds();
}

void run() {
    const odc::Bytes movie = odc::buildMovie(kPages, ".", odc::Language::kOd3).bytes;
    const std::string path = host::folder(host::Folder::kTemporary) + "/pages.zmv";
    // The temporary stream closes the file at the end of the statement, before it is opened below.
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(movie.data()), std::ssize(movie));
    Application application;
    application.globals.traceSink = note;
    application.open(path.c_str());
    // Has to last until each of the eight pages has been shown and named; a name that was never
    // traced would be read from the map as 0.
    host::step(15000);
    printRatio("a page of lines moves, plain fields", best["lines move"], best["fields move"], 1);
    printRatio("a page of lines fades, plain fields", best["lines fade"], best["fields fade"], 1);
    printRatio("a page of lines grows, plain fields", best["lines grow"], best["fields grow"]);
    printRatio("24,000 lines move behind a mask, 300", best["long help"], best["short help"], 2);
}

}  // namespace

int main() {
    runOnScriptThread(run);
}
