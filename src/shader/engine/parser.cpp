/*
 * Turns bytecode into records that work on single components, and into declarations of what the
 * program takes. Parser::run() goes from item to item: metadata fills the declarations and lays
 * out inputs as constants, instructions are checked and split into records. Many results are built
 * in scratch cells and moved to their destination last, because source and destination may share
 * registers. Cell numbers stay sparse until run() has added the output, then compactShaderIds()
 * closes the gaps. Input that breaks a rule or stops early ends the parse by an exception, which
 * parseShaderBytecode() turns into its result.
 */
#include "shader/engine/parser.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <unordered_map>

#include "shader/engine/component_ids.h"

// Bytecode is a row of items. Those from kKernelMetadata on are as long as their fields; all others have
// eight bytes, and kSelect sixteen:
//
//   0     opcode
//   1-2   destination register, little-endian; bit 15: of the integer registers
//   3     bits 0-1: size - 1; bits 2-3: columns of a matrix - 1, 0 for vectors; bits 4-7: components written
//   4-5   source register
//   6     two bits for each component: where it comes from
//   7     texture
//
// Registers have four components. Steps work on single ones, so most items become several records.

namespace {

using enum ShaderOpCode;

// Metadata and the instructions that the code has to tell apart. What works component by component
// is listed in kComponentItems instead; kMatrixProduct is in both, because 0x20 with one column is
// a plain move.
enum Opcode : uint8_t {
    kNop = 0x00,
    kMatrixProduct = 0x20,
    kVectorByMatrix = 0x21,
    kMatrixByVector = 0x22,
    kNormalize = 0x23,
    kLength = 0x24,
    kDistance = 0x25,
    kDot = 0x26,
    kCross = 0x27,
    kAllEqual = 0x28,
    kAnyDifferent = 0x29,
    kLess = 0x2A,
    kLessOrEqual = 0x2B,
    kLogicalNot = 0x2C,
    kLogicalAnd = 0x2D,
    kLogicalOr = 0x2E,
    kLogicalXor = 0x2F,
    kSampleNearest = 0x30,
    kSampleLinear = 0x31,
    kLoadConstant = 0x32,
    kSelectItem = 0x33,
    kIfItem = 0x34,
    kElseItem = 0x35,
    kEndIfItem = 0x36,
    kFloatToBool = 0x38,
    kIntToBool = 0x3A,
    kEqual = 0x3B,
    kNotEqual = 0x3C,
    kAny = 0x3D,
    kAll = 0x3E,
    kKernelMetadata = 0xA0,
    kParameter = 0xA1,
    kParameterMetadata = 0xA2,
    kTexture = 0xA3,
    kKernelName = 0xA4,
    kVersion = 0xA5,
};

constexpr uint8_t kLastChecked = kSelectItem;  // the size of later items says nothing

// Which registers an item works on, "destination, source".
enum class Files : uint8_t { kFloat, kInt, kSame, kFloatInt, kIntFloat };

struct ComponentItem {
    uint8_t opcode;
    Files files;
    ShaderOpCode floatOp, intOp;  // intOp: of integer registers
    bool matrix = false;          // also element by element
};

// Where an item accepts just one pair of register files, floatOp and intOp are the same, so it
// does not matter which one components() picks.
constexpr ComponentItem kComponentItems[] = {
    {0x01, Files::kSame, kAdd, kIntAdd, true},
    {0x02, Files::kSame, kSub, kIntSub, true},
    {0x03, Files::kSame, kMul, kIntMul, true},
    {0x04, Files::kFloat, kRecip, kRecip, true},
    {0x05, Files::kSame, kDiv, kIntDiv},
    {0x06, Files::kFloat, kAtan2, kAtan2},
    {0x07, Files::kFloat, kPow, kPow},
    {0x08, Files::kFloat, kMod, kMod},
    {0x09, Files::kFloat, kMin, kMin},
    {0x0A, Files::kFloat, kMax, kMax},
    {0x0B, Files::kFloat, kStep, kStep},
    {0x0C, Files::kFloat, kSin, kSin},
    {0x0D, Files::kFloat, kCos, kCos},
    {0x0E, Files::kFloat, kTan, kTan},
    {0x0F, Files::kFloat, kAsin, kAsin},
    {0x10, Files::kFloat, kAcos, kAcos},
    {0x11, Files::kFloat, kAtan, kAtan},
    {0x12, Files::kFloat, kExp, kExp},
    {0x13, Files::kFloat, kExp2, kExp2},
    {0x14, Files::kFloat, kLog, kLog},
    {0x15, Files::kFloat, kLog2, kLog2},
    {0x16, Files::kFloat, kSqrt, kSqrt},
    {0x17, Files::kFloat, kRsqrt, kRsqrt},
    {0x18, Files::kFloat, kAbs, kAbs},
    {0x19, Files::kFloat, kSign, kSign},
    {0x1A, Files::kFloat, kFloor, kFloor},
    {0x1B, Files::kFloat, kCeil, kCeil},
    {0x1C, Files::kFloat, kFract, kFract},
    {0x1D, Files::kSame, kMove, kMove, true},
    {0x1E, Files::kIntFloat, kFloatToInt, kFloatToInt},
    {0x1F, Files::kFloatInt, kIntToFloat, kIntToFloat},
    {0x20, Files::kFloat, kMove, kMove},
    {0x37, Files::kIntFloat, kMove, kMove},
    {0x39, Files::kInt, kMove, kMove},
    {0x9D, Files::kFloat, kMove, kMove},
};

struct Comparison {
    uint8_t opcode;
    ShaderOpCode floatOp, intOp;
};
constexpr Comparison kComparisons[] = {
    {kLess, kFloatLt, kIntLt},
    {kLessOrEqual, kFloatLe, kIntLe},
    {kEqual, kFloatEq, kIntEq},
    {kNotEqual, kFloatNe, kIntNe},
};

// Null is no error: instruction() then tries its next table and at last its switch.
template <size_t size, class Item>
const Item* find(const Item (&items)[size], uint8_t opcode) {
    const Item* item = std::ranges::find(items, opcode, &Item::opcode);
    return item == std::end(items) ? nullptr : item;
}

// Thrown when an item breaks a rule; EndOfData when the input stops within an item. Both are
// caught in parseShaderBytecode().
struct Refused {};
struct EndOfData {};

void require(bool condition) {
    if (!condition) throw Refused();
}

// A cursor over the input. Only take() moves it on, after checking the length, so a short input
// ends in EndOfData and not in a read behind the end.
class Bytes {
  public:
    explicit Bytes(std::span<const uint8_t> bytes) : rest_(bytes) {}

    bool empty() const { return rest_.empty(); }
    // Needs at least one byte to be left; run() asks empty() first.
    uint8_t peek() const { return rest_[0]; }
    std::span<const uint8_t> take(size_t count) {
        if (count > rest_.size()) throw EndOfData();
        const auto taken = rest_.first(count);
        rest_ = rest_.subspan(count);
        return taken;
    }
    uint8_t byte() { return take(1)[0]; }
    // Little-endian: the bytes 34 12 give 0x1234.
    uint16_t half() {
        const auto b = take(2);
        return static_cast<uint16_t>(b[0] | b[1] << 8);
    }
    // Big-endian, unlike half(): the bytes 3F 80 00 00 give 1.
    float real() {
        const auto b = take(4);
        return std::bit_cast<float>(uint32_t{b[0]} << 24 | uint32_t{b[1]} << 16 | uint32_t{b[2]} << 8 | b[3]);
    }
    // Reads up to a zero byte, which is taken too but is not part of the result. Without one,
    // `length` covers all that is left and byte() throws EndOfData.
    std::string text() {
        const size_t length = std::ranges::find(rest_, 0) - rest_.begin();
        const std::string result = text(length);
        byte();
        return result;
    }
    // For text whose length was told before it: no zero byte ends it, and one inside is kept.
    std::string text(size_t length) {
        const auto b = take(length);
        return {b.begin(), b.end()};
    }

  private:
    std::span<const uint8_t> rest_;
};

// A register with the components that an item writes or reads, by their place in the item.
struct Components {
    // Bit 15 is kept in the number, so integer registers get ids from kResultId on and never share
    // a cell with float registers.
    uint16_t reg = 0;
    std::array<uint8_t, 4> places = {};
    int count = 0;  // written

    bool isInt() const { return reg & 0x8000; }
    uint32_t operator[](int i) const { return componentId(reg, places[i]); }

    // Bit 3 of the mask is the first component. Beyond those of the mask an item writes the first.
    static Components written(uint16_t reg, uint8_t mask) {
        // Mask 0101 gives places 1 and 3 and a count of 2; the other two places stay 0.
        Components result{reg, {}, 0};
        for (uint8_t k = 0; k < 4; ++k)
            if (hasComponent(mask, k)) result.places[result.count++] = k;
        return result;
    }
    // The top two bits belong to the first component: 0x1B is 00 01 10 11 and reads the places 0,
    // 1, 2, 3 in order. The i-th one is the partner of the i-th component written, not of the one
    // with the same place.
    static Components read(uint16_t reg, uint8_t swizzle) {
        Components result{reg, {}, 4};
        for (int i = 0; i < 4; ++i) result.places[i] = swizzle >> (6 - 2 * i) & 3;
        return result;
    }
};

class Parser {
  public:
    Parser(std::span<const uint8_t> bytes, ShaderOpList* program,
           std::vector<ShaderDeclaration>* declarations)
        : bytes_(bytes), records_(program->records), program_(*program), declarations_(*declarations) {}

    void run() {
        while (!bytes_.empty()) {
            // metadata() expects its opcode to be taken already, while instruction() takes it with
            // the rest of its eight bytes.
            if (bytes_.peek() >= kKernelMetadata)
                metadata(bytes_.byte());
            else
                instruction();
            // Checked after each item, so the list can pass the limit by no more than the records
            // of one item before parsing stops.
            require(records_.size() <= kMostRecords);
        }
        // Blocks have to be closed and an output declared by now. The type of the output is
        // checked here and not where it is declared, since a later output replaces an earlier one.
        require(depth_ == 0 && output_ && output_->type >= 1 && output_->type <= kShaderFloat4);
        // Has to come before the renumbering, which must see the cells that kOutput names, and
        // last of all records, as ShaderOpList promises.
        addOutput();
        program_.outputChannels = output_->type;
        program_.cellCount = compactShaderIds(records_);
    }

  private:
    // Eight bytes may become hundreds of records: programs are small, but what arrives need not be.
    static constexpr size_t kMostRecords = 1 << 20;

    // One item taken apart. `constant` covers the same bytes as the source register, swizzle and
    // texture; which reading counts depends on the opcode.
    struct Instruction {
        uint8_t opcode, texture, mask, swizzle;
        int size;     // 1 to 4
        int columns;  // of a matrix; 1 for vectors
        Components d, r;
        std::span<const uint8_t> constant;
    };

    // The reference holds only until the next record is added, since the list may move as it
    // grows. Callers that set more fields do so at once.
    ShaderOpRecord& add(ShaderOpCode code, uint32_t dest, uint32_t left, uint32_t right) {
        return records_.emplace_back(
            ShaderOpRecord{.code = code, .dest = dest, .right = right, .left = left});
    }
    // `left` repeats the destination although a move has just one source. compactShaderIds()
    // counts both operands, and a 0 there would bring cell 0 into use.
    void move(uint32_t dest, uint32_t from) { add(kMove, dest, dest, from); }
    // Computes dest = dest op right, the form that the items have themselves. For operations with
    // one operand, `right` is the source and the old value is not needed.
    void update(uint32_t dest, ShaderOpCode code, uint32_t right) { add(code, dest, dest, right); }

    // Images take their channels from the first components on. An output of fewer than four may lie further
    // behind in its register, next to something else.
    void addOutput() {
        uint32_t first = componentId(output_->reg, 0);
        uint8_t mask = output_->mask;
        const Components written = Components::written(output_->reg, mask);
        // Places ascend, so the last one tells whether the components start at the front. A
        // two-channel output with mask 0011 has places 2 and 3, and 3 >= 2 sends it through
        // scratch; with mask 1100 the last place is 1 and it stays where it is.
        if (written.count == output_->type && written.places[written.count - 1] >= written.count) {
            first = kScratchId;
            // Sets as many bits from bit 3 down as there are components: for two, 0xF0 >> 2 is
            // 0x3C, and its low four bits are 1100.
            mask = static_cast<uint8_t>(0xF0 >> written.count & 0xF);
            for (int i = 0; i < written.count; ++i) move(first + i, written[i]);
        }
        add(kOutput, first, 0, 0).mask = mask;
    }

    // Takes the eight bytes apart, checks the sizes and hands over to the first handler that knows
    // the opcode. A byte 3 of 0xE2 means mask 1110, size 3 and one column. An opcode that neither
    // the tables nor the switch know is refused.
    void instruction() {
        const auto b = bytes_.take(8);
        const uint8_t mask = b[3] >> 4;
        const auto d = static_cast<uint16_t>(b[1] | b[2] << 8), r = static_cast<uint16_t>(b[4] | b[5] << 8);
        const Instruction in{.opcode = b[0],
                             .texture = b[7],
                             .mask = mask,
                             .swizzle = b[6],
                             .size = (b[3] & 3) + 1,
                             .columns = (b[3] >> 2 & 3) + 1,
                             .d = Components::written(d, mask),
                             .r = Components::read(r, b[6]),
                             .constant = b.subspan(4)};
        if (in.opcode <= kLastChecked) checkSizes(in);
        if (const ComponentItem* item = find(kComponentItems, in.opcode)) return components(in, *item);
        if (const Comparison* item = find(kComparisons, in.opcode)) return compare(in, *item);
        switch (in.opcode) {
            case kNop:
                return;
            case kVectorByMatrix:
            case kMatrixByVector:
                return vectorProduct(in);
            case kNormalize:
            case kLength:
            case kDistance:
            case kDot:
            case kCross:
                return geometry(in);
            case kAllEqual:
            case kAnyDifferent:
                return compareAll(in);
            case kLogicalNot:
            case kLogicalAnd:
            case kLogicalOr:
            case kLogicalXor:
                return logic(in);
            case kSampleNearest:
            case kSampleLinear:
                return sample(in);
            case kLoadConstant:
                return constant(in);
            case kSelectItem:
                return select(in);
            case kIfItem:
            case kElseItem:
            case kEndIfItem:
                return block(in);
            case kFloatToBool:
            case kIntToBool:
                return toBool(in);
            case kAny:
            case kAll:
                return anyOrAll(in);
            default:
                throw Refused();
        }
    }

    // Lets the handlers rely on the mask and the size agreeing, so they may loop over either. For
    // matrices it checks the register files alone, and the handlers look at the mask where it
    // matters.
    static void checkSizes(const Instruction& in) {
        if (in.columns > 1) return require(!in.d.isInt() && !in.r.isInt());
        switch (in.opcode) {
            case kLoadConstant:
                return;
            // The size is that of the source here; the result is a single number.
            case kLength:
                return require(in.d.count == 1);
            // The size counts the two coordinates, while the mask picks from the four channels of
            // the result.
            case kSampleNearest:
            case kSampleLinear:
                return require(in.size == 2);
            case kSelectItem:
                return require(in.size == 1);
            default:
                return require(in.d.count == in.size);
        }
    }

    static bool fits(const Instruction& in, Files files) {
        const bool d = in.d.isInt(), r = in.r.isInt();
        switch (files) {
            case Files::kFloat:
                return !d && !r;
            case Files::kInt:
                return d && r;
            case Files::kSame:
                return d == r;
            case Files::kFloatInt:
                return !d && r;
            case Files::kIntFloat:
                return d && !r;
        }
        return false;
    }

    // Calls use(row, column) for each element, column by column.
    template <class Use>
    static void forElements(int columns, Use use) {
        for (int column = 0; column < columns; ++column)
            for (int row = 0; row < columns; ++row) use(row, column);
    }
    // A 2x2 matrix lies in one register, column after column; larger ones take a register for each
    // column. Row 1 of column 1 is component 3 of `first` for two columns, but component 1 of the
    // register after it for three.
    static uint32_t elementId(int columns, uint16_t first, int row, int column) {
        return columns == 2 ? componentId(first, 2 * column + row) : componentId(first + column, row);
    }

    // Whether the item, component by component, would read what it has just written: "f1.xyz = f1.zyx".
    static bool readsWritten(const Instruction& in) {
        for (int i = 1; i < in.d.count; ++i)
            for (int earlier = 0; earlier < i; ++earlier)
                if (in.d[earlier] == in.r[i]) return true;
        return false;
    }

    void components(const Instruction& in, const ComponentItem& item) {
        if (in.columns == 1) {
            require(fits(in, item.files));
            const ShaderOpCode code = in.d.isInt() ? item.intOp : item.floatOp;
            const bool isMixed = readsWritten(in);
            // All sources are copied before the first write, so that each step sees the values
            // from before the item. Without a clash the copies are saved.
            for (int i = 0; isMixed && i < in.d.count; ++i) move(kScratchId + i, in.r[i]);
            for (int i = 0; i < in.d.count; ++i) update(in.d[i], code, isMixed ? kScratchId + i : in.r[i]);
            return;
        }
        // Matrices name whole registers and so have an empty mask. Operations that are not marked
        // as working element by element are refused, except the product, which has its own way.
        require(fits(in, Files::kFloat) && in.mask == 0 && (item.matrix || in.opcode == kMatrixProduct));
        if (in.opcode == kMatrixProduct) return matrixProduct(in);
        forElements(in.columns, [&](int row, int column) {
            update(elementId(in.columns, in.d.reg, row, column), item.floatOp,
                   elementId(in.columns, in.r.reg, row, column));
        });
    }

    // Makes d = d * r. The element at (row, column) is the sum of d(row, k) * r(k, column) over k.
    // Each element of `d` is needed for a whole row of results, so nothing is written to it until
    // all of them stand in scratch.
    void matrixProduct(const Instruction& in) {
        const int n = in.columns;
        const auto d = [&](int row, int column) { return elementId(n, in.d.reg, row, column); };
        const auto r = [&](int row, int column) { return elementId(n, in.r.reg, row, column); };
        const auto result = [&](int row, int column) { return kScratchId + (n == 2 ? 2 : 4) * column + row; };
        forElements(n, [&](int row, int column) {
            // The place behind `sum` is free for products, because elements are made column by
            // column and the next result has not been started. For 2x2, the sum at offset 1 uses
            // offset 2, which becomes row 0 of column 1 only afterwards.
            const uint32_t sum = result(row, column), product = sum + 1;
            move(sum, r(0, column));
            update(sum, kMul, d(row, 0));
            for (int k = 1; k < n; ++k) {
                move(product, r(k, column));
                update(product, kMul, d(row, k));
                update(sum, kAdd, product);
            }
        });
        forElements(n, [&](int row, int column) { move(d(row, column), result(row, column)); });
    }

    // The vector is the destination and the matrix the source, whichever comes first in the
    // product. The result replaces the vector, so it is gathered in scratch while its old
    // components are still being read.
    void vectorProduct(const Instruction& in) {
        const int n = in.columns;
        // checkSizes() has not compared the mask with anything when there are several columns.
        require(in.d.count == n);
        if (n == 1) return;
        for (int j = 0; j < n; ++j) {
            // Products for result j fill the cells from j on, and the sum stays in the first of
            // them. Later cells are overwritten in the next round, when they are no longer needed:
            // with n = 3, j = 0 uses offsets 0 to 2 and j = 1 uses 1 to 3.
            const uint32_t sum = kScratchId + j;
            for (int k = 0; k < n; ++k) {
                const bool vectorFirst = in.opcode == kVectorByMatrix;
                // With the vector first, k runs down column j of the matrix; with the matrix
                // first, it runs along row j.
                move(sum + k, elementId(n, in.r.reg, vectorFirst ? k : j, vectorFirst ? j : k));
                update(sum + k, kMul, in.d[k]);
            }
            for (int k = 1; k < n; ++k) update(sum, kAdd, sum + k);
        }
        for (int j = 0; j < n; ++j) move(in.d[j], kScratchId + j);
    }

    void geometry(const Instruction& in) {
        require(fits(in, Files::kFloat));
        require(in.opcode == kNormalize || in.columns == 1);
        // A cross product exists for three components only. A dot product may have a single one,
        // but the others need at least two.
        require(in.opcode == kCross ? in.size == 3 : in.opcode == kDot || in.size > 1);
        const Components &d = in.d, &r = in.r;
        constexpr uint32_t s = kScratchId;
        switch (in.opcode) {
            case kNormalize:
                // Multiplies by the reciprocal root of the sum of squares: for (3, 4) the sum is
                // 25, `s` becomes 0.2 and the results are 0.6 and 0.8. `s` is a factor of each
                // component, so the results start behind it, over the square that is no longer
                // needed.
                sumOfSquares(s, s + 1, r, in.size);
                update(s, kRsqrt, s);
                for (int k = 0; k < in.size; ++k) {
                    move(s + 1 + k, r[k]);
                    update(s + 1 + k, kMul, s);
                }
                for (int k = 0; k < in.size; ++k) move(d[k], s + 1 + k);
                return;
            case kLength:
                sumOfSquares(s, s + 1, r, in.size);
                return update(d[0], kSqrt, s);
            case kDistance:
                // The first square is made in `s` itself, which starts the sum without a zero;
                // later ones are made in s + 1 and added.
                for (int k = 0; k < in.size; ++k) {
                    const uint32_t square = k == 0 ? s : s + 1;
                    move(square, d[k]);
                    update(square, kSub, r[k]);
                    update(square, kMul, square);
                    if (k > 0) update(s, kAdd, square);
                }
                // The destination is also one of the two points, so its first component may change
                // only now.
                return update(d[0], kSqrt, s);
            case kDot:
                for (int k = 0; k < in.size; ++k) {
                    const uint32_t product = k == 0 ? s : s + 1;
                    move(product, d[k]);
                    update(product, kMul, r[k]);
                    if (k > 0) update(s, kAdd, product);
                }
                // The mask names all components that are multiplied, but the result goes to the
                // first of them alone.
                return move(d[0], s);
            default: {
                // The results gather in s, s + 4 and s + 8, the second products in the place behind.
                constexpr int kFactors[3][4] = {{1, 2, 2, 1}, {2, 0, 0, 2}, {0, 1, 1, 0}};
                // Component k is d[a] * r[b] - d[c] * r[e], with a, b, c and e from row k of the
                // table. For k = 0 this is d[1] * r[2] - d[2] * r[1].
                for (int k = 0; k < 3; ++k) {
                    // `other` is the place of the next result. That does no harm, since the
                    // difference is finished before the next round overwrites it.
                    const uint32_t result = s + 4 * k, other = result + 4;
                    move(result, d[kFactors[k][0]]);
                    update(result, kMul, r[kFactors[k][1]]);
                    move(other, d[kFactors[k][2]]);
                    update(other, kMul, r[kFactors[k][3]]);
                    update(result, kSub, other);
                }
                for (int k = 0; k < 3; ++k) move(d[k], s + 4 * k);
            }
        }
    }

    // Leaves the sum in `sum` and uses `square` for each later term, so the two must differ, and
    // neither may be a component of `r`. Expects a count of at least 1.
    void sumOfSquares(uint32_t sum, uint32_t square, const Components& r, int count) {
        move(sum, r[0]);
        update(sum, kMul, r[0]);
        for (int k = 1; k < count; ++k) {
            move(square, r[k]);
            update(square, kMul, r[k]);
            update(sum, kAdd, square);
        }
    }

    // The operands keep their values; the results go to the first components of the result
    // register, in the order of the mask. A comparison of y and w thus sets its components 0 and
    // 1, and the others stay as they were.
    void compare(const Instruction& in, const Comparison& item) {
        require(fits(in, Files::kSame) && in.columns == 1);
        for (int i = 0; i < in.d.count; ++i) {
            move(kScratchId + i, in.d[i]);
            update(kScratchId + i, in.d.isInt() ? item.intOp : item.floatOp, in.r[i]);
        }
        // The result register can itself be an operand, so it is written only after all components
        // have been compared.
        for (int i = 0; i < in.d.count; ++i) move(kResultId + i, kScratchId + i);
    }

    // Joins the comparisons of all pairs into one result: with "and" for kAllEqual, with "or" for
    // kAnyDifferent. Matrices are compared element by element, so a 3x3 one makes nine pairs.
    void compareAll(const Instruction& in) {
        require(fits(in, Files::kSame));
        const bool all = in.opcode == kAllEqual;
        const ShaderOpCode code = in.d.isInt() ? (all ? kIntEq : kIntNe) : (all ? kFloatEq : kFloatNe);
        int done = 0;
        const auto element = [&](uint32_t left, uint32_t right) {
            move(kScratchId, left);
            update(kScratchId, code, right);
            // The first pair sets the result and later ones are joined to it, so its old value has
            // no influence.
            if (done++ == 0)
                move(kResultId, kScratchId);
            else
                update(kResultId, all ? kIntAnd : kIntOr, kScratchId);
        };
        if (in.columns == 1) {
            for (int i = 0; i < in.d.count; ++i) element(in.d[i], in.r[i]);
            return;
        }
        forElements(in.columns, [&](int row, int column) {
            element(elementId(in.columns, in.d.reg, row, column),
                    elementId(in.columns, in.r.reg, row, column));
        });
    }

    void logic(const Instruction& in) {
        require(fits(in, Files::kInt) && in.columns == 1 && in.size == 1);
        // In the order of the opcodes from kLogicalNot on, which have to stay consecutive:
        // kLogicalOr is two behind it and picks kIntOr.
        constexpr ShaderOpCode kCodes[] = {kIntNot, kIntAnd, kIntOr, kIntXor};
        update(in.d[0], kCodes[in.opcode - kLogicalNot], in.r[0]);
    }

    void sample(const Instruction& in) {
        require(!in.d.isInt() && in.texture < kMostShaderTextures);
        // add() takes `left` before `right`, so the first coordinate ends up in `right` and the
        // second in `left`. `dest` is the start of the register whatever the mask is, because the
        // mask counts from there.
        ShaderOpRecord& record = add(kSample, componentId(in.d.reg, 0), in.r[1], in.r[0]);
        record.mask = in.mask;
        record.texture = in.texture;
        record.linear = in.opcode == kSampleLinear;
    }

    // Integers are the first two bytes, little-endian and without a sign, so FF FF is 65535;
    // floats are all four, big-endian. One cell holds the value, and each component written gets a
    // move from it.
    void constant(const Instruction& in) {
        const auto c = in.constant;
        const uint32_t id =
            in.d.isInt()
                ? constantId(static_cast<uint32_t>(c[0] | c[1] << 8), false)
                : constantId(uint32_t{c[0]} << 24 | uint32_t{c[1]} << 16 | uint32_t{c[2]} << 8 | c[3], true);
        for (int i = 0; i < in.d.count; ++i) move(in.d[i], id);
    }

    // The first constant that equals this one, made when there is none. Of floats the two zeros are equal,
    // and what is no number equals nothing.
    uint32_t constantId(uint32_t bits, bool isFloat) {
        // Keeps the ids of constants below kScratchId. The test comes before the search, so once
        // the limit is reached even a known constant is refused.
        require(constantCount_ < kMostConstants);
        const float value = std::bit_cast<float>(bits);
        // The cell found may hold the other zero, or an integer 0, which has the bits of the
        // positive one. An integer 0 does not take this way: it must not get the bits of a
        // negative zero.
        if (isFloat && value == 0 && anyZero_) return *anyZero_;
        const bool comparable = !isFloat || value == value;
        // Cells have no type, so an integer and a float with the same bits share one.
        if (const auto known = constants_.find(bits); comparable && known != constants_.end())
            return known->second;
        const uint32_t id = kConstantId + 4 * constantCount_++;
        add(kConst, id, 0, 0).extra = bits;
        // Changes nothing when the bits are known already, as for a repeated value that is no
        // number; the first cell stays the one on record.
        constants_.emplace(bits, id);
        if (value == 0 && !anyZero_) anyZero_ = id;
        return id;
    }

    // Two choices of four bytes follow the usual eight: register, swizzle and, in the top two bits
    // of the last byte, the size - 1. How many components are written depends on that size and not
    // on the mask.
    void select(const Instruction& in) {
        struct Choice {
            Components from;
            int size;
        };
        const auto choice = [&] {
            const auto b = bytes_.take(4);
            const auto reg = static_cast<uint16_t>(b[0] | b[1] << 8);
            return Choice{Components::read(reg, b[2]), (b[3] >> 6) + 1};
        };
        // The order matters: the choice for a condition that holds comes first in the bytecode.
        const Choice yes = choice(), no = choice();
        require(in.r.isInt() && in.columns == 1 && yes.size == no.size);
        require(yes.from.isInt() == no.from.isInt() && yes.from.isInt() == in.d.isInt());
        for (int i = 0; i < yes.size; ++i) {
            const uint32_t condition = componentId(in.r.reg, in.r.places[i] | (i > 0 ? in.r.places[0] : 0));
            // `extra` is a cell here, not a value, and compactShaderIds() renumbers it like the
            // operands.
            add(kSelect, kScratchId + i, yes.from[i], condition).extra = no.from[i];
        }
        // The destination may be the condition or one of the choices, so it is written after all
        // components have been chosen.
        for (int i = 0; i < yes.size; ++i) move(in.d[i], kScratchId + i);
    }

    // Writes the marks of a block and keeps count of the open ones. An else or an end without an
    // open block is refused here, a block left open at the end of the input in run().
    void block(const Instruction& in) {
        if (in.opcode == kIfItem) {
            require(in.r.isInt());
            ++depth_;
            hasElse_ = false;
            // The condition fills all three fields for the same reason as in move():
            // compactShaderIds() would count a 0 as cell 0.
            add(kIf, in.r[0], in.r[0], in.r[0]);
            return;
        }
        require(depth_ > 0);
        if (in.opcode == kElseItem) {
            require(!hasElse_);
            hasElse_ = true;
            add(kElse, 0, 0, 0);
        } else {
            --depth_;
            hasElse_ = false;
            add(kEndIf, 0, 0, 0);
        }
    }

    // Whether the source is not 0. It may be the destination too.
    void toBool(const Instruction& in) {
        for (int i = 0; i < in.d.count; ++i) {
            move(kScratchId, in.r[i]);
            // A value xor itself is 0 whatever the cell held before, and 0 has the same bits as an
            // integer and as a float, so it serves both comparisons below.
            update(kScratchId + 1, kIntXor, kScratchId + 1);
            update(kScratchId, in.r.isInt() ? kIntNe : kFloatNe, kScratchId + 1);
            move(in.d[i], kScratchId);
        }
    }

    // The mask tells how many components of the source are joined, but only the first component it
    // names is written.
    void anyOrAll(const Instruction& in) {
        require(fits(in, Files::kInt));
        move(kScratchId, in.r[0]);
        for (int i = 1; i < in.d.count; ++i)
            update(kScratchId, in.opcode == kAny ? kIntOr : kZeroIfZero, in.r[i]);
        move(in.d[0], kScratchId);
    }

    // --- What is told about the program

    void metadata(uint8_t opcode) {
        switch (opcode) {
            case kKernelMetadata:
                return kernelMetadata();
            case kParameter:
                return parameter();
            case kParameterMetadata:
                return parameterMetadata();
            case kTexture: {
                ShaderDeclaration& texture = declare(ShaderDeclaration::kTexture);
                texture.index = bytes_.byte();
                texture.channels = bytes_.byte();
                texture.name = bytes_.text();
                return;
            }
            // This name is told by its length, while the name of a texture ends with a zero byte.
            case kKernelName: {
                const size_t length = bytes_.half();
                declare(ShaderDeclaration::kKernelName).value = bytes_.text(length);
                return;
            }
            case kVersion: {
                const uint16_t low = bytes_.half(), high = bytes_.half();
                // Only the bytes 01 00 00 00 pass.
                return require(low == 1 && high == 0);
            }
            default:
                throw Refused();
        }
    }

    // The reference holds until the next declaration is added.
    ShaderDeclaration& declare(ShaderDeclaration::Kind kind) {
        ShaderDeclaration& made = declarations_.emplace_back();
        made.kind = kind;
        return made;
    }

    // Values are integers or text, nothing else. The integer has two bytes and no sign, so FF FF
    // becomes 65535.
    void kernelMetadata() {
        const uint8_t type = bytes_.byte();
        require(type == kShaderInt || type == kShaderString);
        ShaderDeclaration& entry = declare(ShaderDeclaration::kKernelMetadata);
        entry.key = bytes_.text();
        if (type == kShaderInt)
            entry.value = int32_t{bytes_.half()};
        else
            entry.value = bytes_.text();
    }

    void parameter() {
        constexpr uint8_t kInput = 1, kOutputParameter = 2, kFloat2 = 2;
        const uint8_t qualifier = bytes_.byte(), type = bytes_.byte();
        const uint16_t reg = bytes_.half();
        const uint8_t mask = bytes_.byte();
        current_ = bytes_.text();
        // Cleared for each parameter, so that a default value after an output or "_OutCoord"
        // changes no records of an earlier input.
        values_ = {};
        // Has to precede shaderValueCount(), which uses the type as an index.
        require(type != kShaderString && type < kShaderTypeCount && mask < 16);
        const Components components = Components::written(reg, mask);
        // The place of the pixel comes from the engine, not from the caller: it gets coordinate
        // records but no declaration, and does not count among the parameters.
        if (*current_ == "_OutCoord") {
            require(qualifier == kInput && type == kFloat2);
            for (int i = 0; i < std::min(components.count, 2); ++i)
                add(i == 0 ? kCoordX : kCoordY, components[i], 0, 0);
            return;
        }
        // Outputs are only remembered; run() checks the type and adds the record.
        if (qualifier == kOutputParameter) {
            output_ = {reg, mask, type};
            return;
        }
        ShaderDeclaration& input = declare(ShaderDeclaration::kParameter);
        input.name = *current_;
        input.type = type;
        input.index = parameterCount_++;
        // The values of an input are constants that follow each other in the list from here on,
        // matrices column by column. It is an index into the records, which the renumbering of
        // cells leaves valid.
        input.firstValue = static_cast<uint32_t>(records_.size());
        const int count = shaderValueCount(type), columns = matrixColumns(type);
        if (columns > 1)
            forElements(columns, [&](int row, int column) {
                // They start as 0 and keep that unless a default value follows.
                add(kConst, elementId(columns, reg, row, column), 0, 0);
            });
        else
            for (int i = 0; i < count; ++i) add(kConst, components[i], 0, 0);
        values_ = {input.firstValue, count};
    }

    // Types 5, 6 and 7 have 2, 3 and 4 columns; all others count as 1.
    static int matrixColumns(uint8_t type) {
        constexpr uint8_t kFloat2x2 = 5;
        return type >= kFloat2x2 && type <= kShaderFloat4x4 ? type - kFloat2x2 + 2 : 1;
    }

    void parameterMetadata() {
        const uint8_t type = bytes_.byte();
        std::string key = bytes_.text();
        // Only the type and the key are taken in this case.
        if (type == 0 || type >= kShaderTypeCount) return;
        ShaderDeclaration::Value value;
        std::vector<uint32_t> bits;
        if (type == kShaderString) {
            value = bytes_.text();
        } else if (isShaderFloat(type)) {
            auto& floats = value.emplace<std::vector<float>>();
            // `bits` keeps the same numbers as cells hold them, ready to be put into the records.
            for (int i = 0; i < shaderValueCount(type); ++i) {
                floats.push_back(bytes_.real());
                bits.push_back(std::bit_cast<uint32_t>(floats.back()));
            }
        } else {
            auto& integers = value.emplace<std::vector<int32_t>>();
            for (int i = 0; i < shaderValueCount(type); ++i) {
                integers.push_back(bytes_.half());
                bits.push_back(static_cast<uint32_t>(integers.back()));
            }
        }
        // Checked only now, because the value has to be taken even if there is no parameter that
        // it could belong to.
        if (!current_) return;
        // A default value given as text cannot go into cells, so it is passed on as ordinary
        // metadata.
        const bool isDefault = key == "defaultValue" && type != kShaderString;
        ShaderDeclaration& entry =
            declare(isDefault ? ShaderDeclaration::kDefaultValue : ShaderDeclaration::kParameterMetadata);
        entry.name = *current_;
        entry.type = type;
        entry.key = std::move(key);
        entry.value = std::move(value);
        if (!isDefault) return;
        // A default that is too short leaves the remaining components at 0, and what is too much
        // is ignored: two numbers for a parameter with three set the first two.
        for (int i = 0; i < std::min<int>(values_.count, static_cast<int>(bits.size())); ++i)
            records_[values_.first + i].extra = bits[i];
    }

    struct Output {
        uint16_t reg;
        uint8_t mask, type;
    };
    struct Values {
        uint32_t first = 0;
        int count = 0;
    };

    Bytes bytes_;
    std::vector<ShaderOpRecord>& records_;
    // `records_` is the list inside this one, so records go straight into the caller's program.
    ShaderOpList& program_;
    std::vector<ShaderDeclaration>& declarations_;

    std::unordered_map<uint32_t, uint32_t> constants_;  // by their bits
    // The cell of the first constant that is 0 when seen as a float, of either sign.
    std::optional<uint32_t> anyZero_;
    uint32_t constantCount_ = 0;
    uint32_t depth_ = 0;
    bool hasElse_ = false;  // of the block that was opened or closed last: one for all depths

    std::optional<Output> output_;
    // Stays empty until the first parameter, and metadata before that is read but dropped.
    std::optional<std::string> current_;  // the parameter that was declared last
    Values values_;                       // its records, if it is an input
    // Gives inputs their index. Outputs and "_OutCoord" take none.
    int parameterCount_ = 0;
};

}  // namespace

// Expects a type below kShaderTypeCount. Matrices count all their elements, so type 6 has 9; types
// without numbers have 0.
int shaderValueCount(uint8_t type) {
    constexpr uint8_t kCounts[kShaderTypeCount] = {0, 1, 2, 3, 4, 4, 9, 16, 1, 2, 3, 4, 0, 1, 2, 3, 4};
    return kCounts[type];
}

// Both results are emptied first, so nothing of an earlier program remains. When parsing fails
// they hold what was read up to that point, so they count only with kAccepted. Other exceptions,
// such as a failed allocation, pass through to the caller.
ShaderParseResult parseShaderBytecode(std::span<const uint8_t> bytes, ShaderOpList* program,
                                      std::vector<ShaderDeclaration>* declarations) {
    try {
        *program = {};
        declarations->clear();
        Parser(bytes, program, declarations).run();
        return ShaderParseResult::kAccepted;
    } catch (const Refused&) {
        return ShaderParseResult::kRefused;
    } catch (const EndOfData&) {
        return ShaderParseResult::kEndOfData;
    }
}
