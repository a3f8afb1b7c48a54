/*
 * Walks through the elements of a raw data block until the end marker and collects the channels it
 * finds. Elements with channels are decoded into streams that are kept between blocks, and a fill
 * element may hand its SBR bytes to the channel element just before it. Other elements are stepped
 * over by their exact length, as the next one starts where they end. Running out of bits is
 * checked after every element and outranks its own result.
 */
#include "media/sound/aac/raw_block.h"

#include <algorithm>
#include <utility>

namespace aac {
namespace {

constexpr int kTagBits = 4;

void skipDataElement(CodecBitReader& bits) {
    bits.skip(kTagBits);
    const bool aligned = bits.flag();
    size_t count = bits.read(8);
    // A length of 255 means that another byte is to be added: 255 and then 10 make 265 bytes.
    if (count == UINT8_MAX) count += bits.read(8);
    // The alignment comes after the length and before the data.
    if (aligned) bits.alignToByte();
    bits.skip(8 * count);
}

// `sbr` is null where no SBR data may stand.
void readFillElement(CodecBitReader& bits, SbrPayload* sbr) {
    size_t count = bits.read(4);
    // The escape value counts from 14, not 15: a following byte of 1 stands for 15 bytes.
    if (count == 15) count = 14 + bits.read(8);
    // The type is only peeked at, as it is part of the counted bytes and is copied along with
    // them.
    const uint32_t type = bits.peek(4);
    const bool isSbr = type == SbrPayload::kPlain || type == SbrPayload::kWithCrc;
    if (!sbr || !isSbr || count > SbrPayload::kMostBytes) return bits.skip(8 * count);
    sbr->size = count;
    for (size_t i = 0; i < count; i++) sbr->bytes[i] = uint8_t(bits.read(8));
}

AacResult readPair(CodecBitReader& bits, const StreamFormat& format, ChannelElement& pair) {
    // With a common window this one record serves both channels; otherwise each stream is read
    // without it, and midSide stays kNone.
    IcsInfo common;
    const bool isCommon = bits.flag();
    if (isCommon) {
        if (!readIcsInfo(bits, format, true, common)) return AacResult::kMalformed;
        pair.midSide = ChannelElement::MidSide(bits.read(2));
        // Two bits can also give 3, which is no MidSide value.
        if (pair.midSide > ChannelElement::MidSide::kAllBands) return AacResult::kMalformed;
    }
    if (pair.midSide == ChannelElement::MidSide::kByBand) {
        // There is one flag for each band of each window group, in the order of the sections.
        for (int section = 0; section < common.groupCount * common.bandCount; section++)
            pair.marked[section] = bits.flag();
    }
    for (int channel = 0; channel < 2; channel++) {
        const AacResult result = readChannelStream(bits, format, isCommon ? &common : nullptr, channel == 1,
                                                   *pair.streams[channel]);
        if (result != AacResult::kOk) return result;
    }
    return AacResult::kOk;
}

}  // namespace

int skipProgramConfig(CodecBitReader& bits) {
    bits.skip(kTagBits + 2 + 4);  // object type, sampling frequency
    const uint32_t front = bits.read(4), side = bits.read(4), back = bits.read(4);
    const uint32_t lowFrequency = bits.read(2), data = bits.read(3), coupling = bits.read(4);
    for (const size_t mixdownBits : {4, 4, 3}) {
        if (bits.flag()) bits.skip(mixdownBits);
    }
    // Front, side, back and coupling entries have a flag before their tag, the others a tag only.
    // One front, one back and one low frequency element take 5 + 5 + 4 = 14 bits, and the answer
    // is 3; data and coupling are not counted in it.
    bits.skip((1 + kTagBits) * (front + side + back + coupling) + kTagBits * (lowFrequency + data));
    bits.alignToByte();
    bits.skip(8 * bits.read(8));  // a comment
    return int(front + side + back + lowFrequency);
}

AacResult BlockReader::read(CodecBitReader& bits, const StreamFormat& format) {
    // Only the elements are dropped. The streams stay allocated and are handed out again from the
    // first.
    elements_.clear();
    channelCount_ = 0;
    // Starting from kFill tells the first element that no channels stand before it, so a fill
    // element there does not touch the empty list.
    for (ElementKind kind = ElementKind::kFill; kind != ElementKind::kEnd;) {
        const ElementKind before = std::exchange(kind, ElementKind(bits.read(3)));
        const AacResult result = readElement(bits, format, kind, before);
        // This comes before the result: past the end the values read mean nothing, so an error
        // found in them is reported as missing data.
        if (bits.bitsLeft() < 0) return AacResult::kIncomplete;
        if (result != AacResult::kOk) return result;
    }
    return channelCount_ ? AacResult::kOk : AacResult::kMalformed;
}

bool BlockReader::hasSbr() const {
    return std::ranges::any_of(elements_, [](const ChannelElement& element) { return element.sbr.size > 0; });
}

AacResult BlockReader::readElement(CodecBitReader& bits, const StreamFormat& format, ElementKind kind,
                                   ElementKind before) {
    switch (kind) {
        case ElementKind::kSingle:
        case ElementKind::kPair:
        case ElementKind::kLowFrequency:
            return readChannels(bits, format, kind);
        case ElementKind::kCoupling:
            return AacResult::kUnsupported;
        case ElementKind::kData:
            skipDataElement(bits);
            break;
        case ElementKind::kProgramConfig:
            skipProgramConfig(bits);
            break;
        case ElementKind::kFill:
            // Only a fill element directly after a single or pair element can carry SBR data, and
            // then the list has an entry. The comparison relies on these two being first in
            // ElementKind.
            readFillElement(bits, before <= ElementKind::kPair ? &elements_.back().sbr : nullptr);
            break;
        case ElementKind::kEnd:
            break;
    }
    return AacResult::kOk;
}

AacResult BlockReader::readChannels(CodecBitReader& bits, const StreamFormat& format, ElementKind kind) {
    ChannelElement& element = elements_.emplace_back();
    element.kind = kind;
    for (int channel = 0; channel < element.channelCount(); channel++) {
        if (channelCount_ == kMostChannels) return AacResult::kIncomplete;
        // Each stream is allocated on its own, so pointers held by earlier elements survive when
        // the vector grows.
        if (channelCount_ == std::ssize(streams_)) streams_.push_back(std::make_unique<ChannelStream>());
        element.streams[channel] = streams_[channelCount_++].get();
    }
    bits.skip(kTagBits);
    if (kind == ElementKind::kPair) return readPair(bits, format, element);
    return readChannelStream(bits, format, nullptr, false, *element.streams[0]);
}

}  // namespace aac
