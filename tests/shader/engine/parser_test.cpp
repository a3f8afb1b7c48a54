/*
 * Tests the shader parser by writing small programs as text, assembling them to bytes and parsing
 * those. Some tests look only at the verdict, others at the declarations or constant records that
 * come out. The ones about arithmetic go further: they draw a single pixel with the engine and
 * compare its floats exactly, with no tolerance. Parsed holds what one parse produced, and run
 * builds on it to get from text to pixel.
 */
#include "shader/engine/parser.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>

#include "odc/shader.h"
#include "shader/engine/program.h"

namespace {

// Ends in a newline so that further lines can be appended directly.
constexpr char kOutput[] = "out float4 f1 dst\n";

// The order of the members matters: the initializer of result makes the parser fill code and
// declarations through pointers, so both must already be constructed. Were result declared first,
// they would be written before their lifetime began.
struct Parsed {
    explicit Parsed(const std::string& text)
        : result(parseShaderBytecode(odc::assembleShader(text), &code, &declarations)) {}

    ShaderOpList code;
    std::vector<ShaderDeclaration> declarations;
    ShaderParseResult result;
};

// The float channels of the only pixel.
std::vector<float> run(const std::string& text) {
    Parsed parsed(text);
    EXPECT_EQ(parsed.result, ShaderParseResult::kAccepted) << text;
    // EXPECT_EQ does not stop the function, so a refused program leaves here with an empty vector,
    // which matches no expected pixel.
    if (parsed.result != ShaderParseResult::kAccepted) return {};
    std::vector<float> pixel(parsed.code.outputChannels);
    const ShaderImage inputs[kMostShaderTextures];
    const ShaderImage target{.pixels = pixel.data(),
                             .width = 1,
                             .height = 1,
                             .format = ShaderImage::kFloats,
                             .channels = parsed.code.outputChannels};
    // The position 0.5, 0.5 is the centre of the pixel.
    ShaderProgram(std::make_shared<ShaderCode>(parsed.code), false)
        .renderSpan(target, inputs, 0.5f, 0.5f, 1, 0, 1, 1);
    return pixel;
}

TEST(ShaderParser, AcceptsAndRefuses) {
    using enum ShaderParseResult;
    // Many rows come in pairs that differ in one detail, so that the refusal can be put down to
    // that detail. For example, texture 14 is accepted and 15 refused, and a size that does not
    // fit is refused at eight bytes, while the same item cut to seven counts as data that end too
    // early. The last row shows that else is counted per block: the inner if may close before the
    // outer one gets its own else.
    const struct {
        std::string text;
        ShaderParseResult result;
    } cases[] = {
        {"", kRefused},  // no output
        {"out float4 f1 dst", kAccepted},
        {"out float2x2 f1 dst", kRefused},
        {"version 1\nout float f1 dst", kAccepted},
        {"version 2\nout float f1 dst", kRefused},
        {"out float4 f1 dst\nraw A500000001", kRefused},  // the version is little-endian
        {"out float4 f1 dst\nraw 0000000000000000", kRefused},
        {"out float4 f1 dst\nraw 5000000000000000", kRefused},
        {"out float4 f1 dst\nraw A6", kRefused},
        // Data that end inside an item
        {"out float4 f1 dst\nraw 01000080", kEndOfData},
        {"out float4 f1 dst\nraw A10104", kEndOfData},
        {"out float4 f1 dst\nraw A300046100", kAccepted},  // a whole one of fewer than eight bytes
        {"out float4 f1 dst\nraw A3000461", kEndOfData},   // its name does not end
        {"out float4 f1 dst\nraw 3300008000800000", kEndOfData},
        // Registers of the wrong kind, sizes that do not fit
        {"out float4 f1 dst\nadd f1.x i1.x", kRefused},
        {"out float4 f1 dst\nsin i1.x i1.x", kRefused},
        {"out float4 f1 dst\ntoint i1.xy f1.xy", kAccepted},
        {"out float4 f1 dst\ntoint f1.xy f1.xy", kRefused},
        {"out float4 f1 dst\nlt f1.x i1.x", kRefused},
        {"out float4 f1 dst\nraw 01010081010000", kEndOfData},
        {"out float4 f1 dst\nraw 0101008101000000", kRefused},  // one component, size 2
        {"out float4 f1 dst\nnormalize f1.x f2.x", kRefused},
        {"out float4 f1 dst\ncross f1.xy f2.xy", kRefused},
        {"out float4 f1 dst\nand i1.xy i2.xy", kRefused},
        {"out float4 f1 dst\nmatmul:3 f1 f4", kAccepted},
        {"out float4 f1 dst\nsin:3 f1 f4", kRefused},
        {"out float4 f1 dst\nmatvec:2 f1.xyz f4", kRefused},
        {"out float4 f1 dst\nselect f1.xy i0.x f2.xy f3.xy", kAccepted},
        {"out float4 f1 dst\nselect f1.xy i0.x f2.xy i3.xy", kRefused},
        {"out float4 f1 dst\nselect f1.xy f0.x f2.xy f3.xy", kRefused},
        {"out float4 f1 dst\nnear f1 f0.xy 14", kAccepted},
        {"out float4 f1 dst\nnear f1 f0.xy 15", kRefused},
        {"out float4 f1 dst\nlinear f1 f0.xy 255", kRefused},
        // Parameters
        {"out float4 f1 dst\nin float2 f0 _OutCoord", kAccepted},
        {"out float4 f1 dst\nin float3 f0 _OutCoord", kRefused},
        {"out float4 f1 dst\nraw A1010C00000F6100", kRefused},  // a string
        {"out float4 f1 dst\nraw A1010100001F6100", kRefused},  // a fifth component
        {"out float4 f1 dst\nraw A00161000000", kRefused},      // a float about the kernel
        // Blocks
        {"out float4 f1 dst\nif i0.x", kRefused},
        {"out float4 f1 dst\nendif", kRefused},
        {"out float4 f1 dst\nelse", kRefused},
        {"out float4 f1 dst\nif f0.x\nendif", kRefused},
        {"out float4 f1 dst\nif i0.x\nelse\nelse\nendif", kRefused},
        {"out float4 f1 dst\nif i0.x\nelse\nif i1.x\nendif\nelse\nendif", kAccepted},
    };
    // The cast to int makes a failure print plain numbers, and the text tells which row it was.
    for (const auto& c : cases) EXPECT_EQ(int(Parsed(c.text).result), int(c.result)) << c.text;
}

TEST(ShaderParser, LimitsWhatLittleDataBecome) {
    // Each product of matrices takes eight bytes and 192 steps.
    odc::Bytes bytes = odc::assembleShader(kOutput);
    const odc::Bytes product = odc::assembleShader("matmul:4 f4 f8");
    // Appends 800,000 bytes that stand for 19.2 million steps. Every item is whole, so the
    // expected verdict is a refusal and not kEndOfData.
    for (int i = 0; i < 100000; ++i) bytes.insert(bytes.end(), product.begin(), product.end());
    ShaderOpList code;
    std::vector<ShaderDeclaration> declarations;
    EXPECT_EQ(parseShaderBytecode(bytes, &code, &declarations), ShaderParseResult::kRefused);
}

TEST(ShaderParser, TellsWhatTheProgramDeclares) {
    // A note belongs to the input before it: "lost" is told under _OutCoord, "range" and "hint"
    // under m.
    Parsed parsed(
        "name swirl\nmeta vendor \"us\"\nmeta size 515\nin float2 f0 _OutCoord\nnote float lost 1\n"
        "in float2x2 f2 m 1 2 3 4\nnote int3 range 1 2 3\nnote string hint \"a b\"\nin bool i1.y on 1\n"
        "texture 2 3 back\nout float3 f1 dst");
    ASSERT_EQ(parsed.result, ShaderParseResult::kAccepted);
    using D = ShaderDeclaration;
    std::string told;
    // Writes one line per declaration: kind, name, key, type, index, channels, then the value if
    // it is a string or a list. An empty name or key still leaves its space, hence the double
    // spaces in the expected text.
    for (const D& d : parsed.declarations) {
        told += std::to_string(d.kind) + " " + d.name + " " + d.key + " " + std::to_string(d.type) + " " +
                std::to_string(d.index) + " " + std::to_string(d.channels);
        if (const auto* text = std::get_if<std::string>(&d.value)) told += " \"" + *text + "\"";
        // The floats used here are whole, so the cast loses nothing and avoids the six decimals
        // that to_string would print.
        if (const auto* floats = std::get_if<std::vector<float>>(&d.value))
            for (float value : *floats) told += " " + std::to_string(int(value));
        if (const auto* integers = std::get_if<std::vector<int32_t>>(&d.value))
            for (int value : *integers) told += " " + std::to_string(value);
        told += "\n";
    }
    EXPECT_EQ(told,
              "0   0 0 0 \"swirl\"\n1  vendor 0 0 0 \"us\"\n1  size 0 0 0\n"
              "3 _OutCoord lost 1 0 0 1\n"
              "2 m  5 0 0\n4 m defaultValue 5 0 0 1 2 3 4\n3 m range 10 0 0 1 2 3\n3 m hint 12 0 0 \"a b\"\n"
              "2 on  13 1 0\n4 on defaultValue 13 0 0 1\n5 back  0 2 3\n");
    // A single integer is not a list, so the loop above leaves it out and it is checked here. 515
    // is 0x203, whose bytes differ, so reading them in the wrong order would show.
    EXPECT_EQ(std::get<int32_t>(parsed.declarations[2].value), 515);
    for (const D& d : parsed.declarations) {
        if (d.kind != D::kParameter || d.name != "m") continue;
        // firstValue is a position among the records, and the four defaults follow one another
        // there in the order of the text, each as the bits of its float.
        for (int i = 0; i < 4; ++i)
            EXPECT_EQ(parsed.code.records[d.firstValue + i].extra, std::bit_cast<uint32_t>(float(i + 1)));
    }
}

TEST(ShaderParser, ItemsOfManySteps) {
    const std::string start = "out float4 f1 dst\n";
    // Matrices lie column by column: 1 2 3 4 has the columns (1, 2) and (3, 4), so times (5, 6) it
    // gives 5 * 1 + 6 * 3 = 23 and 5 * 2 + 6 * 4 = 34. With the vector on the left it is 5 * 1 + 6
    // * 2 = 17 and 5 * 3 + 6 * 4 = 39. Where the source names fewer components than are written,
    // its last one repeats, as in 23, 34, 34, 34. In the rows that write what they read, copying
    // zyx onto xyz in place would give 3, 2, 3 instead of 3, 2, 1.
    const struct {
        std::string text;
        std::vector<float> pixel;
    } cases[] = {
        {"in float2x2 f2 a 1 2 3 4\nin float2x2 f3 b 5 6 7 8\nmatmul:2 f2 f3\nmov f1 f2", {23, 34, 31, 46}},
        {"in float2x2 f2 a 1 2 3 4\nin float2 f3 v 5 6\nmatvec:2 f3.xy f2\nmov f1 f3.xy", {23, 34, 34, 34}},
        {"in float2x2 f2 a 1 2 3 4\nin float2 f3 v 5 6\nvecmat:2 f3.xy f2\nmov f1 f3.xy", {17, 39, 39, 39}},
        {"in float3 f2 a 1 2 3\nin float3 f3 b 4 5 7\ncross f2.xyz f3\nmov f1 f2", {-1, 5, -3, 0}},
        {"in float3 f2 a 1 2 3\nin float3 f3 b 4 5 7\ndot f2.xyz f3\nmov f1 f2", {35, 2, 3, 0}},
        {"in float2 f2 a 1 2\nin float2 f3 b 4 6\ndistance f2.xy f3\nlength f1.x f3.xz\nmov f1.y f2.x",
         {4, 5, 0, 0}},
        {"in float3 f2 a 0 3 4\nnormalize f1.xyz f2", {0, 3 * (1 / 5.0f), 4 * (1 / 5.0f), 0}},
        {"in float2 f2 a 1 2\nalleq f2.xy f2.xy\ntofloat f1.x i0.x\nanyne f2.xy f2.yx\ntofloat f1.y i0.x",
         {1, 1, 0, 0}},
        {"const i1.x 513\ntofloat f1.x i1.x\nnot i1.x i1.x\ntofloat f1.y i1.x", {513, 0, 0, 0}},
        {"const i1.xy 2\nconst i1.z 0\nall i1.x i1.xyz\nany i1.y i1.yz\ntofloat f1.xy i1.xy", {2, 2, 0, 0}},
        {"const f2.x -3\nitobool i1.x i1.x\ntobool i2.x f2.x\ntofloat f1.x i1.x\ntofloat f1.y i2.x",
         {0, 1, 0, 0}},
        // Items that write what they read
        {"in float3 f2 a 1 2 3\nmov f2.xyz f2.zyx\nmov f1.xyz f2", {3, 2, 1, 0}},
        {"in float2 f1 a 3 4\nlength f1.y f1.xy", {3, 5, 0, 0}},
        {"in float2 f1 a 3 4\ndot f1.xy f1.yx", {24, 4, 0, 0}},
        {"const i0.x 1\nconst i0.y 2\neq i0.xy i0.yx\ntofloat f1.xy i0.xy", {0, 0, 0, 0}},
        // What is 0 again for each pixel: a register that nobody has written
        {"add f1.x f2.x\nconst f2.x 5", {0, 0, 0, 0}},
        {"const f2.x 1\nbits i1.x f2.x\ntofloat f1.x i1.x", {0x3F800000, 0, 0, 0}},
    };
    for (const auto& c : cases) EXPECT_EQ(run(start + c.text), c.pixel) << c.text;
}

// Equal constants share a cell; no number equals nothing, and the two zeros are equal as floats.
TEST(ShaderParser, SharesConstants) {
    // Counts the constant records left after parsing, not the const lines in the text.
    const auto count = [](const std::string& constants) {
        const Parsed parsed(kOutput + constants);
        return std::ranges::count(parsed.code.records, ShaderOpCode::kConst, &ShaderOpRecord::code);
    };
    EXPECT_EQ(count("const f1.x 0\nconst f1.y -0\nconst i1.x 0"), 1);
    EXPECT_EQ(count("const f1.x 2\nconst f1.y 2\nconst f1.z 3"), 2);
    // 7FC00000 is a NaN, so even the same bits twice must stay two records.
    EXPECT_EQ(count("raw 320100807FC00000\nraw 320100807FC00000"), 2);
}

}  // namespace
