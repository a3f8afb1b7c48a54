/*
 * Assembles a blend program as a chain over shared registers: the source goes into r0, is
 * recoloured there if asked, scaled by coverage, then blended with the destination in r1. The
 * blend's code names the register that holds its result, and that one moves to the output. Colours
 * between the steps are premultiplied, which each step relies on.
 */
#include "shader/glsl/blit_program.h"

#include <string>

namespace {

struct BlendCode {
    BlendMode mode;
    float constant[4];  // k
    const char* code;   // from r0, the source, and r1, the destination
    const char* result;
};

// In turn: r2 what a light destination gives, r3 a dark one; r5 chooses.
#define CONTRAST(chooser)                                                                              \
    "add r5.xyz, -r0, r0.w; mad r3.xyz, k.z, r0, -r0.w; mul r2.xyz, r1.w, r5; mad r3.xyz, r1, r3, r2;" \
    "add r2.xyz, r1, r0; add r2.xyz, -r3, r2; add r2.xyz, r2, k.w; add r3.w, -r1.w, k.y;"              \
    "add r2.w, -r0.w, k.y; mad r4.xyz, k.z, r1, r3.w; mul r3.xyz, r1, r2.w; " chooser                  \
    "mad r3.xyz, r4, r0, r3; mad r0.w, r2.w, r1.w, r0.w; cmp r0.xyz, r5, r3, r2"
// Chooses between the source over the destination (r0) and the destination over the source (r2).
// With both opaque these are the plain colours, so max takes the lighter.
#define EXTREME(choice)                                                     \
    "add r2.z, -r1.w, k.x; add r2.w, -r0.w, k.x; mad r2.xyz, r2.z, r0, r1;" \
    "mad r0.xyz, r2.w, r1, r0; mad r1.w, r2.w, r1.w, r0.w; " choice " r1.xyz, r0, r2"

constexpr BlendCode kBlendCodes[] = {
    {kBlendLayer, {1, 1, 1, 1}, "add r3, k, -r0.w; mad r0, r1, r3, r0", "r0"},
    {kBlendMultiply,
     {1, 0, 0, 0},
     "add r2.w, -r1.w, k.x; add r2.xyz, r1, r2.w; mul r2.xyz, r2, r0; add r2.w, -r0.w, k.x;"
     "mad r0.xyz, r1, r2.w, r2; mad r0.w, r1.w, r2.w, r0.w",
     "r0"},
    {kBlendScreen,
     {1, 0, 0, 0},
     "add r2.xyz, r0, r1; mad r0.xyz, r0, -r1, r2; add r2.w, -r0.w, k.x; mad r0.w, r1.w, r2.w, r0.w",
     "r0"},
    {kBlendLighten, {1, 0, 0, 0}, EXTREME("max"), "r1"},
    {kBlendDarken, {1, 0, 0, 0}, EXTREME("min"), "r1"},
    {kBlendDifference,
     {2, 1, 0, 0},
     "mul r4.xyz, r1.w, r0; mul r3.xyz, r1, r0.w; min r2.xyz, r3, r4; add r1.xyz, r0, r1;"
     "lrp r2.w, r1.w, k.y, r0.w; mad r2.xyz, k.x, -r2, r1",
     "r2"},
    {kBlendAdd, {}, "add r0, r0, r1", "r0"},
    {kBlendSubtract, {}, "add_sat r0.xyz, -r0, r1; add_sat r0.w, r0.w, r1.w", "r0"},
    {kBlendInvert,
     {2, 1, 0, 0},
     "add r3.xyz, r1, r0.w; mul r2.xyz, r1, r0.w; lrp r2.w, r1.w, k.y, r0.w; mad r2.xyz, k.x, -r2, r3",
     "r2"},
    {kBlendAlpha, {}, "mul r1, r1, r0.w", "r1"},
    {kBlendErase, {0, 0, 0, 1}, "add r0.w, -r0.w, k.w; mul r1, r1, r0.w", "r1"},
    {kBlendOverlay, {0.5F, 1, 2, -1 / 255.0F}, CONTRAST("mad r5.xyz, r1.w, k.x, -r1;"), "r0"},
    {kBlendHardlight, {0.5F, 1, 2, -1 / 255.0F}, CONTRAST("mad r5.xyz, r0.w, k.x, -r0;"), "r0"},
};

#undef CONTRAST
#undef EXTREME

void buildSource(ShaderTokenStream& stream, BlitProgramKey::Source source) {
    switch (source) {
        case BlitProgramKey::kTexture:
            stream.assemble("dcl t0.xy; dcl_2d s0; texld r0, t0, s0");
            break;
        case BlitProgramKey::kSolidColor:
            stream.assemble("mov r0, c2");
            break;
        case BlitProgramKey::kOpaqueVideo:
        case BlitProgramKey::kVideoWithAlpha:
            // Chroma is centred on byte 128, so 128/255 plus k.z is 0, no colour. U comes in r1.x,
            // V in r1.w.
            stream.defineConstant('k', 0, 0, -128 / 255.0F, 0);
            stream.assemble(
                "dcl t0.xy; dcl_2d s0; dcl_2d s2; texld r1, t0, s2; texld r0, t0, s0;"
                "add r1, r1, k.z; add r0.x, r0.x, c6.w; mul r2.xyz, r1.x, c4; mad r2.xyz, r0.x, c3, r2;"
                "mad r0.xyz, r1.w, c5, r2; mov_sat r0, r0");
            // Clamping may leave a colour above its alpha, which premultiplied colours must not
            // be.
            if (source == BlitProgramKey::kVideoWithAlpha) stream.assemble("min r0.xyz, r0, r0.w");
    }
}

// On colours as they are without their alpha. What is transparent stays so, whatever the offsets.
void buildColorTransform(ShaderTokenStream& stream, bool isOpaque) {
    stream.defineConstant('p', 0, 0, 0, 0.000390625F);
    // r3.w keeps the test on the old alpha, before the transform changes it. Alpha 1/255, about
    // 0.0039, passes; 0 turns negative, and the last cmp then replaces whatever the division gave
    // by 0. A solid colour is divided too, so c2 must be premultiplied.
    if (!isOpaque) stream.assemble("add r3.w, r0.w, -p.w; rcp r2.w, r0.w; mul r0.xyz, r0, r2.w");
    stream.assemble("mov r2, c0; mad_sat r0, r0, r2, c1; mul r0.xyz, r0, r0.w");
    if (!isOpaque) stream.assemble("cmp r0, r3.w, r0, p.x");
}

// Answers the register that holds the result.
const char* buildBlendCode(ShaderTokenStream& stream, BlendMode mode) {
    for (const BlendCode& blend : kBlendCodes) {
        if (blend.mode != mode) continue;
        const float* k = blend.constant;
        stream.defineConstant('k', k[0], k[1], k[2], k[3]);
        stream.assemble("texld r1, t1, s1");
        stream.assemble(blend.code);
        return blend.result;
    }
    // A mode without an entry puts out the source as it is and does not read texture 1.
    return "r0";
}

}  // namespace

ShaderTokenStream buildBlitProgram(const BlitProgramKey& key) {
    // Lies above c0 to c6, which the caller sets.
    constexpr uint32_t kFirstOwnConstant = 11;
    ShaderTokenStream stream(kFirstOwnConstant);
    stream.assemble("dcl t1.xy; dcl_2d s1");
    buildSource(stream, key.source);
    if (key.hasColorTransform) buildColorTransform(stream, key.source == BlitProgramKey::kOpaqueVideo);
    // After the transform, whose offsets would otherwise colour what is not covered.
    if (key.source != BlitProgramKey::kSolidColor) stream.assemble("dcl v0; mul r0, r0, v0");
    // The argument is made first, so the blend's code is in the stream before this move.
    stream.assemble("mov oC0, " + std::string(buildBlendCode(stream, key.mode)));
    return stream;
}
