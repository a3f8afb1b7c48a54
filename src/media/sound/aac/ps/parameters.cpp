/*
 * Reads the parametric stereo data of a frame and answers, envelope by envelope, which indexes of
 * IID and ICC hold in which band. A frame is first decoded into a copy of the state: modes, then
 * borders, then indexes, since each step needs what the one before has set. The indexes last
 * reached outlive the frame, as later ones may be coded as differences from them. Band counts are
 * evened out only when an envelope is asked for, so the differences stay in the coded bands.
 */
#include "media/sound/aac/ps/parameters.h"

#include <algorithm>

#include "media/sound/aac/sbr/qmf.h"

namespace aac {
namespace {

using Indexes = StereoParameters::Indexes;

struct IndexCode {
    PrefixCode inTime, inFrequency;
    int lowest, highest;
};

const IndexCode& iidCode(bool fine) {
    static const IndexCode codes[] = {
        {PrefixCode(kIidTimeWords), PrefixCode(kIidFrequencyWords), -kCoarseIidReach, kCoarseIidReach},
        {PrefixCode(kFineIidTimeWords), PrefixCode(kFineIidFrequencyWords), -kFineIidReach, kFineIidReach}};
    return codes[fine];
}

const IndexCode& iccCode() {
    static const IndexCode code = {PrefixCode(kIccTimeWords), PrefixCode(kIccFrequencyWords), 0,
                                   kIccSteps - 1};
    return code;
}

// `indexes` are those of the envelope before, and become this one's.
void readIndexes(CodecBitReader& bits, const IndexCode& code, int bandCount, Indexes& indexes) {
    const bool inTime = bits.flag();
    for (int band = 0, index = 0; band < bandCount; band++) {
        // In time the difference is from the same band of the envelope before; in frequency it is
        // from the band below, and the lowest band counts from 0. Differences of 2, 1, -1 in
        // frequency thus give 2, 3, 2.
        index = inTime ? indexes[band] + code.inTime.read(bits) : index + code.inFrequency.read(bits);
        // The clamped value is also the base of the next band's difference. The limits keep later
        // lookups in the weight tables within range.
        indexes[band] = int8_t(index = std::clamp(index, code.lowest, code.highest));
    }
}

}  // namespace

void StereoParameters::read(CodecBitReader bits) {
    // Decoding works on a copy, which replaces the state only if the modes and borders were valid
    // and no bit was read past the end.
    StereoParameters next = *this;
    if (next.readFrame(bits) && bits.bitsLeft() >= 0) *this = next;
}

bool StereoParameters::readFrame(CodecBitReader& bits) {
    if (bits.flag()) {
        if (!iid_.readMode(bits) || !icc_.readMode(bits)) return false;
        bits.skip(1);  // whether an extension follows at the end
        const auto hasMany = [](const Parameter& one) {
            return one.isCoded && one.bandCount == kManyStereoBands;
        };
        // With neither parameter coded, the layout stays, so that the filters and delays which
        // depend on it need not start anew.
        if (iid_.isCoded || icc_.isCoded) hasManyBands_ = hasMany(iid_) || hasMany(icc_);
    }
    if (!readBorders(bits)) return false;
    for (Parameter* parameter : {&iid_, &icc_}) {
        const IndexCode& code = parameter == &iid_ ? iidCode(hasFineIid()) : iccCode();
        // A parameter that is switched off falls back to index 0, and differences in time count
        // from there once it returns.
        if (!parameter->isCoded) parameter->last = {};
        for (int i = 0; i < count_; i++) {
            if (parameter->isCoded) readIndexes(bits, code, parameter->bandCount, parameter->last);
            parameter->envelopes[i] = parameter->last;
        }
    }
    return true;
}

bool StereoParameters::Parameter::readMode(CodecBitReader& bits) {
    constexpr int kBandCounts[] = {kFewStereoBands / 2, kFewStereoBands, kManyStereoBands};
    isCoded = bits.flag();
    if (!isCoded) return true;
    const size_t mode = bits.read(3);
    // Modes 0 to 2 and 3 to 5 share the band counts: mode 4 gives 20 bands and sets isUpper. Modes
    // 6 and 7 are refused below.
    bandCount = kBandCounts[mode % std::size(kBandCounts)];
    isUpper = mode >= std::size(kBandCounts);
    return mode < 2 * std::size(kBandCounts);
}

bool StereoParameters::readBorders(CodecBitReader& bits) {
    constexpr int kEvenCounts[] = {0, 1, 2, 4};
    const bool isFree = bits.flag();
    // Free borders come with 1 to 4 envelopes, even ones with 0, 1, 2 or 4. An even division
    // always ends on the last slot of the frame.
    count_ = isFree ? int(bits.read(2)) + 1 : kEvenCounts[bits.read(2)];
    for (int i = 0; i < count_; i++)
        lastSlots_[i] = isFree ? int(bits.read(5)) : (i + 1) * kSlots / count_ - 1;
    // Equal borders pass: such an envelope has no slots of its own, but its indexes still count.
    return std::is_sorted(lastSlots_.begin(), lastSlots_.begin() + count_);
}

int StereoParameters::envelopeCount() const {
    // One envelope is added if the coded ones are none or stop short of the frame's end. It holds
    // the last indexes up to the final slot.
    return count_ + (!count_ || lastSlots_[count_ - 1] < kSlots - 1);
}

StereoParameters::Envelope StereoParameters::envelope(int index) const {
    const auto indexesOf = [&](const Parameter& parameter) {
        return parameter.inBandsOfFrame(index < count_ ? parameter.envelopes[index] : parameter.last,
                                        hasManyBands_);
    };
    return {index < count_ ? lastSlots_[index] : kSlots - 1, indexesOf(iid_), indexesOf(icc_)};
}

Indexes StereoParameters::Parameter::inBandsOfFrame(const Indexes& coded, bool many) const {
    if (bandCount == kManyStereoBands) return coded;
    // With 10 coded bands, each serves two of the 20: bands 6 and 7 both take coded band 3. With
    // 20 the index is unchanged.
    const auto ofFew = [&](int band) { return coded[band * bandCount / kFewStereoBands]; };
    Indexes indexes = {};
    for (int band = 0; band < (many ? kManyStereoBands : kFewStereoBands); band++) {
        // The mean of the two neighbours is rounded towards zero: -3 and 0 give -1.
        indexes[band] = many ? int8_t((ofFew(kFewBandsOfMany[band][0]) + ofFew(kFewBandsOfMany[band][1])) / 2)
                             : ofFew(band);
    }
    return indexes;
}

}  // namespace aac
