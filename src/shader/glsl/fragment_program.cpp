/*
 * Translates a shader's tokens into the text of a GLSL fragment program, in one pass over the
 * instructions. Each instruction adds statements to the body, and a register's first use may add a
 * declaration; the two texts grow apart and are joined at the end, because declarations must stand
 * before main(). Declarations in the stream have to come ahead of their use, since they fix a
 * sampler's type and which constants are not uniforms. Instructions that are not known leave no
 * text.
 */
#include "shader/glsl/fragment_program.h"

#include <algorithm>
#include <array>
#include <bit>
#include <bitset>
#include <cstdio>
#include <span>

#include "shader/glsl/operand_text.h"
#include "shader/glsl/token_stream.h"

using namespace shader_token;

namespace {

// Instructions whose text is one expression. In it A, B and C stand for the sources.
struct Expression {
    Opcode opcode;
    // Capital A, B and C are replaced wherever they stand, so no function's name here may contain
    // one. A question mark becomes the instruction's comparison.
    const char* text;
    // A dot product needs this: dp3 into one channel still reads three of each source.
    int channels[3] = {0, 0, 0};  // that a source gives; 0: as many as are written
};
constexpr Expression kExpressions[] = {
    {kMov, "A"},
    {kAdd, "A + B"},
    {kSub, "A - B"},
    {kMad, "A * B + C"},
    {kMul, "B * A"},
    {kRcp, "1.0/(A)"},
    {kRsq, "inversesqrt(A)"},
    {kDp3, "dot(A, B)", {3, 3}},
    {kDp4, "dot(A, B)", {4, 4}},
    {kMin, "min(A, B)"},
    {kMax, "max(A, B)"},
    {kExp, "exp2(A)"},
    {kLog, "log2(A)"},
    {kLrp, "mix(C, B, A)"},
    {kFrc, "fract(A)"},
    {kPow, "pow(A, B)"},
    {kCrs, "cross(A, B)"},
    {kAbs, "abs(A)"},
    {kNrm, "normalize(A)", {3}},
    {kDp2Add, "dot(A, B) + C", {2, 2, 1}},
    {kDsx, "dFdx(A)"},
    {kDsy, "dFdy(A)"},
    {kSetp, "A?B"},
};

struct MatrixProduct {
    Opcode opcode;
    // The matrix lies in successive registers, one dot product for each: m4x3 makes 3 products of
    // 4 channels.
    int registers, vectorLength;
};
constexpr MatrixProduct kMatrixProducts[] = {
    {kM4x4, 4, 4}, {kM4x3, 3, 4}, {kM3x4, 4, 3}, {kM3x3, 3, 3}, {kM3x2, 2, 3}};

// By the low three bits of an instruction's controls: 1 is greater, 2 equal, 4 less, and sums
// combine them, so 3 is >= and 5 is !=.
constexpr const char* kComparisons[] = {"", " > ", " == ", " >= ", " < ", " != ", " <= ", ""};
constexpr uint32_t kProjective = 1, kBiased = 2;  // controls of a texture load

// The texts for one kind of sampler. A projective load takes one more channel, the divisor, than a
// plain one.
struct TextureType {
    const char *sampler, *load, *coordinates, *projected;
};
constexpr TextureType kTextureTypes[] = {
    {},
    {"1D", "texture1D", ".x", ".xy"},
    {"2D", "texture2D", ".xy", ".xyz"},
    {"Cube", "textureCube", ".xyz", ".xyzw"},
    {"3D", "texture3D", ".xyz", ".xyzw"},
    {"1DShadow", "shadow1D", ".xyz", ".xyzw"},
    {"2DShadow", "shadow2D", ".xyz", ".xyzw"},
};

class Translation {
  public:
    // Keeps a reference to the words, so the stream must outlive this object.
    explicit Translation(const ShaderTokenStream& stream) : words_(stream.words()) {}

    std::string run() {
        std::string text =
            "/*\n * Made from a program in tokens.\n * Samplers s0 and up, constants c0 and up.\n */\n\n";
        // Here the heading is all there is, without a main().
        if (words_.size() <= 2) return text;
        // Starts at 1, as the first word is no instruction.
        for (size_t at = 1; at < words_.size();) {
            const uint32_t instruction = words_[at];
            if (opcode(instruction) == kComment) {
                // A comment keeps its length in the upper 16 bits, unlike the instructions
                // measured by length() below.
                at += 1 + (instruction >> 16);
                continue;
            }
            const size_t end = at + 1 + length(instruction);
            // Opcodes past the last known one are stepped over by their length. An instruction
            // whose operands would reach beyond the last word is dropped, and the loop ends there.
            if (opcode(instruction) <= kBreakp && end <= words_.size())
                translate(instruction, {words_.data() + at + 1, length(instruction)});
            at = end;
        }
        text += declarations_ + "vec2 vFlip(vec4 v) {return vec2(v.x, v.y);}\nvoid main(void)\n{\n" + body_ +
                "}\n";
        return text;
    }

  private:
    using Operands = std::span<const uint32_t>;

    // An operand that is missing reads as the first temporary.
    static uint32_t operand(Operands operands, size_t i) { return i < operands.size() ? operands[i] : kLast; }

    void translate(uint32_t instruction, Operands operands);
    bool translateControl(uint32_t instruction, Operands operands);
    bool translateDeclaration(uint32_t instruction, Operands operands);
    void translateLoad(uint32_t instruction, Operands operands);
    void translateCompare(Operands operands);
    void translateProduct(const MatrixProduct& product, Operands operands);

    // Declared outside main(), so a register first written inside a block is still known after it.
    void declareTemporary(uint32_t destination) {
        if (type(destination) != kTemporary || temporaries_.test(number(destination))) return;
        temporaries_.set(number(destination));
        declarations_ += "vec4 r" + std::to_string(number(destination)) + ";\n";
    }
    void declareConstants(Operands sources) {
        for (uint32_t source : sources) {
            // A constant that the stream defines itself is already marked by translateDeclaration,
            // so it gets no uniform of the same name.
            if (type(source) != kConstant || constants_.test(number(source))) continue;
            constants_.set(number(source));
            declarations_ += "uniform vec4 c" + std::to_string(number(source)) + ";\n";
        }
    }
    void assign(uint32_t destination, const std::string& expression) {
        // Prefix and suffix enclose the expression, so both must come from the same destination.
        // The count is that of the channels written: mask 0111 gives 3.
        body_ += writeDestinationRegister(destination) + " = " + writeDestinationPrefix(destination) +
                 expression + writeDestinationSuffix(destination, std::popcount(mask(destination))) + ";\n";
    }

    const std::vector<uint32_t>& words_;
    std::string declarations_, body_;
    std::bitset<0x800> temporaries_, constants_;  // that are declared
    // Indexed by sampler number; 0 means not declared.
    std::array<uint32_t, 0x800> samplers_ = {};   // their texture types
    // Numbers the loops, so that nested ones get different counters.
    int loops_ = 0;
};

// A move that changes nothing.
bool isIdle(uint32_t destination, uint32_t source) {
    // Another register, or any modifier on either side, makes the move count.
    if (type(source) != type(destination) || number(source) != number(destination) || modifier(source) ||
        result(destination) || shift(destination))
        return false;
    for (uint32_t channel = 0; channel < 4; ++channel) {
        // Only written channels matter: moving r0.xxxx to r0.x is idle, to r0.y it is not.
        if (mask(destination) >> channel & 1 && (swizzle(source) >> 2 * channel & 3) != channel) return false;
    }
    return true;
}

// Tries the special forms first, then the table of expressions. Operand 0 is the destination
// there, so A, B and C are operands 1 to 3.
void Translation::translate(uint32_t instruction, Operands operands) {
    const uint32_t code = opcode(instruction), destination = operand(operands, 0);
    if (translateDeclaration(instruction, operands) || translateControl(instruction, operands)) return;
    if (code == kTexld || code == kTexldd) return translateLoad(instruction, operands);
    if (code == kCmp) return translateCompare(operands);
    for (const MatrixProduct& product : kMatrixProducts) {
        if (product.opcode == code) return translateProduct(product, operands);
    }
    const auto* known = std::find_if(std::begin(kExpressions), std::end(kExpressions),
                                     [&](const Expression& e) { return e.opcode == code; });
    // Left before anything is declared, so that a skipped instruction leaves no trace.
    if (known == std::end(kExpressions) || (code == kMov && isIdle(destination, operand(operands, 1))))
        return;
    declareTemporary(destination);
    std::string text;
    for (const char* c = known->text; *c; ++c) {
        const size_t source = size_t(*c - 'A');
        // Characters below 'A' wrap round to huge numbers, so one comparison rules out both sides:
        // '(' is 40 - 65.
        if (source < 3) {
            const uint32_t token = operand(operands, source + 1);
            declareConstants({&token, 1});
            const int channels = known->channels[source];
            text += writeSourceOperand(token, kAllChannels,
                                       channels ? channels : std::popcount(mask(destination)));
        } else if (*c == '?') {
            text += kComparisons[controls(instruction) & 7];
        } else {
            text += *c;
        }
    }
    assign(destination, text);
}

// Answers whether the instruction was a declaration, even if it gave no text; otherwise translate
// goes on trying.
bool Translation::translateDeclaration(uint32_t instruction, Operands operands) {
    const uint32_t code = opcode(instruction), first = operand(operands, 0);
    auto value = [&](size_t i) { return std::bit_cast<float>(operand(operands, i)); };
    // Room enough: %f writes a float in at most 47 characters (sign, 39 digits, point, 6
    // decimals), so four take 188.
    char line[400];
    switch (code) {
        case kDcl: {
            const uint32_t type = textureType(first), sampler = number(operand(operands, 1));
            // A dcl without a texture type declares no sampler and needs no text. The upper bound
            // keeps samplers_ to valid indexes of kTextureTypes, on which translateLoad depends.
            if (type == 0 || type >= std::size(kTextureTypes)) return true;
            samplers_[sampler] = type;
            std::snprintf(line, sizeof line, "uniform sampler%s s%u;\n", kTextureTypes[type].sampler,
                          sampler);
            break;
        }
        case kDef:
            // Marks it as declared, or its first use would add a uniform as well.
            constants_.set(number(first));
            std::snprintf(line, sizeof line, "const vec4 %s = vec4 (%f, %f, %f, %f);\n",
                          writeDestinationRegister(first).c_str(), value(1), value(2), value(3), value(4));
            break;
        case kDefb:
            std::snprintf(line, sizeof line, "bool %s = %s;\n", writeDestinationRegister(first).c_str(),
                          operand(operands, 1) ? "true" : "false");
            break;
        case kDefi:
            // Only the first number is taken; a rep with this register uses it as its count.
            std::snprintf(line, sizeof line, "int %s = %u;\n", writeDestinationRegister(first).c_str(),
                          operand(operands, 1));
            break;
        default:
            return false;
    }
    declarations_ += line;
    return true;
}

// Writes what is not a plain assignment: branches, loops, discards and sincos. Answers false for
// other instructions, without having added any text.
bool Translation::translateControl(uint32_t instruction, Operands operands) {
    auto source = [&](size_t i) { return writeSourceOperand(operand(operands, i), kAllChannels, 4); };
    auto comparison = [&] {
        declareConstants(operands);
        return source(0) + kComparisons[controls(instruction) & 7] + source(1);
    };
    const uint32_t first = operand(operands, 0);
    switch (opcode(instruction)) {
        case kSincos: {
            declareTemporary(first);
            // The first operand is written, not read, so it is left out. A subspan may not begin
            // past the end, hence the min for an instruction without operands.
            declareConstants(operands.subspan(std::min<size_t>(1, operands.size())));
            const std::string angle = writeSourceOperand(operand(operands, 1), kAllChannels, 1);
            const std::string name = "r" + std::to_string(number(first));
            // Cosine belongs in the first channel and sine in the second, each only if the mask
            // asks for it.
            if (mask(first) & 1) body_ += name + ".r = cos(" + angle + ");\n";
            if (mask(first) & 2) body_ += name + ".g = sin(" + angle + ");\n";
            return true;
        }
        case kTexkill:
            // The operand stands in a destination's place but is read here, so its mask tells
            // which channels are tested.
            declareTemporary(first);
            body_ += "if (" + writeDestinationPrefix(first) + writeDestinationRegister(first) +
                     writeDestinationSuffix(first, std::popcount(mask(first))) + " < 0) discard;\n";
            return true;
        case kIf:
            body_ += "if (" + source(0) + ")\n{\n";
            return true;
        case kIfc:
            body_ += "if (" + comparison() + ")\n{\n";
            return true;
        case kElse:
            body_ += "} else {\n";
            return true;
        case kEndIf:
        case kEndRep:
            // If and rep open one brace each, so one closes either. Pairing is up to the tokens;
            // nothing here counts them.
            body_ += "}\n";
            return true;
        case kBreak:
            body_ += "break;\n";
            return true;
        case kBreakc:
            body_ += "if (" + comparison() + ") break;\n";
            return true;
        case kBreakp:
            body_ += "if (" + source(0) + ") break;\n";
            return true;
        case kRep: {
            // Two nested loops count with loop0 and loop1.
            const std::string counter = "loop" + std::to_string(loops_++);
            body_ +=
                "for (int " + counter + " = 0; " + counter + " < " + source(0) + "; " + counter + "++)\n{\n";
            return true;
        }
        default:
            return false;
    }
}

void Translation::translateLoad(uint32_t instruction, Operands operands) {
    const uint32_t destination = operand(operands, 0), coordinate = operand(operands, 1),
                   sampler = operand(operands, 2);
    declareTemporary(destination);
    // For a sampler that was not declared this is the empty entry, whose texts are null; hence the
    // tests before they are used.
    const TextureType& texture = kTextureTypes[samplers_[number(sampler)]];
    const bool isProjective = controls(instruction) == kProjective;
    // Setting all four mask bits keeps every channel of a texture coordinate, from which `part`
    // then selects. Other registers go through vFlip, which gives their first two.
    const std::string place = type(coordinate) == kTextureCoordinate
                                  ? writeDestinationRegister(coordinate | 15 << 16)
                                  : "vFlip(" + writeSourceOperand(coordinate, kAllChannels, 4) + ")";
    // A 2D load becomes texture2D with .xy of the place, a projective one texture2DProj with .xyz.
    std::string text = (texture.load ? texture.load : "") + std::string(isProjective ? "Proj(" : "(") +
                       writeSourceOperand(sampler, kAllChannels, 4) + ", " + place;
    if (const char* part = isProjective ? texture.projected : texture.coordinates) text += part;
    // GLSL takes the bias as a third argument; the tokens carry it in the coordinate's fourth
    // channel.
    if (controls(instruction) == kBiased) text += ", (" + place + ").w";
    if (opcode(instruction) == kTexldd) {
        declareConstants(operands.subspan(std::min<size_t>(3, operands.size())));
        // Operands 3 and 4 are the gradients, which follow the coordinates.
        for (size_t i : {3, 4}) text += ", " + writeSourceOperand(operand(operands, i), kAllChannels, 4);
    }
    assign(destination, text + ")");
}

// The tokens choose for each channel, but ?: in GLSL takes a single truth value. So one choice
// serves for all channels only if they share a condition; otherwise each gets its own.
void Translation::translateCompare(Operands operands) {
    const uint32_t destination = operand(operands, 0), condition = operand(operands, 1);
    declareTemporary(destination);
    declareConstants(operands.subspan(std::min<size_t>(1, operands.size())));
    const int written = std::popcount(mask(destination));
    auto choice = [&](int conditionChannel, int channel, int channels) {
        return "(" + writeSourceOperand(condition, conditionChannel, 4) + " >= 0.0) ? " +
               writeSourceOperand(operand(operands, 2), channel, channels) + " : " +
               writeSourceOperand(operand(operands, 3), channel, channels);
    };
    // A swizzle that repeats one channel is a multiple of 0x55: .yyyy is 0x55, while .xyzw, 0xE4,
    // leaves 58. As all four are then equal, channel 1 stands for any.
    if (swizzle(condition) % 0x55 == 0) return assign(destination, choice(1, kAllChannels, written));

    // The results wait in variables until all are known, as the destination may also be a source.
    // The braces let the next compare use the same names.
    body_ += "{ float a, b, c, d;\n";
    for (int i = 0; i < written; ++i) {
        body_ += std::string(1, char('a' + i)) + " = " + writeDestinationPrefix(destination) +
                 choice(i, i, 4) + writeDestinationSuffix(destination, 1) + ";\n";
    }
    // Cuts the list to the variables in use: 3 written take 7 characters, "a, b, c". The max keeps
    // an empty mask from turning -2 into a huge length.
    const std::string all = std::string("a, b, c, d").substr(0, size_t(std::max(3 * written - 2, 0)));
    body_ += writeDestinationRegister(destination) + " = " +
             (written == 1 ? all : "vec" + std::to_string(written) + "(" + all + ")") + "; }\n";
}

void Translation::translateProduct(const MatrixProduct& product, Operands operands) {
    const uint32_t destination = operand(operands, 0), vector = operand(operands, 1);
    declareTemporary(destination);
    declareConstants({&vector, 1});
    std::string text = "vec" + std::to_string(product.registers) + "(";
    for (int i = 0; i < product.registers; ++i) {
        // The register's number is in the token's lowest bits, so adding i names the next row:
        // from c4, m4x3 goes on to c5 and c6. The token names only the first, so each row is
        // declared here.
        const uint32_t row = operand(operands, 2) + uint32_t(i);
        declareConstants({&row, 1});
        text += (i ? ", dot(" : "dot(") + writeSourceOperand(vector, kAllChannels, product.vectorLength) +
                ", " + writeSourceOperand(row, kAllChannels, product.vectorLength) + ")";
    }
    assign(destination, text + ")");
}

}  // namespace

std::string generateFragmentProgram(const ShaderTokenStream& stream) {
    // A Translation adds to its texts as it runs, so each stream gets a new one.
    return Translation(stream).run();
}
