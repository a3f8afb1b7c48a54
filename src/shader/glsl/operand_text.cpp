/*
 * Turns the register, channel and modifier bits of a single token into GLSL text. registerText
 * names the register, and the destination and source writers add channels and modifiers to that
 * name. Prefix and suffix are two halves of one wrapper around a right-hand side, so both need the
 * same destination token or the parentheses do not match. Nothing is kept between calls.
 */
#include "shader/glsl/operand_text.h"

#include "shader/glsl/token_stream.h"

using namespace shader_token;

namespace {

constexpr char kLetters[] = "rgba";

std::string registerText(uint32_t token) {
    const std::string n = std::to_string(number(token));
    switch (type(token)) {
        case kTemporary:
            return "r" + n;
        case kInput:
            return "gl_Color";
        case kConstant:
        case kConstant2:
        case kConstant2 + 1:
        case kConstant4:
            return "c" + n;
        case kTextureCoordinate:
            return "gl_TexCoord[" + n + "]";
        case kOutput:
            return "o" + n;
        case kInteger:
            return "i" + n;
        case kColorOutput:
            return "gl_FragColor";
        case kDepthOutput:
            return "oD";
        case kSampler:
            return "s" + n;
        case kBoolean:
            return "b" + n;
        case kLoop:
            return "aL";
        case kHalf:
            return "t" + n;
        case kMiscellaneous:
            return "m" + n;
        case kLabel:
            return "L" + n;
        case kPredicate:
            return "p" + n;
        default:
            return n;
    }
}

struct ModifierText {
    const char *before = "", *afterRegister = "", *end = "";
};
// Indexed by the four modifier bits, so there must be sixteen entries; the last two stay empty.
// `afterRegister` stands before the swizzle and `end` behind it: twice gives "(r1 * 2.0).rgb",
// negate "-(r1.rgb)".
constexpr ModifierText kModifiers[16] = {
    {},
    {"-(", "", ")"},              // negate
    {"(", " - .5)", ""},          // bias
    {"-(", " - .5)", ""},         // bias and negate
    {"(", " * 2.0 - 1.0)", ""},   // sign
    {"-(", " * 2.0 - 1.0)", ""},  // sign and negate
    {"(1.0 - ", ")", ""},         // complement
    {"(", " * 2.0)", ""},         // twice
    {"-(", " * 2.0)", ""},        // twice and negate
    {"("},                        // the divisions need the register again
    {"("},
    {"abs(", "", ")"},
    {"-abs(", "", ")"},
    {"!", "", ""},
};

}  // namespace

std::string writeDestinationRegister(uint32_t token) {
    std::string text = registerText(token);
    // A full mask needs no letters. Mask 5 has bits 0 and 2 set and gives ".rb".
    if (mask(token) == 15) return text;
    text += '.';
    for (int channel = 0; channel < 4; ++channel) {
        if (mask(token) >> channel & 1) text += kLetters[channel];
    }
    return text;
}

std::string writeSourceOperand(uint32_t token, int channel, int count) {
    const std::string name = registerText(token);
    // A label keeps its digits behind a small l and takes neither modifier nor swizzle.
    if (type(token) == kLabel) return "l" + name.substr(1);
    const ModifierText& modified = kModifiers[modifier(token)];
    std::string text = modified.before + name;
    if (modifier(token) == kDivideByZ) text += " / " + name + ".b)";
    if (modifier(token) == kDivideByW) text += " / " + name + ".a)";
    text += modified.afterRegister;
    // Two bits a channel, the lowest first: swizzle 0x1B gives a, b, g, r.
    auto letter = [&](int i) { return kLetters[swizzle(token) >> 2 * i & 3]; };
    // `channel` counts only when `count` is 4; a smaller count writes its first letters whatever
    // `channel` says.
    if (count == 4 && channel != kAllChannels) {
        text += std::string(".") + letter(channel);
    } else if ((count != 4 || swizzle(token) != kIdentitySwizzle)) {
        text += '.';
        for (int i = 0; i < count; ++i) text += letter(i);
    }
    return text + modified.end;
}

std::string writeDestinationPrefix(uint32_t token) {
    std::string text;
    if (result(token) == kPartialPrecision) text = "(";
    if (result(token) == kSaturate) text = "clamp(";
    return shift(token) ? text + "(" : text;
}

std::string writeDestinationSuffix(uint32_t token, int channels) {
    std::string text;
    // The shift is a signed power of two in four bits: 1 to 7 multiply by 2 to 128, while 15 means
    // -1 and gives ")/2.0". It closes the inner parenthesis, so the scaling happens before the
    // clamp.
    if (const int by = int(shift(token)))
        text = by < 8 ? ")*" + std::to_string(1 << by) + ".0" : ")/" + std::to_string(1 << (16 - by)) + ".0";
    if (result(token) == kPartialPrecision) return text + ")";
    if (result(token) != kSaturate || !channels) return text;
    if (channels == 1) return text + ", 0.0, 1.0)";
    const std::string vector = ", vec" + std::to_string(channels);
    return text + vector + "(0.0)" + vector + "(1.0))";
}
