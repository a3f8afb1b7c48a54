#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>

#include "foundation/geometry/quad_curve.h"
#include "foundation/geometry/rect.h"

class RasterTarget;

// Writes a document for a printer: PostScript, page after page. Coordinates are dots of the printer, from the
// paper's upper left corner, y running down.
//
// Its comments follow the Document Structuring Conventions: print servers go by them when they put several
// pages on a sheet, turn their order round or leave some out. Sheets lie in the printer as they do for every
// other document, so what is read in landscape is turned on them.
//
// A path is newPath(), then moveTo() for each outline with its lines and curves, closePath(), and what is to
// be done with it. Outlines close by themselves, but for those that are stroked.
class PostScript {
  public:
    struct Paper {
        int32_t width = 0, height = 0;
        double dotsPerInch = 0;
        int quarterTurns = 0;  // to the left; after an odd number the sheet is as high as this is wide
    };

    explicit PostScript(const Paper& paper) : paper_(paper) {}
    bool open(const std::string& path);         // and begins the document
    bool finish();                              // false when anything could not be written
    bool hasFailed() const { return failed_; }  // something could not be written

    void beginPage();
    void endPage();
    int pageCount() const { return pageCount_; }

    void save() { write("gsave \n"); }
    void restore() { write("grestore\n"); }

    enum class Use { kFill, kStroke, kClip };
    void newPath(Use use);
    void moveTo(Point point);
    void lineTo(Point point);
    void curveTo(const QuadCurve& curve);  // from where the path has come to
    void closePath();

    bool nonZeroWinding = false;  // else holes are what an even number of outlines surrounds
    void clip() { write(nonZeroWinding ? "clip\n" : "eoclip\n"); }
    void clipToStroke(int width);           // to the line that stroke() would draw
    void unclip() { write("initclip\n"); }  // until restore(): the whole paper
    void fill(uint32_t rgb);
    void stroke(int width, uint32_t rgb);

    void fillPage(Point size, uint32_t rgb);  // and keeps everything that follows inside

    struct Picture {
        int32_t width, height;
        // Pixels with an alpha below 128 leave what lies below as it is.
        bool hasHoles;
        // Asked for as many 32-bit pixels, from that row on, as it likes to give; null: it cannot.
        std::function<const RasterTarget*(int32_t row)> pixelsFrom;
    };
    void image(const Rect& place, const Picture& picture);  // stretched over the rectangle

  private:
    struct Close {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };

    void write(std::string_view text);
    void flush();
    void writeNumbers(std::initializer_list<int32_t> numbers);  // at most six, each with a blank behind it
    void writeFixed(int64_t value);                             // 16.16
    void writeColor(uint32_t rgb);
    void writePixels(const Picture& picture);

    const Paper paper_;
    std::unique_ptr<std::FILE, Close> file_;
    std::string pending_;  // still to be written
    bool failed_ = false;
    int pageCount_ = 0;
    Use use_ = Use::kFill;
    bool hasSegment_ = false;  // of the path: an outline is open
};
