#pragma once

#include <string>
#include <vector>

#include "odc/writer.h"
#include "tests/display/drawing/picture_test.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/text_field.h"
#include "vm1/ork1_machine.h"

// Movies with one text field in the embedded font "Box". At its size of 16 pixels every character is 8 wide
// and a line 16 high, 12 of them above the baseline; a glyph is a box 6 wide and 10 high, blanks have none.
// "AV" is kerned by 2 pixels.
class FieldTest : public PictureTest {
  protected:
    static constexpr int32_t kChar = 160, kLine = 320;  // twips

    struct Definition {
        int version = 8;
        uint32_t flags = TextField::kUseOutlines | TextField::kMultiline | TextField::kWordWrap;
        int width = 84, height = 52;  // pixels with the gutter: ten characters, three lines
        uint8_t language = 1;
        uint8_t fontFlags = 0;
        std::string more = {};  // behind the field in the movie's source
    };

    static std::string hex(const odc::Writer& writer) {
        std::string text;
        for (uint8_t byte : writer.bytes)
            text += {' ', "0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
        return text;
    }

    static odc::Bytes boxGlyph(int width, int height) {
        odc::Writer glyph;
        glyph.u8(0x10);
        glyph.bits(7, 0b0000101);  // the first fill to the left
        for (Point step : {Point{width, 0}, Point{0, -height}, Point{-width, 0}, Point{0, height}}) {
            glyph.bits(7, 0b1110101);  // a line, 12 bits each way
            glyph.bits(12, step.x);
            glyph.bits(12, step.y);
        }
        glyph.bits(6, 0);
        return glyph.bytes;
    }

    static std::string fontTag(const Definition& d) {
        std::u16string codes;
        for (char16_t code = u' '; code <= u'~'; ++code) codes += code;
        codes += u"\u2022\u3001\u300C\u4E00";
        odc::Writer font, shapes;
        font.u8(0x84 | d.fontFlags);
        font.u8(d.language);
        font.append({3, 'B', 'o', 'x'});
        font.u16(codes.size());
        for (char16_t code : codes) {
            font.u16(2 * (codes.size() + 1) + shapes.bytes.size());
            shapes.append(code == u' ' ? odc::Bytes{0x10, 0} : boxGlyph(384, 640));
        }
        font.u16(2 * (codes.size() + 1) + shapes.bytes.size());
        font.append(shapes.bytes);
        for (char16_t code : codes) font.u16(code);
        for (int metric : {768, 256, 0}) font.u16(metric);
        for (size_t i = 0; i < codes.size(); ++i) font.u16(512);
        font.append(odc::Bytes(codes.size(), 0));  // their boxes
        for (int word : {1, int{'A'}, int{'V'}, -128 & 0xFFFF}) font.u16(word);
        return "#tag 48 $font" + hex(font) + "\n";
    }

    // It is named "t", and stands at the stage's corner, at depth 1.
    TextField& place(const Definition& d) {
        odc::Writer head;
        head.rect(0, d.width * 20, 0, d.height * 20);
        head.u16((d.flags | TextField::kHasFont) & 0xFFFF);
        show("#movie " + std::to_string(d.version) + " 120x80\n" + fontTag(d) + "#tag 37 $field" + hex(head) +
                 " $font 40 01 00\n#place field t 1\n" + d.more,
             120, 80);
        return field();
    }
    TextField& field() { return *TextField::of(*player->child(1)); }

    // At the end, in the formats for new text.
    void append(std::u16string_view text) {
        TextField& f = field();
        const auto format = static_cast<uint16_t>(f.internFormat(f.defaultFormat));
        const auto paragraph = static_cast<uint16_t>(f.internParagraphFormat(f.defaultParagraphFormat));
        std::vector<TextCell> cells;
        for (char16_t code : text) cells.push_back({code, format, paragraph});
        f.insertCells({f.lineCount() - 1, INT32_MAX}, cells);
        validateLayout(f);
        relayoutText(f);
        f.displayObject->invalidate();
    }

    static std::u16string linesOf(const TextField& f) {  // with "|" between them
        std::u16string text;
        for (int32_t i = 0; i < f.lineCount(); ++i) {
            if (i > 0) text += u'|';
            for (const TextCell& cell : f.line(i).cells) text += cell.code;
        }
        return text;
    }
    std::u16string lines() { return linesOf(field()); }
};
