/*
 * Adds predictions to the low lines of a channel, four lines to a lattice. apply walks the bands
 * of a long frame, and advance first predicts from the state, then updates it with the finished
 * lines. The state depends on every earlier frame, so none may be left out or repeated.
 */
#include "media/sound/aac/prediction.h"

namespace aac {
namespace {

constexpr float kAttenuation = 0.953125f, kMemory = 0.90625f;
constexpr int kResetGroups = 30;

// To the upper 16 bits of a float.
Float4 truncated(Float4 values) {
    return Float4(Int4(values) & ~0xFFFF);
}
// Adds half of the last kept bit to the bit pattern. A carry out of the fraction raises the
// exponent, which is still the right float.
Float4 rounded(Float4 values) {
    return truncated(Float4(Int4(values) + 0x8000));
}

}  // namespace

inline Float4 Predictors::Lattice::advance(Float4 lines, bool isUsed) {
    Float4 factors[2];
    for (int stage = 0; stage < 2; stage++) {
        // A fresh or reset variance is exactly 1, so such a stage predicts nothing until it has
        // seen enough energy.
        factors[stage] =
            variance[stage] > 1 ? rounded(kAttenuation / variance[stage]) * correlation[stage] : Float4{};
    }
    if (isUsed) lines += rounded(factors[0] * delayed[0] + factors[1] * delayed[1]);

    const Float4 errors[2] = {lines, lines - factors[0] * delayed[0]};
    for (int stage = 0; stage < 2; stage++) {
        const Float4 past = delayed[stage], error = errors[stage];
        variance[stage] = truncated(kMemory * variance[stage] + 0.5f * (past * past + error * error));
        correlation[stage] = truncated(kMemory * correlation[stage] + past * error);
    }
    // Needs the old delayed[0], so it must come before the next line.
    delayed[1] = truncated(kAttenuation * (delayed[0] - factors[0] * lines));
    delayed[0] = truncated(kAttenuation * lines);
    return lines;
}

void Predictors::Lattice::reset(int lane) {
    for (int stage = 0; stage < 2; stage++) {
        delayed[stage][lane] = correlation[stage][lane] = 0;
        variance[stage][lane] = 1;
    }
}

void Predictors::apply(ChannelStream& stream, const RateTables& tables) {
    const IcsInfo& info = stream.info;
    // A short frame puts every lattice back to its initial state.
    if (info.isShort()) return lattices_.fill({});
    for (int band = 0; band < tables.predictedBands; band++) {
        for (int line = info.layout->edges[band]; line < info.layout->edges[band + 1]; line += 4) {
            store4(stream.lines + line,
                   lattices_[line / 4].advance(load4(stream.lines + line), info.predictedBands >> band & 1));
        }
    }
    if (!info.predictorResetGroup) return;
    for (int line = info.predictorResetGroup - 1; line < kLines; line += kResetGroups)
        lattices_[line / 4].reset(line % 4);
}

}  // namespace aac
