/*
 * Decodes shape data one record at a time into edges and style changes, and mixes two outlines for
 * a morph. The constructor reads the style arrays and the widths of the index fields, which next()
 * needs before its first record. Morph styles hold start and end values next to each other and are
 * read through start_ alone; morph edges lie in two lists, which start_ and end_ walk in step.
 * Once damaged_ is set, next() returns nothing but kEnd.
 */
#include "player/movie/shape_reader.h"

#include "player/movie/character.h"
#include "player/movie/tags.h"

ShapeReader::ShapeReader(const Character& shape, uint16_t ratio)
    : tagCode_(shape.tagCode), ratio_(ratio), morph_(shape.kind == kMorphShapeKind) {
    withAlpha_ = morph_ || tagCode_ == kTagShape3 || tagCode_ == kTagShape4;
    secondLineFormat_ = tagCode_ == kTagShape4 || tagCode_ == kTagMorphShape2;
    start_.reader = TagReader(shape.data, 0, shape.dataLength);
    if (morph_) {
        // The offset counts from behind its own field, so end_ takes over the reader only after
        // this read. An offset of 100 puts the end side's edges at byte 104.
        uint32_t offset = start_.reader.readU32();
        end_.reader = start_.reader;
        if (end_.reader.skipBytes(offset)) end_.readBits();
        damaged_ = end_.reader.truncated;
    }
    if (!damaged_) readStyles();
    // The widths lie behind the styles, so this has to follow readStyles.
    start_.readBits();
    // Counts as new until the first style change sets the flag afresh.
    newStyles = true;
}

// Glyphs have no style arrays. tagCode_ stays 0, by which readStyleChange knows them.
ShapeReader::ShapeReader(const uint8_t* glyph, uint32_t length) {
    start_.reader = TagReader(glyph, 0, length);
    start_.readBits();
}

ShapeReader::Record ShapeReader::damage() {
    damaged_ = true;
    return kEnd;
}

// --- Styles

uint32_t ShapeReader::mixColors(uint32_t start, uint32_t end) const {
    uint32_t mixed = 0;
    // Each channel is mixed on its own, so that none carries into the next. At ratio 32768, 0 and
    // 255 give 128.
    for (int shift = 0; shift < 32; shift += 8) {
        mixed |= static_cast<uint32_t>(mix(start >> shift & 255, end >> shift & 255)) << shift;
    }
    return mixed;
}

uint32_t ShapeReader::readColor() {
    uint32_t color = start_.reader.readRgba(withAlpha_);
    return morph_ ? mixColors(color, start_.reader.readRgba(true)) : color;
}

uint16_t ShapeReader::readU16() {
    // Read in a statement of its own: C++ does not fix the order in which arguments are evaluated,
    // and the start value comes first in the data.
    uint16_t value = start_.reader.readU16();
    return morph_ ? static_cast<uint16_t>(mix(value, start_.reader.readU16())) : value;
}

int16_t ShapeReader::readI16() {
    int16_t value = start_.reader.readI16();
    return morph_ ? static_cast<int16_t>(mix(value, start_.reader.readI16())) : value;
}

void ShapeReader::readMatrix(Matrix* out) {
    start_.reader.readMatrix(out);
    if (!morph_) return;
    Matrix end;
    // The whole end matrix lies behind the whole start matrix, so the entries can be mixed only
    // after both are read.
    start_.reader.readMatrix(&end);
    auto mixInto = [&](int32_t& value, int32_t other) { value = static_cast<int32_t>(mix(value, other)); };
    mixInto(out->a, end.a);
    mixInto(out->b, end.b);
    mixInto(out->c, end.c);
    mixInto(out->d, end.d);
    mixInto(out->tx, end.tx);
    mixInto(out->ty, end.ty);
}

void ShapeReader::readGradient(ShapeFill* out) {
    uint8_t head = start_.reader.readU8();
    // A head of 0x52 means spread 1, interpolation 1 and 2 stops, and the first two are stored as
    // 5.
    uint8_t spread = head >> 6, interpolation = head >> 4 & 3;
    out->spreadInterpolation = static_cast<uint8_t>(spread << 2 | interpolation);
    // Four bits allow up to 15 stops, so the gradient's arrays need room for as many.
    out->gradient.count = head & 15;
    for (int i = 0; i < out->gradient.count; ++i) {
        uint8_t ratio = start_.reader.readU8();
        uint32_t color = start_.reader.readRgba(withAlpha_);
        // A morph's stop is stored as start ratio, start color, end ratio, end color.
        if (morph_) {
            ratio = static_cast<uint8_t>(mix(ratio, start_.reader.readU8()));
            color = mixColors(color, start_.reader.readRgba(true));
        }
        out->gradient.ratios[i] = ratio;
        out->gradient.colors[i] = color;
    }
}

void ShapeReader::readFill(ShapeFill* out) {
    out->code = start_.reader.readU8();
    if (out->code == ShapeFill::kSolid) {
        out->color = readColor();
    } else if (out->isGradient()) {
        readMatrix(&out->matrix);
        readGradient(out);
        if (out->code == ShapeFill::kFocal) out->focalRatio = readI16();
    } else if (out->isBitmap()) {
        // Stored once even in a morph, so it must not go through the member readU16, which would
        // take a second value.
        out->bitmapId = start_.reader.readU16();
        readMatrix(&out->matrix);
    } else {
        // The length of an unknown fill is unknown too, so nothing behind it could be found.
        damaged_ = true;
    }
}

void ShapeReader::readLine(ShapeLine* out) {
    out->width = readU16();
    if (secondLineFormat_) {
        out->flags = start_.reader.readU16();
        if ((out->flags & ShapeLine::kJoinMask) == ShapeLine::kMiterJoin)
            out->miterLimit = start_.reader.readU16();
    }
    // Without the second line format the flags stay 0, and the line gets a plain color.
    if (out->flags & ShapeLine::kHasFill) return readFill(&out->fill);
    out->fill.color = readColor();
}

uint32_t ShapeReader::readCount(uint32_t smallest) {
    uint32_t count = start_.reader.readU8();
    // 255 announces a wider count, except in the first shape format, where it is the count itself.
    if (count == 255 && tagCode_ != kTagShape1) count = start_.reader.readU16();
    // Checked before the arrays are allocated. With 100 bytes left, 40 fills of at least 3 bytes
    // cannot be there, so the count becomes 0. The product is at most 65535 * 5 and cannot
    // overflow.
    damaged_ |= count * smallest > start_.reader.remaining();
    return damaged_ ? 0 : count;
}

void ShapeReader::readStyles() {
    constexpr uint32_t kSmallestFill = 3, kSmallestLine = 5;
    start_.reader.syncBytes();
    fills.assign(readCount(kSmallestFill), ShapeFill());
    for (ShapeFill& fill : fills) {
        // After damage the remaining entries keep their defaults.
        if (!damaged_) readFill(&fill);
    }
    lines.assign(readCount(kSmallestLine), ShapeLine());
    for (ShapeLine& line : lines) {
        if (!damaged_) readLine(&line);
    }
    damaged_ |= start_.reader.truncated;
}

// --- Outlines

void ShapeReader::Side::readBits() {
    reader.syncBytes();
    fillBits = reader.readUBits(4);
    lineBits = reader.readUBits(4);
}

// Behind the record's first bit, which says that it is an edge.
void ShapeReader::Side::readEdge(QuadCurve* out) {
    bool straight = reader.readBit();
    // The width is stored less 2, so deltas have 2 to 17 bits.
    uint32_t n = reader.readUBits(4) + 2;
    auto delta = [&](Point from) {
        int32_t dx = reader.readSBits(n);
        int32_t dy = reader.readSBits(n);
        return Point{from.x + dx, from.y + dy};
    };
    Point start = pen;
    if (!straight) {
        Point control = delta(pen);
        // The end point is relative to the control point, not to the start. From (0, 0), deltas
        // (10, 0) and (0, 10) give control (10, 0) and end (10, 10).
        pen = delta(control);
        return out->set(start, control, pen);
    }
    // A set bit means both deltas follow; otherwise the next bit picks a vertical line when set, a
    // horizontal one when not.
    if (reader.readBit()) {
        pen = delta(pen);
    } else if (reader.readBit()) {
        pen.y += reader.readSBits(n);
    } else {
        pen.x += reader.readSBits(n);
    }
    out->setLine(start, pen);
}

void ShapeReader::Side::readMove() {
    uint32_t n = reader.readUBits(5);
    // Moves are absolute in the shape's space, unlike the deltas of edges.
    pen.x = reader.readSBits(n);
    pen.y = reader.readSBits(n);
}

void ShapeReader::readStyleChange(uint32_t change) {
    moved = change & kMove;
    // New arrays count as a change even if no index follows, since the old numbers are void.
    fillChanged = change & (kFill0 | kFill1 | kNewStyles);
    lineChanged = change & (kLine | kNewStyles);
    newStyles = change & kNewStyles;
    if (newStyles) {
        // Only what this record sets counts in the new arrays.
        fill0 = fill1 = line = 0;
    }
    if (moved) start_.readMove();
    // Indexes in this record still have the old widths; those for the new arrays are read behind
    // the styles.
    if (change & kFill0) fill0 = readIndex(start_.fillBits);
    if (change & kFill1) fill1 = readIndex(start_.fillBits);
    if (change & kLine) line = readIndex(start_.lineBits);
    if (newStyles) {
        // Morphs and glyphs cannot take new arrays in the middle of an outline.
        damaged_ |= morph_ || !tagCode_;
        if (!damaged_) readStyles();
        start_.readBits();
    }
    // A glyph's arrays are empty, so the check below would turn each of its fills into 0.
    if (!tagCode_) return;
    // With 2 fills, index 3 becomes 0, so users of the numbers never reach past the arrays.
    auto known = [](int index, size_t count) { return index <= static_cast<int>(count) ? index : 0; };
    fill0 = known(fill0, fills.size());
    fill1 = known(fill1, fills.size());
    line = known(line, lines.size());
}

// The end side of a morph has as many edges as the start side. Of its style changes only the moves count.
bool ShapeReader::readEndEdge(QuadCurve* out) {
    while (!end_.reader.truncated) {
        if (end_.reader.readBit()) {
            end_.readEdge(out);
            return true;
        }
        uint32_t change = end_.reader.readUBits(5);
        if (!change) return false;
        // The other fields are read only to get to the next record; their values are dropped.
        if (change & kMove) end_.readMove();
        if (change & kFill0) end_.reader.readUBits(end_.fillBits);
        if (change & kFill1) end_.reader.readUBits(end_.fillBits);
        if (change & kLine) end_.reader.readUBits(end_.lineBits);
        if (change & kNewStyles) return false;
    }
    return false;
}

ShapeReader::Record ShapeReader::next() {
    if (damaged_) return kEnd;
    if (!start_.reader.readBit()) {
        uint32_t change = start_.reader.readUBits(5);
        if (change) readStyleChange(change);
        // Tested before the result is chosen, because a truncated reader yields zeros, which would
        // look like a regular end.
        if (damaged_ || start_.reader.truncated) return damage();
        return change ? kStyles : kEnd;
    }
    start_.readEdge(&edge);
    if (start_.reader.truncated) return damage();
    if (morph_) {
        QuadCurve other;
        // An end side with fewer edges than the start side is damage.
        if (!readEndEdge(&other) || end_.reader.truncated) return damage();
        auto mixInto = [&](int32_t& value, int32_t end) { value = static_cast<int32_t>(mix(value, end)); };
        mixInto(edge.x0, other.x0);
        mixInto(edge.y0, other.y0);
        mixInto(edge.cx, other.cx);
        mixInto(edge.cy, other.cy);
        mixInto(edge.x1, other.x1);
        mixInto(edge.y1, other.y1);
        // Only two lines give a line; one that turns into a curve has to be treated as a curve.
        edge.isLine &= other.isLine;
    }
    return kEdge;
}
