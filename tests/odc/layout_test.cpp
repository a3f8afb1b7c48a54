/*
 * Builds small movies from source, reads the bytes back with a decoder of its own and compares the
 * printed text with what each case expects. The decoder moves one position through the bytes:
 * whole numbers come from u8 and its wider forms, packed fields from ub and sb, and the methods
 * for records are built on these. It has to read fields exactly in the order in which they are
 * stored, since each read starts where the last one ended. Mismatches do not stop it but leave
 * words such as WRONG LENGTH in the text, which then differs from the expected one. A Printer
 * serves for one movie, as its position and its output are not reset.
 */
#include <gtest/gtest.h>

#include <bit>
#include <sstream>

#include "odc/odc.h"

namespace {

// Reads tags back by the layouts of the file format and prints what they say, so that a case below shows at a
// glance what was stored.
class Printer {
  public:
    // Keeps a reference only, so the bytes must outlive the Printer.
    explicit Printer(const odc::Bytes& bytes) : bytes_(bytes) {}

    // Takes the version from byte 3, then skips to the rectangle at byte 8 and over the four bytes
    // behind it. The version must be set before any tag is read, because clipActions depends on
    // it. The rectangle becomes the first line of the text.
    std::string movie() {
        version_ = bytes_[3];
        at_ = 8;
        rect();
        at_ += 4;
        while (at_ < bytes_.size()) tag();
        return out_.str();
    }

  private:
    // Drops what is left of a byte that ub has begun, so whole numbers start at a byte boundary.
    // Behind the last byte it leaves a mark in the text and gives 0.
    uint32_t u8() {
        free_ = 0;
        return at_ < bytes_.size() ? bytes_[at_++] : (out_ << "PAST THE END", 0);
    }
    // Low byte first: 2C 01 is 0x2C + 0x100 = 300. The low byte is read in a statement of its own
    // because the operands of | may be evaluated in either order.
    uint32_t u16() {
        const uint32_t low = u8();
        return low | u8() << 8;
    }
    uint32_t u32() {
        const uint32_t low = u16();
        return low | u16() << 16;
    }
    // Reads n bits, the highest first, across byte boundaries. From the byte 0x60, ub(5) gives
    // binary 01100 = 12 and leaves three bits for the next call. With n = 0 nothing is read.
    uint32_t ub(int n) {
        uint32_t v = 0;
        while (n-- > 0) {
            if (free_ == 0) {
                u8();
                // Must follow u8(), which sets free_ to 0. The byte in use is then the one before
                // at_.
                free_ = 8;
            }
            v = v << 1 | (bytes_[at_ - 1] >> --free_ & 1);
        }
        return v;
    }
    // Moves the sign bit up to bit 31 and shifts back, which copies it down: the three bits 110
    // become -2. Zero bits are handled apart because a shift by 32 is undefined.
    int sb(int n) { return n == 0 ? 0 : int32_t(ub(n) << (32 - n)) >> (32 - n); }
    std::string str() {
        std::string s;
        while (const uint32_t c = u8()) s += char(c);
        return s;
    }

    // Prints the lowest and highest x, then the lowest and highest y, in twentieths of a pixel: a
    // box of 10 by 10 pixels gives [0,200,0,200].
    void rect() {
        free_ = 0;
        const int n = int(ub(5));
        for (int i = 0; i < 4; i++) out_ << (i ? "," : " [") << sb(n);
        out_ << "]";
    }
    // Scale and skew are optional, each behind a bit of its own, and are stored in 65536ths; the
    // offset is always there. A missing pair prints nothing, so "(0,0)" is a matrix without
    // either.
    void matrix() {
        free_ = 0;
        out_ << " (";
        for (const char* name : {"scale ", "skew "}) {
            if (!ub(1)) continue;
            const int n = int(ub(5)), first = sb(n);
            out_ << name << first / 65536.0 << "," << sb(n) / 65536.0 << " ";
        }
        const int n = int(ub(5)), x = sb(n);
        out_ << x << "," << sb(n) << ")";
    }
    void color(bool alpha) {
        char text[12];
        const uint32_t r = u8(), g = u8(), b = u8();
        snprintf(text, sizeof text, " %02X%02X%02X", r, g, b);
        out_ << text;
        if (alpha) out_ << "/" << u8();
    }
    // The bit for offsets comes first, but the multipliers are stored first. Indices 0 to 3 are
    // multipliers and 4 to 7 offsets, so the bounds of the loop select what is present, and
    // nothing if both bits are 0. A multiplier of 256 stands for 1, so alpha=0.5 prints as *128.
    void colorTransform() {
        free_ = 0;
        const bool offsets = ub(1), multipliers = ub(1);
        const int n = int(ub(4));
        for (int i = multipliers ? 0 : 4; i < (offsets ? 8 : 4); i++) out_ << (i < 4 ? " *" : " +") << sb(n);
    }

    // The byte 255 is no count but announces one of 16 bits, so 300 is stored as FF 2C 01.
    int count() {
        const uint32_t n = u8();
        return int(n == 255 ? u16() : n);
    }
    // `ends` is 2 in morph shapes, which store the value of each end in turn.
    void fill(bool alpha, int ends) {
        // Code 0 is a plain colour, codes from 0x40 on are bitmaps with an id and a matrix, and
        // the rest are gradients.
        const uint32_t code = u8();
        out_ << " fill " << code;
        if (code == 0) {
            for (int i = 0; i < ends; i++) color(alpha);
            return;
        }
        if (code >= 0x40) out_ << " id " << u16();
        for (int i = 0; i < ends; i++) matrix();
        if (code >= 0x40) return;
        // Holds the number of stops in its low four bits and the modes above them: 0x42 is mode 4
        // with two stops.
        const uint32_t g = u8();
        out_ << " mode " << (g >> 4);
        // In a morph each stop is stored for both ends before the next stop follows, so two stops
        // make four entries.
        for (uint32_t i = 0; i < (g & 15) * uint32_t(ends); i++) {
            out_ << " " << u8() << ":";
            color(alpha);
        }
        // Only code 0x13 has a focus, a signed number in 256ths: FF80 is -128 and prints as -0.5.
        for (int i = 0; code == 0x13 && i < ends; i++) out_ << " focus " << int16_t(u16()) / 256.0;
    }
    void line(bool alpha, bool second, int ends) {
        out_ << " line";
        for (int i = 0; i < ends; i++) out_ << " " << u16();
        const uint32_t flags = second ? u16() : 0;
        if (second) out_ << " flags " << flags;
        // The limit is stored only if the two join bits hold 2. Flags 1703 are 0x6A7, whose bits 4
        // and 5 give 2; flags 24 give 1, and no limit follows.
        if ((flags >> 4 & 3) == 2) out_ << " miter " << u16() / 256.0;
        // With this flag a whole fill style takes the place of the colour.
        if (flags & 8) return fill(alpha, ends);
        for (int i = 0; i < ends; i++) color(alpha);
    }
    void styles(bool alpha, bool second, int ends) {
        const int fills = count();
        for (int i = 0; i < fills; i++) fill(alpha, ends);
        const int lines = count();
        for (int i = 0; i < lines; i++) line(alpha, second, ends);
    }
    // The records are packed bit by bit without gaps, so only the start is aligned. The two widths
    // read first hold for all style numbers in the list.
    void edges() {
        free_ = 0;
        const int fillBits = int(ub(4)), lineBits = int(ub(4));
        out_ << " {";
        for (;;) {
            if (ub(1)) {
                const bool straight = ub(1);
                const int n = int(ub(4)) + 2;
                out_ << (straight ? " L" : " Q");
                // A straight edge along an axis stores one distance and a bit for its direction; a
                // slanted one stores both distances.
                if (straight && !ub(1)) {
                    const bool vertical = ub(1);
                    out_ << (vertical ? "v" : "h") << sb(n);
                    continue;
                }
                // A curve has four numbers: the control point seen from the start, then the end
                // seen from the control point. From 20,0 by way of 25,10 to 30,0 that is
                // 100,200,100,-200.
                for (int i = 0; i < (straight ? 2 : 4); i++) out_ << (i ? "," : "") << sb(n);
                continue;
            }
            // Each set bit announces a field, and the fields follow in the order of the tests
            // below. No bit set ends the list. A style number of 0 switches that style off, hence
            // "f0".
            const uint32_t s = ub(5);
            if (s == 0) break;
            if (s & 1) {
                const int n = int(ub(5)), x = sb(n);
                out_ << " M" << x << "," << sb(n);
            }
            if (s & 2) out_ << " left" << ub(fillBits);
            if (s & 4) out_ << " f" << ub(fillBits);
            if (s & 8) out_ << " l" << ub(lineBits);
        }
        out_ << " }";
    }

    void filters() {
        for (uint32_t n = u8(); n > 0; n--) {
            const uint32_t type = u8();
            out_ << " filter " << type;
            // Type 6 is 20 floats and nothing else, without the strength and the closing byte of
            // the others.
            if (type == 6) {
                for (int i = 0; i < 20; i++) out_ << " " << std::bit_cast<float>(u32());
                continue;
            }
            if (type == 0 || type == 2) color(true);
            // Type 0 has two numbers more than the others, an angle and a distance; the angle is
            // in radians, so 45 degrees read back as 0.7854.
            for (int i = 0; i < (type == 0 ? 4 : 2); i++) out_ << " " << int32_t(u32()) / 65536.0;
            if (type != 1) out_ << " strength " << u16() / 256.0;
            out_ << " bits " << u8();
        }
    }
    void clipActions() {
        // The event masks have 16 bits before version 6 and 32 from then on, both here and in each
        // record below.
        const auto flags = [this] { return version_ < 6 ? u16() : u32(); };
        u16();
        out_ << " events " << flags();
        // A mask of 0 ends the list. The first mask joins those of the records: 3 and 131072 give
        // 131075. A key event has its key code as first byte, and the size counts it.
        while (const uint32_t events = flags()) {
            const uint32_t size = u32();
            out_ << " <" << events << ":";
            for (uint32_t i = 0; i < size; i++) out_ << " " << u8();
            out_ << ">";
        }
    }
    // The fields follow the order of these lines, not that of the bits: the clip actions come last
    // although 0x80 is lower than 0x100. Flags 38 are 2 + 4 + 32: an id, a matrix and a name. Bit
    // 1 has no field; the cases show it where a depth that is already in use is changed.
    void place(bool third) {
        const uint32_t flags = third ? u16() : u8();
        out_ << " flags " << flags << " depth " << u16();
        if (flags & 2) out_ << " id " << u16();
        if (flags & 4) matrix();
        if (flags & 8) colorTransform();
        if (flags & 0x10) out_ << " ratio " << u16();
        if (flags & 0x20) out_ << " name " << str();
        if (flags & 0x40) out_ << " clip " << u16();
        if (flags & 0x100) filters();
        if (flags & 0x200) out_ << " blend " << u8();
        if (flags & 0x400) out_ << " cache " << u8();
        if (flags & 0x80) clipActions();
    }
    void button() {
        out_ << " flags " << u8();
        // The offset counts from its own first byte, so the position is taken before it is read.
        const size_t base = at_;
        const uint32_t offset = u16();
        while (const uint32_t states = u8()) {
            // Several reads in one chain are in order because C++17 evaluates the operands of <<
            // from left to right.
            out_ << " states " << states << " id " << u16() << " depth " << u16();
            matrix();
            colorTransform();
        }
        // An offset of 0 means that the button has no actions.
        if (offset == 0) return;
        out_ << (at_ == base + offset ? " actions" : " WRONG OFFSET") << " next " << u16() << " on " << u16();
    }

    // The header holds the code above its low six bits, which are the length. 63 there says that
    // the real length follows in 32 bits.
    void tag() {
        const uint32_t header = u16(), code = header >> 6;
        const uint32_t length = (header & 63) == 63 ? u32() : header & 63;
        const size_t end = at_ + length;
        // These two codes print nothing, so the ends of frames and clips do not show in the
        // expected texts.
        if (code == 0 || code == 1) return;
        out_ << "\n" << code << ":";
        if (code == 26 || code == 70) {
            place(code == 70);
        } else if (code == 39) {
            out_ << " id " << u16() << " frames " << u16();
            // Leaves the position behind the two numbers, so the loop in movie() goes on with the
            // inner tags.
            return;  // its tags are printed like those around it
        } else if (code == 2 || code == 22 || code == 32 || code == 83) {
            u16();
            rect();
            if (code == 83) {
                rect();
                out_ << " flags " << u8();
            }
            styles(code >= 32, code == 83, 1);
            edges();
        } else if (code == 46 || code == 84) {
            u16();
            for (int i = 0; i < (code == 84 ? 4 : 2); i++) rect();
            if (code == 84) out_ << " flags " << u8();
            const size_t endEdges = u32() + at_;
            styles(true, code == 84, 2);
            edges();
            if (at_ != endEdges) out_ << " WRONG OFFSET";
            // The second outline of a morph shares the styles read above, so its list shows only
            // moves and edges.
            edges();
        } else if (code == 34) {
            u16();
            button();
            // The bytes of the button's script are not printed, so this steps over them, and the
            // length check below cannot fail for buttons.
            at_ = end;
        } else if (code == 37) {
            u16();
            rect();
            out_ << " flags " << u16() << " variable '" << str() << "'";
        } else {
            while (at_ < end) out_ << " " << u8();
        }
        // Tells whether the fields read fill exactly the length in the header. Going on from there
        // keeps one wrong tag from garbling the next.
        if (at_ != end) out_ << " WRONG LENGTH";
        at_ = end;
    }

    const odc::Bytes& bytes_;
    size_t at_ = 0;
    // Number of bits not yet read in the byte before at_; 0 makes ub fetch a new one.
    int free_ = 0;
    int version_ = 0;
    std::ostringstream out_;
};

TEST(Layouts, ReadBackAsWritten) {
    // The bounds in the expected texts include the strokes. In the first case the curve peaks at 5
    // pixels, halfway to its control point, and half of the 1 pixel line is added: 100 + 10 = 110.
    // A miter limit counts as well: half of 200 times 4 widens the box by 400. In the case with
    // moves, over=2 spreads the step from 200 to 220 over two frames, so 210 comes first and 220
    // after the removal.
    const struct {
        const char *name, *source, *tags;
    } kCases[] = {
        {"lines straight, slanted and curved", R"(#shape a
fill FF0000
M 0 0 L 10 0 L 10 5 L 0 0 Z
fill 00FF00
line 1 0000FF
M 20 0 Q 25 10 30 0 Z
#end)",
         "2: [0,610,-10,110] fill 0 FF0000 fill 0 00FF00 line 20 0000FF { M0,0 f1 Lh200 Lv100 "
         "L-200,-100 M400,0 left2 f0 l1 Q100,200,100,-200 Lh-200 }"},
        {"a hole", R"(#shape a
fill FF0000
M 0 0 L 30 0 30 30 0 30 Z
M 10 10 L 20 10 20 20 10 20 Z
#end)",
         "2: [0,600,0,600] fill 0 FF0000 { M0,0 f1 Lh600 Lv600 Lh-600 Lv-600 M200,200 left1 f0 Lh200 Lv200 "
         "Lh-200 Lv-200 }"},
        {"transparent gradient fills", R"(#shape a
fill linear 0 0 0 100 FF0000 00FF0080 spread=reflect
M 0 0 L 100 0 100 100 0 100 Z
fill radial 50 50 100 000000:10 808080:20 FFFFFF:255 focus=-0.5 light
M 0 0 L 100 0 100 100 0 100 Z
#end)",
         "32: [0,2000,0,2000] fill 16 (scale 0,0 skew 0.0610352,-0.0610352 0,1000) mode 4 0: "
         "FF0000/255 255: 00FF00/128 fill 19 (scale 0.12207,0.12207 1000,1000) mode 1 10: 000000/255 "
         "20: 808080/255 255: FFFFFF/255 focus -0.5 { M0,0 f1 Lh2000 Lv2000 Lh-2000 Lv-2000 M0,0 f2 "
         "Lh2000 Lv2000 Lh-2000 Lv-2000 }"},
        {"bitmap fills", R"(#tag 20 $photo 05 01 00 01 00 00
#shape a tag=22
fill bitmap photo
M 0 0 L 1 0 1 1 Z
fill bitmap photo 3 4 0.5 clip hard
M 0 0 L 1 0 1 1 Z
#end)",
         "20: 1 0 5 1 0 1 0 0\n"
         "22: [0,20,0,20] fill 64 id 1 (scale 20,20 0,0) fill 67 id 1 (scale 10,10 60,80) { M0,0 f1 "
         "Lh20 Lv20 L-20,-20 M0,0 f2 Lh20 Lv20 L-20,-20 }"},
        {"strokes of the second format", R"(#movie 10
#shape a winding
line 10 FF0000 join=miter miter=4 cap=square scale=none hint open
M 0 0 L 100 0
line 2 linear 0 0 100 0 000000 FFFFFF join=bevel
M 0 0 L 100 0
line none
M 0 0 L 0 100 Z
#end)",
         "83: [-400,2400,-400,2000] [0,2000,0,2000] flags 7 line 200 flags 1703 miter 4 FF0000/255 "
         "line 40 flags 24 fill 16 (scale 0.0610352,0.0610352 1000,0) mode 0 0: 000000/255 255: "
         "FFFFFF/255 { M0,0 l1 Lh2000 M0,0 l2 Lh2000 M0,0 l0 Lv2000 Lv-2000 }"},
        {"morph", R"(#morph a
fill linear 0 0 32.768 0 FF0000 00FF00
line 1 000000
M 0 0 L 10 0 10 10 Z
#to
fill linear 0 0 65.536 0 0000FF FFFFFF
line 3 FFFFFF
M 5 5 Q 10 0 20 0 L 20 20 Z
#end)",
         "46: [-10,210,-10,210] [70,430,-30,430] fill 16 (scale 0.0200043,0.0200043 328,0) (scale "
         "0.0399933,0.0399933 655,0) mode 0 0: FF0000/255 0: 0000FF/255 255: 00FF00/255 255: "
         "FFFFFF/255 line 20 60 000000/255 FFFFFF/255 { M0,0 f1 l1 Lh200 Lv200 L-200,-200 } { "
         "M100,100 Q100,-100,200,0 Lv400 L-300,-300 }"},
        {"morph that keeps its styles, second format", R"(#morph a
fill 112233
line 1 000000 cap=none scale=x
M 0 0 L 10 0 10 10 Z
#to
M 0 0 L 20 0 20 20 Z
#end)",
         "84: [-10,210,-10,210] [-10,410,-10,410] [0,200,0,200] [0,400,0,400] flags 3 fill 0 "
         "112233/255 112233/255 line 20 20 flags 322 000000/255 000000/255 { M0,0 f1 l1 Lh200 Lv200 "
         "L-200,-200 } { M0,0 Lh400 Lv400 L-400,-400 }"},
        {"place, change, replace and remove", R"(#clip a
#end
#clip b
#frame
#place a inner 3
#end
#place a one 1 10 20 scale=2,0.5 alpha=0.5 ratio=7 clip=9
#place a - 2 color=1,1,1,1,0,-255,0,0 rotate=90
#frame
#move 1 x=11 over=2
#move 2 character=b
#remove 2)",
         "39: id 1 frames 1\n"
         "56: 1 0 1 0 97 0\n"
         "39: id 2 frames 2\n"
         "26: flags 38 depth 3 id 1 (0,0) name inner\n"
         "56: 1 0 2 0 98 0\n"
         "26: flags 126 depth 1 id 1 (scale 2,0.5 200,400) *256 *256 *256 *128 ratio 7 name one clip "
         "9\n"
         "26: flags 14 depth 2 id 1 (scale 0,0 skew 1,-1 0,0) +0 +-255 +0 +0\n"
         "26: flags 5 depth 1 (scale 2,0.5 210,400)\n"
         "26: flags 3 depth 2 id 2\n"
         "28: 2 0\n"
         "26: flags 5 depth 1 (scale 2,0.5 220,400)"},
        {"filters, blending, cache and images", R"(#tag 20 $photo 05 01 00 01 00 00
#place photo - 1 blend=screen cache=1 filter=blur:4,2,8 filter=glow:FF000080,1,1,2,33
#move 1 filter=shadow:000000,4,4,45,5,1,33
#move 1 filter=matrix:1,0,0,0,0,0,1,0,0,0,0,0,1,0,0,0,0,0,0.5,0)",
         "20: 1 0 5 1 0 1 0 0\n"
         "70: flags 5894 depth 1 id 1 (0,0) filter 1 4 2 bits 8 filter 2 FF0000/128 1 1 strength 2 "
         "bits 33 blend 4 cache 1\n"
         "70: flags 257 depth 1 filter 0 000000/255 4 4 0.7854 5 strength 1 bits 33\n"
         "70: flags 257 depth 1 filter 6 1 0 0 0 0 0 1 0 0 0 0 0 1 0 0 0 0 0 0.5 0"},
        {"clip events", R"(#movie 6
#clip a
#end
#place a - 1
#on load enterFrame
%Play();
#end
#on key=32
%Stop();
#end)",
         "39: id 1 frames 1\n"
         "56: 1 0 1 0 97 0\n"
         "26: flags 134 depth 1 id 1 (0,0) events 131075 <3: 6 0> <131072: 32 7 0>"},
        {"clip events before version 6", R"(#movie 5
#clip a
#end
#place a - 1
#on unload
%Play();
#end)",
         "39: id 1 frames 1\n"
         "56: 1 0 1 0 97 0\n"
         "26: flags 134 depth 1 id 1 (0,0) events 4 <4: 6 0>"},
        {"button", R"(#box a 10 10 FF0000
#button b a - a a
%Play();
#end
#button c a - - -
#end)",
         "2: [0,200,0,200] fill 0 FF0000 { M0,0 f1 Lh200 Lv200 Lh-200 Lv-200 }\n"
         "34: flags 0 states 1 id 1 depth 1 (0,0) states 4 id 1 depth 3 (0,0) states 8 id 1 depth 4 "
         "(0,0) actions next 0 on 8\n"
         "34: flags 0 states 1 id 1 depth 1 (0,0)"},
        {"text field", R"(#text field 4 10 20 100 30 _root.name)",
         "37: [0,2000,0,600] flags 0 variable '_root.name'\n"
         "26: flags 38 depth 4 id 1 (200,400) name field"},
        {"labels, init actions and bytes of several kinds", R"(#clip a
#frame inside
%Stop();
#end
#init a
%Play();
#end
#frame +2 third
#tag 999 $a "a b" 0F)",
         "39: id 1 frames 2\n"
         "43: 105 110 115 105 100 101 0\n"
         "12: 7 0\n"
         "56: 1 0 1 0 97 0\n"
         "59: 1 0 6 0\n"
         "43: 116 104 105 114 100 0\n"
         "999: 1 0 97 32 98 15"},
    };
    for (const auto& c : kCases) {
        // Has to be a named variable, because the Printer refers to its bytes.
        const odc::Movie movie = odc::buildMovie(c.source);
        std::string text = Printer(movie.bytes).movie();
        // Cuts off the line of the header. If there are no tags, find gives npos, and npos + 1
        // wraps round to 0, so the header line itself is compared.
        EXPECT_EQ(text.substr(std::min(text.find('\n') + 1, text.size())), c.tags) << c.name;
    }
}

// From 255 styles on the count is written another way.
TEST(Layouts, ManyStyles) {
    std::string source = "#shape a\n";
    // Each ellipse gets a fill of its own, so the last one needs style 300 and with it nine bits
    // for each style number.
    for (int i = 0; i < 300; i++) source += "fill 010203\nE 5 5 5 5\n";
    const odc::Movie movie = odc::buildMovie(source + "#end");
    const std::string text = Printer(movie.bytes).movie();
    EXPECT_EQ(text.find("WRONG"), text.npos);
    EXPECT_NE(text.find("\n22:"), text.npos);
    // The blanks on both sides make sure that the whole number is 300. It shows that the edges are
    // still read in step behind the long list of styles.
    EXPECT_NE(text.find(" f300 "), text.npos);
}

}  // namespace
