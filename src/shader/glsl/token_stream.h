#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

// A fragment program in the published Direct3D 9 pixel-shader token format, from which GLSL is made.
class ShaderTokenStream {
  public:
    static constexpr uint32_t kVersion = 0xFFFF0201;  // pixel shader 2.x

    // `firstConstant`: registers below it belong to the host.
    explicit ShaderTokenStream(uint32_t firstConstant) : nextConstant_(firstConstant) {}
    // From the words behind the version.
    explicit ShaderTokenStream(const std::vector<uint32_t>& words) {
        words_.insert(words_.end(), words.begin(), words.end());
    }

    // Appends instructions, one a line or between semicolons, as the published assembly writes them:
    // "mad_sat r0.xyz, r1.w, -r2, c0". `k` and `p` stand for the constants of those names.
    void assemble(std::string_view instructions);

    // Gives the program a constant of its own, ahead of every instruction; answers its register.
    uint32_t defineConstant(float x, float y, float z, float w);
    void defineConstant(char name, float x, float y, float z, float w);

    const std::vector<uint32_t>& words() const { return words_; }

  private:
    void assembleLine(std::string_view line);
    uint32_t registerToken(std::string_view name) const;

    std::vector<uint32_t> words_ = {kVersion};
    uint32_t nextConstant_ = 0;
    uint32_t named_[128] = {};
};

// The parts of a token.
namespace shader_token {

enum Opcode : uint32_t {
    kMov = 0x01,
    kAdd,
    kSub,
    kMad,
    kMul,
    kRcp,
    kRsq,
    kDp3,
    kDp4,
    kMin,
    kMax,
    kExp = 0x0E,
    kLog,
    kLrp = 0x12,
    kFrc,
    kM4x4,
    kM4x3,
    kM3x4,
    kM3x3,
    kM3x2,
    kDcl = 0x1F,
    kPow,
    kCrs,
    kAbs = 0x23,
    kNrm,
    kSincos,
    kRep,
    kEndRep,
    kIf,
    kIfc,
    kElse,
    kEndIf,
    kBreak,
    kBreakc,
    kDefb = 0x2F,
    kDefi,
    kTexkill = 0x41,
    kTexld,
    kDef = 0x51,
    kCmp = 0x58,
    kDp2Add = 0x5A,
    kDsx,
    kDsy,
    kTexldd,
    kSetp,
    kBreakp = 0x60,
    kComment = 0xFFFE,
};

enum RegisterType : uint32_t {
    kTemporary = 0,
    kInput = 1,
    kConstant = 2,
    kTextureCoordinate = 3,
    kOutput = 6,
    kInteger = 7,
    kColorOutput = 8,
    kDepthOutput = 9,
    kSampler = 10,
    kConstant2 = 11,
    kConstant4 = 13,
    kBoolean = 14,
    kLoop = 15,
    kHalf = 16,
    kMiscellaneous = 17,
    kLabel = 18,
    kPredicate = 19,
};

enum ResultModifier : uint32_t { kSaturate = 1, kPartialPrecision = 2 };
enum SourceModifier : uint32_t {
    kNegate = 1,
    kBias = 2,
    kBiasNegate = 3,
    kSign = 4,
    kSignNegate = 5,
    kComplement = 6,
    kTwice = 7,
    kTwiceNegate = 8,
    kDivideByZ = 9,
    kDivideByW = 10,
    kAbsolute = 11,
    kAbsoluteNegate = 12,
    kNot = 13,
};

constexpr uint32_t kLast = 0x80000000;  // set in every register token
constexpr uint32_t kIdentitySwizzle = 0xE4;

constexpr uint32_t opcode(uint32_t token) {
    return token & 0xFFFF;
}
constexpr uint32_t controls(uint32_t token) {
    return token >> 16 & 255;
}
constexpr uint32_t length(uint32_t token) {
    return token >> 24 & 15;
}  // tokens that follow
constexpr uint32_t number(uint32_t token) {
    return token & 0x7FF;
}
constexpr uint32_t type(uint32_t token) {
    return (token >> 28 & 7) | (token >> 8 & 0x18);
}
constexpr uint32_t mask(uint32_t token) {
    return token >> 16 & 15;
}
constexpr uint32_t result(uint32_t token) {
    return token >> 20 & 15;
}
constexpr uint32_t shift(uint32_t token) {
    return token >> 24 & 15;
}
constexpr uint32_t swizzle(uint32_t token) {
    return token >> 16 & 255;
}
constexpr uint32_t modifier(uint32_t token) {
    return token >> 24 & 15;
}
constexpr uint32_t textureType(uint32_t usage) {
    return usage >> 27 & 15;
}

constexpr uint32_t makeRegister(uint32_t type, uint32_t number) {
    return kLast | (type & 7) << 28 | (type & 0x18) << 8 | number;
}

}  // namespace shader_token
