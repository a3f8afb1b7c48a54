// What text lines take that stay, as those of a book do, beside Pango's: memory with all that belongs to
// them, and the CPU time of making them.
#include <malloc.h>
#include <pango/pangocairo.h>
#include <unistd.h>

#include <fstream>
#include <vector>

#include "bench/measure.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"

namespace {

// The script below has both numbers written out, as add(1000) and as the 560 of createTextLine, so
// a change here has to be made there too.
constexpr int kParagraphs = 1000, kWidth = 560;

// The script traces before it makes the lines and behind them; a first paragraph opens the font.
constexpr const char* kBook = R"(#movie 10
var paragraph:String = "";
while (paragraph.length < 500) paragraph += "The first office of a writer is to find a way, however difficult, to be read. ";
var format:ElementFormat = new ElementFormat(new FontDescription("DejaVu Sans"), 12), lines:Array = [];
function add(count:int):void {
  for (var i:int = 0; i < count; i++) {
    var block:TextBlock = new TextBlock(new TextElement(paragraph, format)), line:TextLine = null;
    while ((line = block.createTextLine(line, 560)) != null) lines.push(line);
  }
}
add(1);
lines = [];
trace("begin");
add(1000);
trace(lines.length);
)";

// Holds totals when it comes from now(), and shares of one line when it comes from since().
struct Usage {
    double milliseconds, bytes;

    static Usage now() {
        // Returns freed heap pages to the system first; otherwise they would still be resident and
        // count as memory of the lines.
        malloc_trim(0);
        long pages[3] = {};  // all, resident, and those of these that are files'
        std::ifstream statistics("/proc/self/statm");
        for (long& number : pages) statistics >> number;
        // With 5,000 pages resident, 1,200 of them from files, and pages of 4,096 bytes, this
        // gives 3,800 * 4,096 = 15,564,800 bytes.
        return {cpuMilliseconds(), double(pages[1] - pages[2]) * double(sysconf(_SC_PAGESIZE))};
    }
    Usage since(const Usage& start, double lines) const {
        return {(milliseconds - start.milliseconds) / lines, (bytes - start.bytes) / lines};
    }
};

// Global because the trace sink is a plain function; run() reads `ours` after the script has
// finished.
Usage begun, ours;

// Called for each trace of the script. "begin" reads as the number 0 and just sets the start; the
// second trace is the count of lines, by which the difference since then is divided.
void note(void*, const char* line) {
    const Usage now = Usage::now();
    if (const int lines = std::atoi(line)) ours = now.since(begun, lines);
    begun = now;
}

Usage pango() {
    PangoContext* const context = pango_font_map_create_context(pango_cairo_font_map_get_default());
    PangoFontDescription* const font = pango_font_description_from_string("DejaVu Sans");
    pango_font_description_set_absolute_size(font, 12 * PANGO_SCALE);
    pango_context_set_font_description(context, font);
    pango_context_set_round_glyph_positions(context, FALSE);
    std::string paragraph;
    // Has to build the same paragraph as the script: the sentence has 78 characters, so seven of
    // them, 546 characters, are the first to reach 500.
    while (paragraph.size() < 500)
        paragraph += "The first office of a writer is to find a way, however difficult, to be read. ";
    int lines = 0;
    const auto add = [&] {
        PangoLayout* const layout = pango_layout_new(context);
        pango_layout_set_width(layout, kWidth * PANGO_SCALE);
        pango_layout_set_text(layout, paragraph.data(), int(paragraph.size()));
        // The count makes Pango do the layout now, and the layout keeps its lines, so their memory
        // is there to be measured.
        lines += pango_layout_get_line_count(layout);
        return layout;
    };
    // The first paragraph opens the font before the measurement starts, as in the script. Its
    // lines are then taken out of the count, since their cost is not in the difference either.
    std::vector<PangoLayout*> layouts{add()};
    lines = 0;
    const Usage start = Usage::now();
    for (int i = 0; i < kParagraphs; ++i) layouts.push_back(add());
    // Taken while the vector still holds the layouts; after the release below there would be no
    // memory left to see.
    const Usage used = Usage::now().since(start, lines);
    for (PangoLayout* const layout : layouts) g_object_unref(layout);
    pango_font_description_free(font);
    g_object_unref(context);
    return used;
}

void run() {
    const odc::Bytes movie = odc::buildMovie(kBook, ".", odc::Language::kOd3).bytes;
    const std::string path = host::folder(host::Folder::kTemporary) + "/book.zmv";
    // The stream is a temporary, so the file is written out and closed at the end of this
    // statement, before the player opens it.
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(movie.data()), std::ssize(movie));
    Application application;
    // Set before the movie is opened, so that neither of the two traces is missed.
    application.globals.traceSink = note;
    application.open(path.c_str());
    // The script has to get to its second trace within this step, or `ours` is still zero when it
    // is printed.
    host::step(1000);
    const Usage theirs = pango();
    printRatio("a kept text line, Pango; bytes", ours.bytes, theirs.bytes, 1);
    printRatio("making it, Pango; us", 1000 * ours.milliseconds, 1000 * theirs.milliseconds, 1.5);
}

}  // namespace

int main() {
    runOnScriptThread(run);
}
