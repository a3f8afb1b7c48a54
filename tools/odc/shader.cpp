/*
 * Assembles a text listing into the bytes of a shader, in one pass and with one item per line.
 * Assembler::run cuts each line down to its code and hands it to item, whose first word picks a
 * kind of record or else names an instruction. Everything is appended to out_ at once and nothing
 * is patched later, so the bytes follow the order of the lines. Opcodes and type numbers are
 * positions in the tables below, which must therefore keep their order. Mistakes are reported
 * through the Words of the line.
 */
#include "odc/shader.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <iterator>

#include "odc/words.h"

namespace odc {
namespace {

// By opcode.
constexpr std::string_view kOperations[] = {
    "nop",    "add",      "sub",    "mul",   "rcp",     "div",    "atan2",  "pow",    "mod",
    "min",    "max",      "step",   "sin",   "cos",     "tan",    "asin",   "acos",   "atan",
    "exp",    "exp2",     "log",    "log2",  "sqrt",    "rsqrt",  "abs",    "sign",   "floor",
    "ceil",   "fract",    "mov",    "toint", "tofloat", "matmul", "vecmat", "matvec", "normalize",
    "length", "distance", "dot",    "cross", "alleq",   "anyne",  "lt",     "le",     "not",
    "and",    "or",       "xor",    "near",  "linear",  "const",  "select", "if",     "else",
    "endif",  "bits",     "tobool", "copyi", "itobool", "eq",     "ne",     "any",    "all"};
// Those that need special treatment. Each value must equal the position of its name in
// kOperations: "length" has 36 others before it, hence 0x24.
enum Opcode {
    kVectorByMatrix = 0x21,
    kMatrixByVector = 0x22,
    kLength = 0x24,
    kNearest = 0x30,
    kLinear = 0x31,
    kConstant = 0x32,
    kSelect = 0x33,
    kIf = 0x34,
    kElse = 0x35,
    kEndIf = 0x36,
};

struct Type {
    std::string_view name;
    // How many numbers a value of this type consists of; 0 for a string, which is written as text
    // instead.
    int values;
};
// By number.
constexpr Type kTypes[] = {{"", 0},         {"float", 1},    {"float2", 2},    {"float3", 3}, {"float4", 4},
                           {"float2x2", 4}, {"float3x3", 9}, {"float4x4", 16}, {"int", 1},    {"int2", 2},
                           {"int3", 3},     {"int4", 4},     {"string", 0},    {"bool", 1},   {"bool2", 2},
                           {"bool3", 3},    {"bool4", 4}};
// Types up to kLastMatrix hold floats, and values() relies on that border.
constexpr int kFirstMatrix = 5, kLastMatrix = 7, kString = 12;

struct Register {
    int number = 0;
    std::vector<int> components;  // as written; none: all

    // The top bit tells integer registers from float ones: i3 is 0x8003, f3 is 3.
    bool isInt() const { return number & 0x8000; }
    // `first` is the bit that stands for x; y, z and w follow below it. For .xz a first of 8 gives
    // 10, and 0x80 gives 0xA0. Order and repetition get lost here, unlike in source().
    int mask(int first) const {
        int bits = 0;
        for (int component : components) bits |= first >> component;
        return bits;
    }
};

class Assembler {
  public:
    Bytes run(std::string_view text, int line) {
        for (const std::string& each : split(text, '\n')) {
            // A semicolon ends the code even inside quotes. Without one, find gives npos and
            // substr keeps the whole line.
            const std::string_view code = std::string_view(each).substr(0, each.find(';'));
            // Counted for empty lines, too, so that messages name the right line.
            Words words(code, line++);
            if (!words.hasWord()) continue;
            item(&words);
            words.end();
        }
        // Gives the bytes away, so an Assembler is good for one run.
        return std::move(out_);
    }

  private:
    void byte(int value) { out_.push_back(uint8_t(value)); }
    // Low byte first, while real() writes the high byte first: 0x1234 becomes 34 12, but 1.0
    // becomes 3F 80 00 00.
    void half(int value) {
        byte(value);
        byte(value >> 8);
    }
    void real(double value) {
        const auto bits = std::bit_cast<uint32_t>(float(value));
        for (int shift = 24; shift >= 0; shift -= 8) byte(int(bits >> shift));
    }
    void text(const std::string& value) {
        out_.insert(out_.end(), value.begin(), value.end());
        byte(0);
    }

    static std::string unquoted(const std::string& word) {
        return word.starts_with('"') ? word.substr(1, word.size() - 2) : word;
    }

    static int typeNumber(Words* line) {
        const std::string name = line->word("a type");
        const auto* type = std::ranges::find(kTypes, name, &Type::name);
        if (type == std::end(kTypes)) line->fail("no type is called " + name);
        return int(type - kTypes);
    }

    // "f3.xz" gives number 3 with components 0 and 2. Letters may repeat and come in any order.
    static Register readRegister(Words* line) {
        const std::string word = line->word("a register");
        const size_t dot = std::min(word.find('.'), word.size());
        Register result;
        const bool isInt = word[0] == 'i';
        if (!isInt && word[0] != 'f') line->fail("a register begins with f or i, not as " + word);
        // Takes what stands between the first letter and the dot, or the end of the word if it has
        // no dot.
        result.number =
            line->toWhole(word.substr(1, dot - 1), "a register", 0, 0x7FFF) | (isInt ? 0x8000 : 0);
        for (size_t i = dot + 1; i < word.size(); ++i) {
            const size_t component = std::string_view("xyzw").find(word[i]);
            if (component == std::string_view::npos) line->fail("no component is called so: " + word);
            result.components.push_back(int(component));
        }
        return result;
    }

    // The last component stands for those that are not written.
    void source(const Register& reg) {
        int places = 0;
        for (size_t i = 0; i < 4; ++i) {
            const auto& named = reg.components;
            // Two bits for each of four places, the first one highest: .xz reads x, z, z, z and
            // gives 0x2A; no components give x, y, z, w and 0x1B.
            places = places << 2 | (named.empty() ? int(i) : named[std::min(i, named.size() - 1)]);
        }
        half(reg.number);
        byte(places);
    }

    // Fewer values than the type has: the last one is repeated.
    void values(int type, Words* line) {
        double value = 0;
        for (int i = 0; i < kTypes[type].values; ++i) {
            // The first value is required, as number() is asked for it even at the end of the
            // line. A float3 with "1 0" becomes 1, 0, 0.
            if (line->hasWord() || i == 0) value = line->number("a value");
            // Floats take four bytes, integers and booleans two, without their fraction.
            type <= kLastMatrix ? real(value) : half(int(value));
        }
    }

    void item(Words* line) {
        const std::string name = line->word("an item");
        if (name == "name") {
            const std::string value = line->word("a name");
            byte(0xA4);
            // This name has its length in front and no zero behind, unlike those written by
            // text().
            half(int(value.size()));
            out_.insert(out_.end(), value.begin(), value.end());
        } else if (name == "version") {
            byte(0xA5);
            half(line->whole("a version", 0, 0xFFFF));
            // Fills the version up to four bytes: 1 becomes 01 00 00 00.
            half(0);
        } else if (name == "meta") {
            const std::string key = line->word("a key"), value = line->word("a value");
            // The quote decides the type: quoted values are stored as strings, others as type 8,
            // an int of 16 bits.
            const bool isText = value.starts_with('"');
            byte(0xA0);
            byte(isText ? kString : 8);
            text(key);
            isText ? text(unquoted(value)) : half(line->toWhole(value, "a value", 0, 0xFFFF));
        } else if (name == "texture") {
            byte(0xA3);
            byte(line->whole("a texture", 0, 255));
            byte(line->whole("channels", 0, 255));
            text(line->word("a name"));
        } else if (name == "note") {
            const int type = typeNumber(line);
            byte(0xA2);
            byte(type);
            text(line->word("a key"));
            type == kString ? text(unquoted(line->word("a text"))) : values(type, line);
        } else if (name == "raw") {
            const std::string digits = line->word("bytes");
            // Two hexadecimal digits make a byte, so "A501" gives A5 01. The bytes go out without
            // any record around them.
            for (size_t i = 0; i + 1 < digits.size(); i += 2) {
                uint8_t value = 0;
                std::from_chars(&digits[i], &digits[i] + 2, value, 16);
                byte(value);
            }
        } else if (name == "in" || name == "out") {
            parameter(line, name == "in" ? 1 : 2);
        } else {
            instruction(line, name);
        }
    }

    void parameter(Words* line, int qualifier) {
        const int type = typeNumber(line);
        Register reg = readRegister(line);
        const bool isMatrix = type >= kFirstMatrix && type <= kLastMatrix;
        // A float3 without components takes x, y and z, so its mask is 14. A matrix keeps none and
        // has the mask 0.
        if (reg.components.empty() && !isMatrix)
            for (int i = 0; i < kTypes[type].values; ++i) reg.components.push_back(i);
        byte(0xA1);
        byte(qualifier);
        byte(type);
        half(reg.number);
        byte(reg.mask(8));
        text(line->word("a name"));
        // A default value is optional. It becomes a record of its own right behind the parameter,
        // laid out like a "note" with the key "defaultValue".
        if (!line->hasWord()) return;
        byte(0xA2);
        byte(type);
        text("defaultValue");
        values(type, line);
    }

    void instruction(Words* line, const std::string& name) {
        const size_t colon = std::min(name.find(':'), name.size());
        const auto* found = std::ranges::find(kOperations, name.substr(0, colon));
        if (found == std::end(kOperations)) line->fail("no operation is called " + name);
        const int opcode = int(found - kOperations);
        // The digit behind the colon: "matmul:3" gives 2, and 0 means no matrix.
        const int matrix = colon < name.size() ? name[colon + 1] - '1' : 0;  // columns - 1
        // Leaves before a destination is read, since these have none.
        if (opcode >= kIf && opcode <= kEndIf) return block(line, opcode);

        Register dest = readRegister(line);
        const bool hasVector = opcode == kVectorByMatrix || opcode == kMatrixByVector;
        // A product with a vector yields a vector as long as the matrix is wide, so "vecmat:3"
        // fills x, y and z. Other matrix results keep an empty mask, and plain operations fill all
        // four.
        if (dest.components.empty() && (!matrix || hasVector))
            for (int i = 0; i < (matrix ? matrix + 1 : 4); ++i) dest.components.push_back(i);
        std::optional<Register> from;
        if (opcode != kConstant) from = readRegister(line);
        // The count of components less one. The later cases override the earlier ones.
        int size = int(dest.components.size()) - 1;
        if (opcode == kNearest || opcode == kLinear) size = 1;
        if (opcode == kSelect || matrix) size = 0;
        // The result is a single number, so the count comes from the source. Without components
        // this is -1, whose two low bits are 3 and so mean four.
        if (opcode == kLength) size = int(from->components.size()) - 1;

        byte(opcode);
        half(dest.number);
        // From the top: four bits of mask, two for the matrix, two for the size. "add f1.xy f2"
        // gives 0xC1.
        byte((size & 3) | matrix << 2 | dest.mask(0x80));
        if (opcode == kConstant) {
            const double value = line->number("a value");
            // The value takes the four bytes where others have their source, so the instruction
            // stays eight bytes long; an integer is filled up with zeros.
            if (!dest.isInt()) return real(value);
            half(int(value));
            return half(0);
        }
        source(*from);
        byte(opcode == kNearest || opcode == kLinear ? line->whole("a texture", 0, 255) : 0);
        // Only select has two more sources, of four bytes each. The top two bits of their last
        // byte hold the destination's count less one: 0x80 for .xyz.
        for (int i = 0; opcode == kSelect && i < 2; ++i) {
            source(readRegister(line));
            byte(int(dest.components.size() - 1) << 6);
        }
    }

    // Keeps the eight bytes of other instructions with an empty destination. Only "if" reads a
    // register, its condition; "else" and "endif" write register 0 in its place.
    void block(Words* line, int opcode) {
        byte(opcode);
        half(0);
        byte(0);
        source(opcode == kIf ? readRegister(line) : Register());
        byte(0);
    }

    Bytes out_;
};

}  // namespace

// Each call has its own Assembler, so nothing carries over. firstLine is the number that messages
// give to the first line of the text.
Bytes assembleShader(std::string_view text, int firstLine) {
    return Assembler().run(text, firstLine);
}

}  // namespace odc
