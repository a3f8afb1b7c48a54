/*
 * Reads a CFF font table: the header, the chain of indexes, the dictionaries and the values that
 * go with a glyph's outlines. CffFont::open() finds the parts, and Dict turns a dictionary's bytes
 * into lists of numbers by key. A font that is not CID-keyed gets its private values at once;
 * otherwise selectFontDict() reads them when a glyph needs them. Errors are noted in the shared
 * FontError while reading goes on with harmless values, so the caller must look at it before using
 * a result.
 */
#include "fonts/cff/cff_font.h"

#include <charconv>
#include <cmath>
#include <map>
#include <string>

namespace fonts::cff {
namespace {

// clang-format off
enum Key : uint32_t {
    kBlueValues = 6, kOtherBlues, kFamilyBlues, kFamilyOtherBlues, kStdVW = 11, kCharStrings = 17, kPrivate, kSubrs,
    kDefaultWidthX, kNominalWidthX, kLastPlainKey = kNominalWidthX,
    kCharstringType = escaped(6), kFontMatrix, kBlueScale = escaped(9), kBlueShift, kBlueFuzz, kLenIV = escaped(16),
    kSyntheticBase = escaped(20), kMultipleMaster = escaped(24), kRos = escaped(30), kCidFontType = escaped(33),
    kFdArray = escaped(36), kFdSelect, kChameleon = escaped(39), kLastKey = escaped(41),
};
// clang-format on

constexpr uint32_t kLongInteger = 29, kReal = 30, kMaxFontDicts = 256;

// Relies on the numeric order of the keys: everything from kMultipleMaster up to just before kRos
// is refused, as is everything above kLastKey.
bool isSupported(uint32_t key) {
    return key != kSyntheticBase && (key < kMultipleMaster || key >= kRos) && key != kChameleon &&
           key <= kLastKey;
}

// With 16 fraction bits 0.5 becomes 32768. Both limits are exact in a double, so the clamped value
// fits the cast.
int32_t toFixed(double value, int fractionBits) {
    return int32_t(std::clamp<double>(std::round(std::ldexp(value, fractionBits)), INT32_MIN, INT32_MAX));
}

// A whole dictionary, parsed on construction. Numbers pile up until a key follows and takes them
// all; a key that comes twice keeps the later ones.
class Dict {
  public:
    Dict(FontDataStream table, FontBytes bytes) : table_(table), rest_(bytes) {
        std::vector<double> operands;
        while (!rest_.empty() && !table.failed()) {
            const uint32_t first = next();
            if (first > kLastPlainKey) {
                operands.push_back(readNumber(first));
                check(operands.size() <= kMaxOperands);
                continue;
            }
            const uint32_t key = first == kEscape ? escaped(next()) : first;
            check(isSupported(key));
            values_[key] = std::move(operands);
            operands.clear();
        }
        // Absent keys get defaults that pass, so a font fails just by stating something else.
        const int32_t charstringType = integer(kCharstringType, 2);
        check((charstringType == 2 || charstringType == 3) && integer(kLenIV, -1) == -1 &&
              integer(kCidFontType, 0) == 0);
    }

    bool has(Key key) const { return values_.contains(key); }

    // Operands are counted from the last one, so fromLast = 1 is the one before it.
    int32_t integer(Key key, int32_t otherwise, size_t fromLast = 0) const {
        return has(key) ? toFixed(operand(key, fromLast), 0) : otherwise;
    }

    // An absent key leaves the caller's default in place.
    void read(Key key, Fix16& value) const {
        if (has(key)) value = toFixed(operand(key, 0), 16);
    }

    // Each is stored as the step from the one before.
    std::vector<Fix16> edges(Key key, size_t most) const {
        // Stored 10, 5, 20 become 10, 15, 35. What goes beyond the given limit is ignored and is
        // no error.
        std::vector<Fix16> result;
        for (size_t i = 0; has(key) && i < std::min(most, values_.at(key).size()); ++i)
            result.push_back(toFixed(values_.at(key)[i], 16) + (i ? result.back() : 0));
        return result;
    }

    std::optional<FontMatrix> matrix() const {
        if (!has(kFontMatrix)) return {};
        // Counting from the end, 5 - i turns the last six operands into first to last; fewer than
        // six are an error. The translation in the final two is not read.
        const auto entry = [&](size_t i) { return toFixed(operand(kFontMatrix, 5 - i), 30); };
        return FontMatrix{entry(0), entry(1), entry(2), entry(3)};
    }

  private:
    // Does not stop anything: callers have to supply a usable value themselves, mostly 0.
    bool check(bool condition) const {
        if (!condition) table_.fail(FontError::kMalformed);
        return condition;
    }

    double operand(Key key, size_t fromLast) const {
        const std::vector<double>& operands = values_.at(key);
        return check(fromLast < operands.size()) ? operands.rbegin()[fromLast] : 0;
    }

    uint32_t next() {
        if (!check(!rest_.empty())) return 0;
        const uint8_t byte = rest_[0];
        rest_ = rest_.subspan(1);
        return byte;
    }

    double readNumber(uint32_t first) {
        if (first == kReal) return readReal();
        if (first == kLongInteger) {
            // Highest byte first, then taken as signed: FF FF FF FE is -2.
            uint32_t value = 0;
            for (int i = 0; i < 4; ++i) value = value << 8 | next();
            return int32_t(value);
        }
        const auto value = readSharedInteger(first, [&] { return next(); });
        return check(value.has_value()) ? *value : 0;
    }

    double readReal() {
        static constexpr const char* kNibbles[] = {"0", "1", "2", "3", "4",  "5", "6", "7",
                                                   "8", "9", ".", "e", "e-", "?", "-", ""};
        std::string text;
        // Each byte holds two characters, the high half first, and F ends the number: 1A 5F gives
        // "1.5".
        for (uint32_t byte = 0; (byte & 0xF) != 0xF && byte >> 4 != 0xF && !rest_.empty();) {
            byte = next();
            text += kNibbles[byte >> 4];
            if (byte >> 4 != 0xF) text += kNibbles[byte & 0xF];
        }
        double value = 0;
        // The whole text must be used up, which also turns away the "?" of the unassigned
        // half-byte.
        check(std::from_chars(text.data(), text.data() + text.size(), value).ptr ==
              text.data() + text.size());
        return value;
    }

    FontDataStream table_;
    FontBytes rest_;
    std::map<uint32_t, std::vector<double>> values_;
};

CffPrivate readPrivate(FontDataStream table, const Dict& owner) {
    // The last operand is the position and the one before it the size.
    const uint32_t position = owner.integer(kPrivate, 0), size = owner.integer(kPrivate, 0, 1);
    if (position == 0) table.fail(FontError::kMalformed);
    const Dict dict(table, table.readBytes(position, size));
    CffPrivate values;
    values.matrix = owner.matrix().value_or(values.matrix);
    // Subroutines are located from the start of the private dictionary, not of the table.
    if (const uint32_t subroutines = dict.integer(kSubrs, 0))
        values.subroutines.read(table, position + subroutines);
    values.blueValues = dict.edges(kBlueValues, 14);
    values.otherBlues = dict.edges(kOtherBlues, 10);
    values.familyBlues = dict.edges(kFamilyBlues, 14);
    values.familyOtherBlues = dict.edges(kFamilyOtherBlues, 10);
    dict.read(kDefaultWidthX, values.defaultWidthX);
    dict.read(kNominalWidthX, values.nominalWidthX);
    dict.read(kBlueScale, values.blueScale);
    dict.read(kBlueShift, values.blueShift);
    dict.read(kBlueFuzz, values.blueFuzz);
    dict.read(kStdVW, values.stdVW);
    return values;
}

// For points that go through the first matrix and then the second.
FontMatrix concatenate(FontMatrix first, FontMatrix then) {
    return {fracMul(first.a, then.a) + fracMul(first.b, then.c),
            fracMul(first.a, then.b) + fracMul(first.b, then.d),
            fracMul(first.c, then.a) + fracMul(first.d, then.c),
            fracMul(first.c, then.b) + fracMul(first.d, then.d)};
}

}  // namespace

uint64_t CffIndex::read(FontDataStream table, uint64_t position) {
    count_ = table.readU16(position);
    // An empty index is nothing but its count, so the next one begins two bytes on.
    if (count_ == 0) return position + 2;
    offSize_ = table.readU8(position + 2);
    if (offSize_ < 1 || offSize_ > 4) table.fail(FontError::kMalformed);
    offsetsStart_ = position + 3;
    // There is one offset more than entries, and the last marks the end of the data, which is
    // where the following index begins.
    return offset(table, count_);
}

// Stored offsets count from the last byte of their own array.
uint64_t CffIndex::offset(FontDataStream table, uint32_t i) const {
    // For an index at 100 with two entries and one-byte offsets, the array fills 103 to 105; a
    // stored 1 thus means 106, the first byte of data.
    uint64_t stored = 0;
    for (const uint8_t byte : table.readBytes(offsetsStart_ + i * offSize_, offSize_))
        stored = stored << 8 | byte;
    return offsetsStart_ + (count_ + 1) * offSize_ - 1 + stored;
}

FontBytes CffIndex::entry(FontDataStream table, uint32_t i) const {
    if (i >= count_) table.fail(FontError::kMalformed);
    const uint64_t start = offset(table, i);
    return table.readBytes(start, offset(table, i + 1) - start);
}

std::optional<CffFont> CffFont::open(FontError& error, FontBytes table) {
    const FontDataStream data(table, error);
    CffFont font;
    font.table = table;
    CffIndex names, topDicts, strings;
    // Evaluated from the inside out: names, top dictionaries, strings, global subroutines. Each
    // begins where the one before ends, and the header's third byte says where the first begins.
    font.globalSubroutines.read(data,
                                strings.read(data, topDicts.read(data, names.read(data, data.readU8(2)))));
    const Dict top(data, topDicts.entry(data, 0));
    const uint32_t charStrings = top.integer(kCharStrings, 0);
    if (data.readU8(0) != 1 || names.count() != 1 || charStrings == 0) data.fail(FontError::kMalformed);
    font.charStrings.read(data, charStrings);
    font.isCidKeyed_ = top.has(kRos);
    if (font.isCidKeyed_) {
        font.topMatrix_ = top.matrix();
        font.fdSelect_ = top.integer(kFdSelect, 0);
        if (const uint32_t fdArray = top.integer(kFdArray, 0)) font.fdArray_.read(data, fdArray);
        // At least one dictionary is needed, and 256 are as many as the one-byte numbers from
        // fdForGlyph() can tell apart.
        if (font.fdArray_.count() < 1 || font.fdArray_.count() > kMaxFontDicts)
            data.fail(FontError::kMalformed);
    } else {
        font.private_ = readPrivate(data, top);
    }
    if (failed(error)) return {};
    return font;
}

uint32_t CffFont::fdForGlyph(FontDataStream data, Glyph glyph) const {
    if (fdSelect_ == 0) return 0;
    const FontDataStream select = data.from(fdSelect_);
    if (select.readU8(0) == 0) return select.readU8(1 + glyph);
    if (select.readU8(0) == 3) {
        if (select.readU16(1) == 0) return 0;
        // Ranges are three bytes each: first glyph, then dictionary number. A range ends where the
        // next begins, so the last one reads the closing glyph number behind it. With starts 0 and
        // 10 and the end at 20, glyph 12 lies in the second; glyph 20 lies in none and is an
        // error.
        const auto range = select.search(3, select.readU16(1), 3, [&](uint64_t at) {
            return glyph < select.readU16(at) ? -1 : glyph >= select.readU16(at + 3);
        });
        if (range) return select.readU8(*range + 2);
    }
    data.fail(FontError::kMalformed);
    return 0;
}

// The result refers to the one set of values kept here, and a call for a glyph of another
// dictionary overwrites it. Glyphs of the same dictionary in a row cost no new reading.
const CffPrivate& CffFont::selectFontDict(FontError& error, Glyph glyph) {
    if (!isCidKeyed_) return private_;
    const FontDataStream data(table, error);
    const uint32_t fd = fdForGlyph(data, glyph);
    if (fd == currentFd_) return private_;
    const Dict dict(data, fdArray_.entry(data, fd));
    private_ = readPrivate(data, dict);
    // The dictionary's matrix is applied before the font's. Without one of its own, the font's
    // stands alone and is not multiplied with the default.
    if (topMatrix_)
        private_.matrix = dict.has(kFontMatrix) ? concatenate(private_.matrix, *topMatrix_) : *topMatrix_;
    // After a failure no dictionary counts as current, so half-read values are not taken for a
    // later glyph's.
    currentFd_ = failed(error) ? std::nullopt : std::optional(fd);
    return private_;
}

}  // namespace fonts::cff
