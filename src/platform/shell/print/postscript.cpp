/*
 * Turns drawing calls into PostScript text, gathers it in pending_ and hands it to the file in
 * larger pieces. open() must come before everything else and finish() after everything, with each
 * page's drawing between beginPage() and endPage(), which set and drop its coordinate system. A
 * write that fails only sets failed_, so callers may draw on and ask afterwards. Pixels take a
 * longer way: they are packed with zlib, spelled as letters by LetterWriter and put behind the
 * IMAGE operator, where the filters of the prolog undo both.
 */
#include "platform/shell/print/postscript.h"

#include <zlib.h>

#include <array>
#include <charconv>
#include <cmath>
#include <limits>
#include <utility>

#include "foundation/numbers.h"
#include "platform/host/print.h"
#include "raster/raster_target.h"

namespace {

// RECT takes its numbers from the stack, hence last one first. TEXT keeps the letter filter in
// b_text so that IMAGE can empty it up to its end mark once the pixels are read; otherwise the
// interpreter would take leftover letters for commands.
constexpr std::string_view kProlog = R"(%%BeginProlog
/CT { curveto } def
/LT { lineto } def
/MT { moveto } def
/RMT { rmoveto } def
/NP { newpath } def
/CP { closepath } def
/RGB { setrgbcolor } def
/RECT { % x1 y1 x2 y2
  /b_y2 exch def /b_x2 exch def /b_y1 exch def /b_x1 exch def
  NP
  b_x1 b_y1 MT
  b_x2 b_y1 LT
  b_x2 b_y2 LT
  b_x1 b_y2 LT
  CP
} def
/TEXT { % the encoded bytes behind the next IMAGE
  /b_text currentfile /ASCII85Decode filter def
  b_text /FlateDecode filter
} def
/IMAGE { image b_text flushfile } def
%%EndProlog
)";

// Bytes as letters: five for each four. Lines begin with a blank, as those with a "%%" would mean something.
class LetterWriter {
  public:
    explicit LetterWriter(std::string& out) : out_(out) { out_ += ' '; }

    // The first byte becomes the highest of the word: 0, 0, 0, 1 make the word 1 and the letters
    // !!!!".
    void put(uint8_t byte) {
        word_ = word_ << 8 | byte;
        if (++count_ == kBytes) encode();
    }
    // One to three bytes left over are filled up with zeros, and only one letter more than there
    // were bytes is kept: a last byte 255 gives "rr". Such a group must not shrink to a "z", which
    // stands for four whole bytes, so encode() is told that it is not whole.
    void end() {
        if (const int last = count_) {
            word_ <<= 8 * (kBytes - last);
            const size_t begin = out_.size();
            encode(false);
            out_.resize(begin + size_t(last) + 1);
        }
        out_ += "~>\n";
    }

  private:
    static constexpr int kBytes = 4, kLetters = 5, kBase = 85;

    void encode(bool isWhole = true) {
        constexpr int kWordsInLine = 15;
        if (isWhole && word_ == 0) {
            out_ += 'z';
        } else {
            std::array<char, kLetters> letters;
            // Digits come out lowest first, so the letters are filled from the back. Five are
            // enough, as 85 to the fifth is more than 32 bits can hold.
            for (int i = kLetters; i-- > 0; word_ /= kBase) letters[size_t(i)] = char('!' + word_ % kBase);
            out_.append(letters.data(), letters.size());
        }
        word_ = 0;
        count_ = 0;
        if (isWhole && ++words_ % kWordsInLine == 0) out_ += "\n ";
    }

    std::string& out_;
    uint32_t word_ = 0;
    int count_ = 0, words_ = 0;
};

}  // namespace

// --- The document

bool PostScript::open(const std::string& path) {
    file_.reset(std::fopen(path.c_str(), "w"));
    if (!file_) return false;
    // The number of pages is known only in finish(), which writes it into the trailer.
    write("%!PS-Adobe-3.0\n%%Pages: (atend)\n%%LanguageLevel: 3\n%%BoundingBox: 0 0 ");
    auto points = [this](int32_t dots) { return dots * host::kPointsPerInch / paper_.dotsPerInch; };
    double width = points(paper_.width), height = points(paper_.height);
    // paper_ is as the page is read, but the box and PageSize describe the sheet as it lies in the
    // printer. The box is rounded up to whole points: 4960 dots at 600 to the inch are 595.2
    // points and become 596, while PageSize keeps the fraction.
    if (paper_.quarterTurns % 2) std::swap(width, height);
    writeNumbers({int(std::ceil(width)), int(std::ceil(height))});
    if (paper_.quarterTurns == 1)
        write("\n%%Orientation: Landscape");  // for those who look at it on a screen
    write("\n%%EndComments\n");
    write(kProlog);
    write("%%BeginSetup\n<</PageSize [");
    writeFixed(roundToInt64(width * 0x10000));
    write(" ");
    writeFixed(roundToInt64(height * 0x10000));
    write("]>> setpagedevice\n%%EndSetup\n");
    // This text is usually still pending, so a full disk shows only at a later flush.
    return !failed_;
}

bool PostScript::finish() {
    write("%%Trailer\n%%Pages: " + std::to_string(pageCount_) + "\n%%EOF\n");
    flush();
    // Closing may be what first reports a failed write, so its result counts, too. The pointer is
    // released so that the file is not closed twice; nothing may be written afterwards.
    failed_ |= std::fclose(file_.release()) != 0;
    return !failed_;
}

void PostScript::beginPage() {
    const std::string number = std::to_string(++pageCount_), dots = std::to_string(int(paper_.dotsPerInch));
    write("%%Page: " + number + " " + number + "\nnewpath initclip\n");
    const int turns = paper_.quarterTurns;
    if (turns) write(std::to_string(90 * turns) + " rotate ");
    write("1 -1 scale 72 " + dots + " div 72 " + dots + " div scale\n");
    // Brings the page's upper left corner to where the turn needs it. Without a turn, dot (0, 0)
    // has to land a page height above the sheet's lower edge. After one turn to the left, dot (x,
    // y) lies y from the left edge and x above the lower one, so nothing is moved. The showpage of
    // endPage() resets all this, so turns and scales do not add up over the pages.
    writeNumbers({turns >= 2 ? -paper_.width : 0, turns == 0 || turns == 3 ? -paper_.height : 0});
    write("translate\n");
}

void PostScript::endPage() {
    write("showpage\n");
    // Whoever asks hasFailed() after a page thus learns about the whole of it.
    flush();
}

// --- Numbers

void PostScript::write(std::string_view text) {
    constexpr size_t kEnough = 1 << 16;
    pending_ += text;
    if (pending_.size() >= kEnough) flush();
}

void PostScript::flush() {
    failed_ |= std::fwrite(pending_.data(), 1, pending_.size(), file_.get()) != pending_.size();
    pending_.clear();
}

void PostScript::writeNumbers(std::initializer_list<int32_t> numbers) {
    // The longest number, -2147483648, has 11 characters. The buffer holds six because curveTo()
    // needs three points.
    constexpr size_t kLongest = 12;  // with a sign and a blank
    char text[6 * kLongest];
    char* end = text;
    for (const int32_t number : numbers) {
        end = std::to_chars(end, text + sizeof text, number).ptr;
        *end++ = ' ';
    }
    write({text, size_t(end - text)});
}

void PostScript::writeFixed(int64_t value) {
    constexpr int kMostDigits = 5;
    const uint64_t size = uint64_t(std::abs(value));
    std::string text = (value < 0 ? "-" : "") + std::to_string(size >> 16);
    uint32_t fraction = size & 0xFFFF;
    if (fraction) text += '.';
    // Each round moves the next decimal digit above bit 16: 0x18000 leaves the fraction 0x8000,
    // which times ten is 0x50000, so "1.5" is written. Later digits are cut off; five still tell
    // neighbouring values apart.
    for (int digits = 0; fraction && digits < kMostDigits; ++digits) {
        fraction *= 10;
        text += char('0' + (fraction >> 16));
        fraction &= 0xFFFF;
    }
    write(text);
}

void PostScript::writeColor(uint32_t rgb) {
    for (const int shift : {16, 8, 0}) {
        // Scales 0 to 255 to 0 to 1 in 16.16, reckoned with one bit more, which then rounds: 255
        // gives exactly 1, and 128 gives 32897, written as 0.50196.
        const uint32_t twice = ((rgb >> shift & 255) << 17) / 255;
        writeFixed((twice >> 1) + (twice & 1));
        write(" ");
    }
    write("RGB\n");
}

// --- Paths

void PostScript::newPath(Use use) {
    write("NP\n");
    use_ = use;
    hasSegment_ = false;
}

// Before the path has its first line or curve there is nothing to close, so the moveTo() that
// begins it writes no CP. Strokes stay open, as closing would draw a line back to their start.
void PostScript::closePath() {
    if (hasSegment_ && use_ != Use::kStroke) write("CP ");
}

void PostScript::moveTo(Point point) {
    closePath();
    writeNumbers({point.x, point.y});
    write("MT\n");
}

void PostScript::lineTo(Point point) {
    writeNumbers({point.x, point.y});
    write("LT\n");
    hasSegment_ = true;
}

void PostScript::curveTo(const QuadCurve& curve) {
    Point cubic[4];
    curve.toCubic(cubic);
    // The first of the four points is left out: PostScript begins a curve at its current point, so
    // the path must already be there.
    writeNumbers({cubic[1].x, cubic[1].y, cubic[2].x, cubic[2].y, cubic[3].x, cubic[3].y});
    write("CT\n");
    hasSegment_ = true;
}

void PostScript::fill(uint32_t rgb) {
    writeColor(rgb);
    // The rule for holes is read at this moment, not at newPath(). Filling also uses up the path;
    // to stroke the same outline, it has to be written again.
    write(nonZeroWinding ? "fill\n" : "eofill\n");
}

static std::string roundPen(int width) {
    return std::to_string(width) + " setlinewidth 1 setlinecap 1 setlinejoin ";
}

void PostScript::stroke(int width, uint32_t rgb) {
    writeColor(rgb);
    write(roundPen(width) + "stroke\n");
}

void PostScript::clipToStroke(int width) {
    // Always by nonzero winding, whatever nonZeroWinding says: the outline of a line that crosses
    // itself overlaps, and counting evenly would leave holes there.
    write(roundPen(width) + "strokepath clip\n");
}

void PostScript::fillPage(Point size, uint32_t rgb) {
    writeColor(rgb);
    // Viewers smooth edges: where what is printed ends with its page, this colour would show through there.
    writeNumbers({1, 1, size.x - 2, size.y - 2});
    write("RECT fill\n");
    // Unlike RECT, which takes two corners, rectclip takes a corner, a width and a height.
    writeNumbers({0, 0, size.x, size.y});
    write("rectclip\n");
}

// --- Images

void PostScript::image(const Rect& place, const Picture& picture) {
    const std::string width = std::to_string(picture.width), height = std::to_string(picture.height);
    // Maps the unit square onto the place, and the ImageMatrix maps the pixels onto that square.
    // The change stays in force, so callers put save() and restore() around the image.
    write("[");
    writeFixed(std::min<int64_t>(int64_t{place.width()} << 16, std::numeric_limits<int32_t>::max()));
    write(" 0 0 ");
    writeFixed(std::min<int64_t>(int64_t{place.height()} << 16, std::numeric_limits<int32_t>::max()));
    write(" ");
    writeNumbers({place.xmin, place.ymin});
    write("] concat\n/DeviceRGB setcolorspace\n");
    const std::string size = "/Width " + width + " /Height " + height +
                             " /BitsPerComponent 8 /ImageMatrix [" + width + " 0 0 " + height + " 0 0] ",
                      colors = "<< /ImageType 1 " + size + "/Decode [0 1 0 1 0 1] /DataSource TEXT >>";
    if (picture.hasHoles) {
        // With this interleaving, each pixel's mask byte stands before its three colour bytes, as
        // writePixels() writes them. A mask of 255 leaves the paper alone.
        write("<< /ImageType 3 /InterleaveType 1\n/MaskDict << /ImageType 1 " + size +
              "/Decode [0 1] >>\n/DataDict " + colors + " >>");
    } else {
        write(colors);
    }
    write(" IMAGE\n");
    writePixels(picture);
}

void PostScript::writePixels(const Picture& picture) {
    constexpr uint32_t kHalfSeen = 128;
    z_stream packer{};
    if (deflateInit(&packer, Z_BEST_SPEED) != Z_OK) {
        failed_ = true;
        return;
    }
    std::string row, text;
    LetterWriter letters(text);
    std::array<uint8_t, 1 << 14> packed;
    auto pack = [&](int flush) {
        packer.next_in = reinterpret_cast<uint8_t*>(row.data());
        packer.avail_in = uInt(row.size());
        // A full buffer means that the packer may hold more, so it is asked again. Up to three
        // bytes may wait in `letters` for the next row.
        do {
            packer.next_out = packed.data();
            packer.avail_out = uInt(packed.size());
            deflate(&packer, flush);
            for (const uint8_t* byte = packed.data(); byte != packer.next_out; ++byte) letters.put(*byte);
        } while (packer.avail_out == 0);
        write(text);
        text.clear();
    };
    const bool withMask = picture.hasHoles;
    const RasterTarget* pixels = nullptr;
    for (int32_t y = 0, first = 0; y < picture.height; ++y) {
        // A new band is asked for when the last one is used up: with bands of 40 rows, at rows 0,
        // 40 and 80. A band must stay valid until then.
        if (!pixels || y == first + pixels->height()) pixels = picture.pixelsFrom(first = y);
        if (!pixels) {
            failed_ = true;
            // The stream is still ended below, which frees the packer and writes the end mark.
            break;
        }
        const auto* const argb =
            reinterpret_cast<const uint32_t*>(pixels->pixels() + int64_t{y - first} * pixels->rowBytes());
        row.clear();
        for (int32_t x = 0; x < picture.width; ++x) {
            const uint32_t alpha = argb[x] >> 24;
            if (withMask) row += char(alpha < kHalfSeen ? 255 : 0);
            for (const int shift : {16, 8, 0}) {
                const uint32_t part = argb[x] >> shift & 255;
                // With a mask, the colour is divided by its alpha again: 64 at alpha 128 becomes
                // 127. Without one, alpha is ignored and the parts go out as they are.
                row += char(withMask && alpha ? std::min(part * 255 / alpha, 255u) : part);
            }
        }
        pack(Z_NO_FLUSH);
    }
    row.clear();
    pack(Z_FINISH);
    deflateEnd(&packer);
    letters.end();
    write(text);
}
