/*
 * Reads a stream's description from either of two forms and checks that it can be decoded. An ADTS
 * header is tried first, then an AudioSpecificConfig, from the same first bit since both readers
 * get their own copy of `bits`. The extension fields start out equal to the core's, or to its
 * frequency alone, and change only where SBR is signalled, ahead of the core's type or at the end.
 */
#include "media/sound/aac/aac.h"
#include "media/sound/aac/raw_block.h"

namespace {

int32_t readSamplingFrequency(CodecBitReader& bits) {
    constexpr uint32_t kSpelledOut = 15;
    const uint32_t index = bits.read(4);
    // The last index means that the frequency itself follows in 24 bits. Other indices past the
    // table give 0.
    if (index == kSpelledOut) return int32_t(bits.read(24));
    return index < aac::kRates ? aac::kRateTables[index].rate : 0;
}

bool readAdtsHeader(CodecBitReader bits, AacConfigRecord& config) {
    constexpr uint32_t kSyncWord = 0xFFF, kReservedInMpeg2 = 3;
    constexpr int kFixedHeaderBits = 28;
    // The fields read below end at bit 26, so this one check covers them all.
    if (bits.bitsLeft() < kFixedHeaderBits || bits.read(12) != kSyncWord) return false;
    const bool isMpeg2 = bits.flag();
    const uint32_t layer = bits.read(2);
    bits.skip(1);  // protection_absent
    const uint32_t profile = bits.read(2), index = bits.read(4);
    if (layer != 0 || (isMpeg2 && profile == kReservedInMpeg2) || index >= aac::kRates) return false;
    bits.skip(1);  // private_bit
    // The profile is the object type less one: 1 stands for kLowComplexity, which is 2. `config`
    // is written only after all checks, so a failed try leaves it clean for the other reader.
    config.extensionObjectType = config.objectType = AacObjectType(profile + 1);
    config.extensionSamplingFrequency = config.samplingFrequency = aac::kRateTables[index].rate;
    config.channelConfiguration = int32_t(bits.read(3));
    return true;
}

bool readGaSpecificConfig(CodecBitReader& bits, AacConfigRecord& config) {
    bits.skip(1);                    // frameLengthFlag: frames are taken to have 1024 samples all the same
    if (bits.flag()) bits.skip(14);  // coreCoderDelay
    const bool extended = bits.flag();
    // Configuration 0 means that the channels are described right here. The description has to be
    // passed in any case, as the last extension flag comes after it.
    if (config.channelConfiguration == 0) config.channelConfiguration = aac::skipProgramConfig(bits);
    return !(extended && bits.flag());
}

// The form that decoders without SBR overlook.
void readTrailingExtension(CodecBitReader& bits, AacConfigRecord& config) {
    constexpr uint32_t kSyncExtension = 0x2B7;
    // 16 bits are the sync word and the object type. The frequency further down may still run past
    // the end, which the caller finds out from bitsLeft().
    if (bits.bitsLeft() < 16 || bits.read(11) != kSyncExtension) return;
    config.extensionObjectType = AacObjectType(bits.read(5));
    if (config.extensionObjectType != AacObjectType::kSbr) return;
    config.sbr = AacConfigRecord::Sbr(bits.flag());
    if (config.sbr == AacConfigRecord::Sbr::kPresent)
        config.extensionSamplingFrequency = readSamplingFrequency(bits);
}

bool readAudioSpecificConfig(CodecBitReader bits, AacConfigRecord& config) {
    config.objectType = AacObjectType(bits.read(5));
    config.extensionSamplingFrequency = config.samplingFrequency = readSamplingFrequency(bits);
    config.channelConfiguration = int32_t(bits.read(4));
    // Here the first type and frequency wrap those of the core. Type 5, 22050, then 44100 and type
    // 2 end as a kLowComplexity core at 22050 with an extension at 44100.
    if (config.objectType == AacObjectType::kSbr) {
        config.extensionObjectType = AacObjectType::kSbr;
        config.sbr = AacConfigRecord::Sbr::kPresent;
        config.extensionSamplingFrequency = readSamplingFrequency(bits);
        config.objectType = AacObjectType(bits.read(5));
    }
    if (config.objectType != AacObjectType::kSbr && !readGaSpecificConfig(bits, config)) return false;
    if (config.extensionObjectType != AacObjectType::kSbr) readTrailingExtension(bits, config);
    return bits.bitsLeft() >= 0;
}

}  // namespace

AacResult aacDecoderParseConfig(std::span<const uint8_t> bytes, AacConfigRecord& config) {
    config = {};
    const CodecBitReader bits(bytes);
    // Trying ADTS first takes nothing from the other form: its sync word would read there as
    // object type 31, which aacDecoderCheckFormat() refuses.
    if (!readAdtsHeader(bits, config) && !readAudioSpecificConfig(bits, config))
        return AacResult::kUnsupported;
    return aacDecoderCheckFormat(config);
}

AacResult aacDecoderCheckFormat(const AacFormatRecord& format) {
    using enum AacObjectType;
    const bool known =
        format.objectType == kMain || format.objectType == kLowComplexity || format.objectType == kSbr;
    const bool possible = format.samplingFrequency >= 0 && format.channelConfiguration >= 0 &&
                          format.channelConfiguration <= aac::kMostChannels;
    return known && possible ? AacResult::kOk : AacResult::kUnsupported;
}
