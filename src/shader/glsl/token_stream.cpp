/*
 * Builds a vector of shader tokens from short assembly text and from constants given as floats.
 * assemble cuts the text into lines, and assembleLine turns a line into an opcode word followed by
 * its register words, appended to words_. Constants go in right behind the version word instead,
 * so they precede instructions that are already there. A named constant must be defined before
 * text that uses its name is assembled, because the register number is looked up at that moment.
 */
#include "shader/glsl/token_stream.h"

#include <algorithm>
#include <bit>
#include <string>

using namespace shader_token;

namespace {

// A letter's position is its channel number, so x, y, z and w are the letters that masks and
// swizzles may use.
constexpr std::string_view kChannels = "xyzw";

struct Mnemonic {
    std::string_view name;
    Opcode opcode;
};
constexpr Mnemonic kMnemonics[] = {{"mov", kMov},     {"add", kAdd}, {"mad", kMad}, {"mul", kMul},
                                   {"rcp", kRcp},     {"min", kMin}, {"max", kMax}, {"lrp", kLrp},
                                   {"texld", kTexld}, {"cmp", kCmp}};

// Answers the text before the first of `ends` and moves `*text` behind that separator. Without a
// separator the whole text is the part and `*text` becomes empty, which ends the callers' loops.
std::string_view takeUntil(std::string_view* text, std::string_view ends) {
    const size_t end = std::min(text->find_first_of(ends), text->size());
    const std::string_view part = text->substr(0, end);
    text->remove_prefix(std::min(end + 1, text->size()));
    return part;
}

std::string_view trimmed(std::string_view text) {
    while (text.starts_with(' ') || text.starts_with('\n')) text.remove_prefix(1);
    while (text.ends_with(' ') || text.ends_with('\n')) text.remove_suffix(1);
    return text;
}

// No channels means all four. "xz" sets bits 0 and 2, so the mask is 5, moved up to bit 16.
uint32_t writeMask(std::string_view channels) {
    uint32_t mask = channels.empty() ? 15 : 0;
    for (char c : channels) mask |= 1u << kChannels.find(c);
    return mask << 16;
}

// The last channel stands for all that follow.
uint32_t swizzleOf(std::string_view channels) {
    // This must come first, as size() - 1 below would wrap around for an empty text.
    if (channels.empty()) return kIdentitySwizzle << 16;
    // Two bits for a channel: "w" gives 0xFF, and "xy" is read as x, y, y, y and gives 0x54.
    uint32_t swizzle = 0;
    for (size_t i = 0; i < 4; ++i)
        swizzle |= uint32_t(kChannels.find(channels[std::min(i, channels.size() - 1)])) << 2 * i;
    return swizzle << 16;
}

}  // namespace

uint32_t ShaderTokenStream::defineConstant(float x, float y, float z, float w) {
    const uint32_t number = nextConstant_++;
    // The 5 is the count of words that follow: the register and four floats, kept bit for bit.
    const uint32_t definition[] = {kDef | 5 << 24,
                                   makeRegister(kConstant, number) | writeMask(""),
                                   std::bit_cast<uint32_t>(x),
                                   std::bit_cast<uint32_t>(y),
                                   std::bit_cast<uint32_t>(z),
                                   std::bit_cast<uint32_t>(w)};
    words_.insert(words_.begin() + 1, std::begin(definition), std::end(definition));
    return number;
}

void ShaderTokenStream::defineConstant(char name, float x, float y, float z, float w) {
    // The character is the index, so it must be below 128.
    named_[size_t(name)] = defineConstant(x, y, z, w);
}

void ShaderTokenStream::assemble(std::string_view instructions) {
    while (!instructions.empty()) {
        const std::string_view line = trimmed(takeUntil(&instructions, ";\n"));
        if (!line.empty()) assembleLine(line);
    }
}

uint32_t ShaderTokenStream::registerToken(std::string_view name) const {
    // These names are matched whole, since the number parsed below has to start at the second
    // character.
    if (name == "oC0") return makeRegister(kColorOutput, 0);
    if (name == "k" || name == "p") return makeRegister(kConstant, named_[size_t(name[0])]);
    const uint32_t number = uint32_t(std::stoul(std::string(name.substr(1))));
    switch (name[0]) {
        case 'c':
            return makeRegister(kConstant, number);
        case 's':
            return makeRegister(kSampler, number);
        case 't':
            return makeRegister(kTextureCoordinate, number);
        case 'v':
            return makeRegister(kInput, number);
        default:
            return makeRegister(kTemporary, number);
    }
}

void ShaderTokenStream::assembleLine(std::string_view line) {
    const std::string_view instruction = takeUntil(&line, " ");
    std::string_view operands = line;
    auto next = [&](std::string_view* channels) {
        std::string_view operand = trimmed(takeUntil(&operands, ","));
        const std::string_view name = takeUntil(&operand, ".");
        *channels = operand;
        // What takeUntil left in `operand` is the text behind the dot, empty if there is none.
        return name;
    };
    std::string_view channels;
    if (instruction.starts_with("dcl")) {
        constexpr uint32_t k2d = 2 << 27;
        const uint32_t usage = kLast | (instruction == "dcl_2d" ? k2d : 0);
        const uint32_t declared = registerToken(next(&channels));
        words_.insert(words_.end(), {kDcl | 2 << 24, usage, declared | writeMask(channels)});
        return;
    }
    // Cuts off suffixes, so "mad_sat" is looked up as "mad". The name has to be in kMnemonics.
    const std::string_view mnemonic = instruction.substr(0, instruction.find('_'));
    const auto* known = std::find_if(std::begin(kMnemonics), std::end(kMnemonics),
                                     [&](const Mnemonic& m) { return m.name == mnemonic; });
    // An index, as the vector may move its words while operands are added.
    const size_t start = words_.size();
    const uint32_t modifier = instruction.ends_with("_sat") ? kSaturate << 20 : 0;
    const uint32_t target = registerToken(next(&channels));
    words_.insert(words_.end(), {known->opcode, target | writeMask(channels) | modifier});
    while (!operands.empty()) {
        std::string_view name = next(&channels);
        uint32_t sign = 0;
        // The sign goes first because registerToken judges by the first character.
        if (name.starts_with('-')) {
            name.remove_prefix(1);
            sign = kNegate << 24;
        }
        words_.push_back(registerToken(name) | swizzleOf(channels) | sign);
    }
    // The length is known only now: "mad" with a target and three sources gets 4.
    words_[start] |= uint32_t(words_.size() - start - 1) << 24;
}
